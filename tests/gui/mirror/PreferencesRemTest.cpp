/*
 * Checks how a window changes the settings of its daemon, with a SettingsDaemon playing the other
 * side. SendToRemote takes a function that edits CPreferences, and an optional callback that gets
 * the settings the daemon did not take over. Requests wait until AnswerAll, so a test can alter
 * the daemon's groups in between, then look at the commands sent, the groups stored and the values
 * left in CPreferences.
 */
#include "gui/mirror/PreferencesRem.h"

#include <gtest/gtest.h>

#include "SettingsDaemon.h"
#include "WindowConfig.h"
#include "gui/mirror/Mirror.h"
#include "prefs/ECCategoryTag.h"
#include "prefs/ECPrefsPacket.h"
#include "support/Asserts.h"
#include "support/CapturedLog.h"

namespace {

class PreferencesRem : public testing::Test {
protected:
	// Every test starts with the daemon's settings already loaded, so what it sends afterwards
	// comes from its own changes.
	PreferencesRem()
	{
		mirror.preferences.LoadRemote();
		daemon.AnswerAll();
	}

	// The order matters: the configuration needs the folder and the mirror needs the daemon, and
	// destruction runs the other way round.
	TempDir home;
	WindowConfig file{home};
	SettingsDaemon daemon;
	CMirror mirror{daemon};
};

std::vector<uint16_t> Names(const CECPacket& packet)
{
	std::vector<uint16_t> names;
	for (const CECTag& tag : packet.GetChildren()) {
		names.push_back(tag.GetTagName());
	}
	return names;
}

} // namespace

TEST_F(PreferencesRem, OnlyTheGroupOfAChangeIsSentAndNobodyElsesIsUndone)
{
	// Set after the window has loaded its settings, so the window's copy of this group is out of
	// date. The 77 must survive both changes below.
	daemon.Set(EC_TAG_PREFS_CONNECTIONS, CECTag(EC_TAG_CONN_MAX_CONNECTIONS, 77U));
	// Both changes are queued before either is answered. The second must not put back the old
	// upload limit that the first one replaced.
	mirror.preferences.SendToRemote([] { CPreferences::SetMaxUpload(30); });
	mirror.preferences.SendToRemote([] { CPreferences::SetMaxDownload(90); });
	daemon.AnswerAll();

	ASSERT_EQ(daemon.commands.size(), 2);
	EXPECT_EQ(
	    Names(daemon.commands[0]), std::vector<uint16_t>({EC_TAG_DETAIL_LEVEL, EC_TAG_PREFS_CONNECTIONS}));
	EXPECT_EQ(daemon.Get(EC_TAG_PREFS_CONNECTIONS, EC_TAG_CONN_MAX_UPLOAD).GetInt(), 30);
	EXPECT_EQ(daemon.Get(EC_TAG_PREFS_CONNECTIONS, EC_TAG_CONN_MAX_DOWNLOAD).GetInt(), 90);
	EXPECT_EQ(daemon.Get(EC_TAG_PREFS_CONNECTIONS, EC_TAG_CONN_MAX_CONNECTIONS).GetInt(), 77);
	EXPECT_EQ(TakeLastAssertion(), "");
}

TEST_F(PreferencesRem, NeitherTheIdentityNorTheAddressOfAnOutsideRouterIsSent)
{
	// The checks on the router's address and port are meant for the internal router, so the test
	// ends here if that is not the setting.
	ASSERT_TRUE(CPreferences::I2PServerInternal);
	// One change for each of the two groups, so that both are sent and a tag missing below can't
	// be put down to a group that stayed at home.
	mirror.preferences.SendToRemote([] {
		CPreferences::Nick = "me";
		CPreferences::I2PInboundHops = 3;
	});
	daemon.AnswerAll();
	EXPECT_EQ(daemon.Get(EC_TAG_PREFS_GENERAL, EC_TAG_GENERAL_NICK).GetStringData(), "me");
	for (const auto& [group, setting] : {std::pair(EC_TAG_PREFS_GENERAL, EC_TAG_GENERAL_USER_HASH),
	         std::pair(EC_TAG_PREFS_I2P, EC_TAG_I2P_SERVER_IP),
	         std::pair(EC_TAG_PREFS_I2P, EC_TAG_I2P_I2CP_PORT)}) {
		EXPECT_EQ(daemon.groups[group].GetTagByName(setting), nullptr) << setting;
	}
}

TEST_F(PreferencesRem, ADaemonThatTakesAnyFreePortGoesOnDoingSo)
{
	daemon.Set(EC_TAG_PREFS_WEBSERVER, CECTag(EC_TAG_REMOTECONTROL_PORT, 0U));
	// The address shares its group with the port, so the port travels along. It must go back as 0,
	// not as some fixed number.
	mirror.preferences.SendToRemote([] { CPreferences::ECAddress = "127.0.0.1"; });
	daemon.AnswerAll();
	EXPECT_EQ(daemon.Get(EC_TAG_PREFS_WEBSERVER, EC_TAG_REMOTECONTROL_ADDRESS).GetStringData(), "127.0.0.1");
	EXPECT_EQ(daemon.Get(EC_TAG_PREFS_WEBSERVER, EC_TAG_REMOTECONTROL_PORT).GetInt(), 0);
}

TEST_F(PreferencesRem, WhatTheDaemonKeepsOtherwiseIsTold)
{
	// The single null entry shows whether the callback ran at all: only a call can leave the list
	// empty. A change that alters nothing still gets its callback, but sends no command.
	std::vector<const void*> notTaken{nullptr};
	mirror.preferences.SendToRemote([] {}, [&](const auto& settings) { notTaken = settings; });
	daemon.AnswerAll();
	EXPECT_TRUE(notTaken.empty());
	EXPECT_TRUE(daemon.commands.empty());

	// Makes the daemon end up with /films whatever folder it is sent.
	daemon.onSet = [&] {
		daemon.Set(EC_TAG_PREFS_DIRECTORIES, CECTag(EC_TAG_DIRECTORIES_INCOMING, "/films"));
	};
	mirror.preferences.SendToRemote(
	    [] {
		    CPreferences::IncomingDir = CPath("/nowhere");
		    CPreferences::ShareHiddenFiles = true;
	    },
	    [&](const auto& settings) { notTaken = settings; });
	daemon.AnswerAll();
	// Settings are told by their address in CPreferences. ShareHiddenFiles was taken over, so the
	// folder alone is listed, and CPreferences now holds the daemon's folder instead of the wanted
	// one.
	EXPECT_EQ(notTaken, std::vector<const void*>({&CPreferences::IncomingDir}));
	EXPECT_EQ(CPreferences::IncomingDir.GetRaw(), "/films");

	// The daemon answers with the full path for "~/films". That is the same folder in another
	// spelling and must not count as refused.
	daemon.onSet = [&] {
		daemon.Set(EC_TAG_PREFS_DIRECTORIES, CECTag(EC_TAG_DIRECTORIES_INCOMING, "/home/ann/films"));
	};
	mirror.preferences.SendToRemote([] { CPreferences::IncomingDir = CPath("~/films"); },
	    [&](const auto& settings) { notTaken = settings; });
	daemon.AnswerAll();
	EXPECT_TRUE(notTaken.empty()) << "it is only written out";
}

TEST_F(PreferencesRem, ANewNickIsSentEvenIfTheOldOneLooksLikeAFolder)
{
	// "~/ann" and "/ann" differ just by the tilde. If nicks were compared as leniently as the
	// folders above, this change would pass for none and not be sent.
	daemon.Set(EC_TAG_PREFS_GENERAL, CECTag(EC_TAG_GENERAL_NICK, "~/ann"));
	mirror.preferences.SendToRemote([] { CPreferences::Nick = "/ann"; });
	daemon.AnswerAll();
	EXPECT_EQ(daemon.Get(EC_TAG_PREFS_GENERAL, EC_TAG_GENERAL_NICK).GetStringData(), "/ann");
}

TEST_F(PreferencesRem, ANewPasswordOfTheDaemonIsSentOnce)
{
	std::vector<const void*> notTaken{nullptr};
	mirror.preferences.SendToRemote([] { CPreferences::ECPassword = wxString(32, 'A'); },
	    [&](const auto& settings) { notTaken = settings; });
	daemon.AnswerAll();
	EXPECT_TRUE(notTaken.empty());
	mirror.preferences.SendToRemote([] { CPreferences::WebPort = 99; });
	daemon.AnswerAll();

	// Looks into the packets sent, not the daemon's groups, since the question is whether the
	// password goes out a second time with a later change.
	const auto hasPassword = [](const CECPacket& packet) {
		const CECTag& group = packet.GetTagByNameSafe(EC_TAG_PREFS_WEBSERVER);
		return group.GetTagByName(EC_TAG_REMOTECONTROL_PASSWORD) != nullptr;
	};
	ASSERT_EQ(daemon.commands.size(), 2);
	EXPECT_TRUE(hasPassword(daemon.commands[0]));
	EXPECT_FALSE(hasPassword(daemon.commands[1]));
}

TEST_F(PreferencesRem, ANewLoginIsToldOnceTheDaemonHasIt)
{
	std::vector<std::pair<wxString, uint32_t>> told;
	mirror.preferences.onNewLogin = [&](const wxString& password, uint32_t oldPort) {
		// By the time of the call the new port is in CPreferences already, which is why the old
		// one is handed over.
		EXPECT_EQ(CPreferences::ECPort, 5000U);
		told.emplace_back(password, oldPort);
	};
	for (int i = 0; i < 2; ++i) { // the second time nothing changes
		mirror.preferences.SendToRemote([] { CPreferences::ECPort = 5000; });
		daemon.AnswerAll();
	}
	mirror.preferences.SendToRemote([] { CPreferences::ECPassword = wxString(32, 'A'); });
	daemon.AnswerAll();
	// A change of port alone comes with an empty password and the old port 4712. The later change
	// of password comes with 5000, the port in use by then. The repeated 5000 adds no entry.
	const std::vector<std::pair<wxString, uint32_t>> expected{{"", 4712U}, {wxString(32, 'A'), 5000U}};
	EXPECT_EQ(told, expected);
}

TEST_F(PreferencesRem, KadStartsWhenItIsTurnedOn)
{
	daemon.groups[EC_TAG_PREFS_CONNECTIONS] = CECEmptyTag(EC_TAG_PREFS_CONNECTIONS); // all switches off
	mirror.preferences.SendToRemote([] { CPreferences::ConnectToKad = true; });
	daemon.AnswerAll();
	// Storing the switch is one command and starting Kad is another, sent after it.
	ASSERT_EQ(daemon.commands.size(), 2);
	EXPECT_EQ(daemon.commands[1].GetOpCode(), EC_OP_KAD_START);
}

TEST_F(PreferencesRem, CategoriesAreThoseOfTheDaemon)
{
	// Without categories from the daemon there is still one, number 0, whose folder is the general
	// incoming folder.
	EXPECT_EQ(mirror.preferences.GetCatCount(), 1);
	EXPECT_EQ(mirror.preferences.GetCatPath(0), CPreferences::IncomingDir);

	CCategory films;
	films.title = "Films";
	films.incomingDir = CPath("/films");
	CECTag categories = CECEmptyTag(EC_TAG_PREFS_CATEGORIES);
	categories.AddTag(CEC_Category_Tag(0, CCategory()));
	categories.AddTag(CEC_Category_Tag(1, films));
	daemon.groups[EC_TAG_PREFS_CATEGORIES] = categories;
	// The daemon's group already holds a copy with /films, so from here on the window asks for a
	// folder that differs from the stored one.
	films.incomingDir = CPath("/nowhere");
	daemon.refusal = CECPacket(EC_OP_FAILED); // it exists, in another folder
	wxString told;
	mirror.preferences.SendToRemote([] { CPreferences::Nick = "me"; }); // at the same time
	mirror.preferences.CreateCategory(films, [&](const wxString& reason) { told = reason; });
	daemon.AnswerAll();
	// The refusal carries no text yet, so the message is put together from the wanted folder and
	// the one that the daemon reports.
	EXPECT_EQ(told, "Can't create directory '/nowhere' for category 'Films', keeping directory '/films'.");
	EXPECT_EQ(mirror.preferences.GetCatCount(), 2);
	EXPECT_EQ(mirror.preferences.GetCatPath(1).GetRaw(), "/films");

	// From now on the refusal brings its own text, which is expected in the log.
	daemon.refusal->AddTag(CECTag(EC_TAG_STRING, "There is no such category."));
	const CapturedLog log;
	mirror.preferences.RemoveCat(1);
	// The removal is refused, yet the count drops to 1, because it follows the categories that the
	// daemon reports and not the command that was sent.
	daemon.groups.erase(EC_TAG_PREFS_CATEGORIES);
	daemon.AnswerAll();
	EXPECT_TRUE(log.Contains("There is no such category."));
	EXPECT_EQ(mirror.preferences.GetCatCount(), 1);
}
