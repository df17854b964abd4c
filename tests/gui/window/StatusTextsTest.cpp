/*
 * Checks the functions that put the state of the networks, the rates and long messages into the
 * short texts and pictures of window and tray. They work on a plain state and on the static
 * preferences; only the menu of the tray is built from a mirror, which gets its state as a tag.
 */
#include "gui/window/StatusTexts.h"

#include <gtest/gtest.h>
#include <wx/menu.h>

#include "gui/mirror/FakeCore.h"
#include "gui/mirror/Mirror.h"
#include "gui/mirror/ServerConnectRem.h"
#include "gui/mirror/Statistics.h"
#include "gui/window/TrayMenu.h"
#include "prefs/Preferences.h"

namespace {

// The preferences are static and outlive a test. Some tests here change them, so each one starts
// from these values.
class StatusTexts : public testing::Test {
protected:
	StatusTexts()
	{
		CPreferences::ConnectToED2K = true;
		CPreferences::ConnectToKad = true;
		CPreferences::DownloadCapacity = 300;
	}
};

} // namespace

TEST_F(StatusTexts, ALineOfTheLogCanDoWithoutItsTime)
{
	// The last line shows that a colon alone doesn't make a time.
	for (const auto& [line, text] : {std::pair{"2027-01-01 20:53:54: Kad: off", "Kad: off"},
	         {"2027-01-01 20:53:54 (remote-GUI): Ready", "Ready"}, {"Ready: 9", "Ready: 9"}}) {
		EXPECT_EQ(LeaveOutTime(line), text);
	}
}

TEST_F(StatusTexts, TheStateOfBothNetworksIsToldInWordsAndByTheConnectTool)
{
	struct Case {
		ConnectionState state;
		const char* text;
		ConnectAction action;
	};
	// One connected network is enough for Disconnect. While anything is still on its way, be it
	// I2P alone or a Kad that runs without contact, the tool offers Cancel. A ready I2P by itself
	// changes nothing.
	for (const Case& one : std::vector<Case>{
	         {{}, "eD2k: Disconnected | Kad: Off", ConnectAction::Connect},
	         {{.isI2PConnecting = true}, "eD2k: Disconnected | Kad: Off", ConnectAction::Cancel},
	         {{.isI2PReady = true}, "eD2k: Disconnected | Kad: Off", ConnectAction::Connect},
	         {{.isED2KConnecting = true}, "eD2k: Connecting | Kad: Off", ConnectAction::Cancel},
	         {{.isED2KConnected = true, .clientId = 7}, "eD2k: Home | Kad: Off", ConnectAction::Disconnect},
	         {{.isKadRunning = true}, "eD2k: Disconnected | Kad: Connecting", ConnectAction::Cancel},
	         {{.isKadRunning = true, .isKadConnected = true}, "eD2k: Disconnected | Kad: Connected",
	             ConnectAction::Disconnect},
	     }) {
		const NetworkDisplay display = DescribeNetworks(one.state, "Home");
		EXPECT_EQ(display.text, one.text);
		EXPECT_EQ(display.action, one.action) << one.text;
	}
	// A network that is switched off disappears together with the separator.
	CPreferences::ConnectToED2K = false;
	EXPECT_EQ(DescribeNetworks({.isKadRunning = true, .isKadConnected = true}, "").text, "Kad: Connected");
	const ConnectionState connected{.isED2KConnected = true, .clientId = 1};
	EXPECT_LT(DescribeNetworks(connected, wxString('W', 900)).text.length(), 100U) << "it chose its name";
}

TEST_F(StatusTexts, RatesAreToldWithOneDecimal)
{
	// The state counts bytes: 10240 / 1024 = 10.0. A trickle of up to 10 bytes still counts as
	// idle below.
	EXPECT_EQ(DescribeRates({.uploadRate = 10240}), "Up: 10.0 | Down: 0.0");
	EXPECT_STREQ(GetTransferPicture({.uploadRate = 10240}), "arrows-up");
	EXPECT_STREQ(GetTransferPicture({.downloadRate = 11}), "arrows-down");
	EXPECT_STREQ(GetTransferPicture({.downloadRate = 10}), "arrows-idle");
}

TEST_F(StatusTexts, TheTrayShowsHowMuchOfTheLineIsUsed)
{
	// 1 of 300 kB/s is a third of a percent but shows as 1, so that a slow download can be told
	// from none. 600 would be 200 percent and stops at 100.
	EXPECT_EQ(GetDownloadPercent({.downloadRate = 1024}), 1U);
	EXPECT_EQ(GetDownloadPercent({.downloadRate = 600 * 1024}), 100U);
	// Without a capacity there is nothing to divide by: any traffic counts as full and none as
	// empty.
	CPreferences::DownloadCapacity = 0;
	EXPECT_EQ(GetDownloadPercent({}), 0U);
	EXPECT_EQ(GetDownloadPercent({.downloadRate = 1}), 100U);
}

TEST(FitIntoBox, LongWordsGetPlacesToBreakAndLongTextsAnEnd)
{
	EXPECT_EQ(FitIntoBox("Not found:\nsummer.avi"), "Not found:\nsummer.avi");
	const wxString half('x', 60);
	// The 120 letters without a gap get an invisible place to break, U+200B, after the first 60.
	EXPECT_EQ(FitIntoBox("a " + half + half + " b"), "a " + half + L"\u200B" + half + " b");
	EXPECT_EQ(FitIntoBox("User x" + wxString(' ', 99) + "10:00: Update now"), "User x 10:00: Update now");
	EXPECT_LT(FitIntoBox(wxString('x', 60'000)).length(), 3000U);
	// Lines are limited as well as letters, or a text of line ends alone would make a box taller
	// than the screen.
	EXPECT_LT(FitIntoBox(wxString('\n', 60'000)).length(), 100U);
}

TEST(TrayMenu, OffersFifthsOfTheCapacity)
{
	// No capacity counts as 100. The highest limit is adjusted so that its fifths are round: 7
	// gives 10 and 1003 gives 1000.
	EXPECT_EQ(GetTrayLimits(0), (TrayLimits{100, 80, 60, 40, 20}));
	EXPECT_EQ(GetTrayLimits(7), (TrayLimits{10, 8, 6, 4, 2}));
	EXPECT_EQ(GetTrayLimits(1003), (TrayLimits{1000, 800, 600, 400, 200}));
	// Stops just below 65535, the largest number of 16 bits.
	EXPECT_EQ(GetTrayLimits(125000).front(), 65534);
}

TEST(TrayMenu, OffersOnlyWhatCanBeDoneNow)
{
	FakeCore core;
	CMirror mirror(core);
	mirror.serverconnect.TakeState(CECTag(EC_TAG_CONNSTATE, uint32_t{EC_STATE_ED2K_CONNECTED}));
	// An upload of 5 allows a download of 4 * 5 = 20. That rules out an unlimited one but just
	// admits the last of the five limits, which is 20 when no capacity is set.
	CPreferences::MaxUpload = 5;
	const std::unique_ptr<wxMenu> menu = MakeTrayMenu(mirror, true);
	EXPECT_NE(menu->FindItem(IDM_TRAY_DISCONNECT), nullptr);
	EXPECT_TRUE(menu->IsEnabled(IDM_UPLOAD_UNLIMITED));
	EXPECT_FALSE(menu->IsEnabled(IDM_DOWNLOAD_UNLIMITED)) << "so few uploads allow four times as much";
	EXPECT_TRUE(menu->IsEnabled(IDM_DOWNLOAD_UNLIMITED + 5)) << "20 kB/s";
	CPreferences::MaxUpload = 0;
	EXPECT_TRUE(MakeTrayMenu(mirror, true)->IsEnabled(IDM_DOWNLOAD_UNLIMITED));
	// The mirror still holds the connected state from above, but without the daemon the menu
	// offers to connect.
	core.isConnected = false;
	EXPECT_NE(MakeTrayMenu(mirror, true)->FindItem(IDM_TRAY_CONNECT), nullptr);
}
