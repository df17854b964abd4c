/*
 * Checks how settings travel between the program's values and the controls that show them. The
 * fixture fills a page with bound controls; TransferDataToWindow puts the values into them, and
 * TransferDataFromWindow takes back what the user changed. The tests call the two in that order
 * and then look at the values. Limit, depth and skin start outside what their controls offer, so
 * plainly copying there and back would damage them.
 */
#include "gui/settings/Setting.h"

#include <gtest/gtest.h>
#include <wx/spinctrl.h>

#include "gui/layout/Layout.h"
#include "libs/common/MD5Sum.h"
#include "support/EventLoop.h"
#include "support/window/Screen.h"

using namespace layout;

namespace {

enum : wxWindowID { LIMIT = 100, DEPTH, PLACE, PASSWORD, SKIN, SWITCH };

struct Values {
	uint16_t limit = 50000;
	uint8_t depth = 10;
	CPath place{"/films"};
	wxString password = MD5Sum(wxString("old")).GetHash();
	wxString skin = "gone.zip";
	bool isOn = true;
};

class Setting : public testing::Test {
protected:
	wxWindow* MakePage(wxWindow* parent)
	{
		auto* panel = new wxPanel(parent);
		const auto getSkins = [] {
			return std::vector<CChoiceSetting::Option>{{"", "none"}, {"dark.zip", "dark"}};
		};
		Fill(panel)({
		    Number(LIMIT, 0, 19375).Shows(CSetting(values.limit)),
		    Slider(DEPTH, 0, 5).Shows(CSetting(values.depth)),
		    Field(PLACE).Shows(CSetting(values.place)),
		    Field(PASSWORD).Shows(CPasswordSetting(values.password)),
		    Choice(SKIN).Shows(CChoiceSetting(values.skin, getSkins)),
		    Check(SWITCH, "on").Shows(CSetting(values.isOn)),
		});
		return panel;
	}

	// Members are made in the order of their declaration. The window calls MakePage, which binds
	// controls to the values, and the page is then looked up in the finished frame.
	EventLoop loop;
	Values values;
	TestWindow window{[this](wxWindow* parent) { return MakePage(parent); }};
	wxWindow& page = *window.GetFrame().GetChildren().front();
};

} // namespace

TEST_F(Setting, WhatTheUserHasNotTouchedStaysEvenIfItsControlCannotShowIt)
{
	page.TransferDataToWindow();
	EXPECT_EQ(window.Get<wxSpinCtrl>(LIMIT).GetValue(), 19375);
	EXPECT_EQ(window.Get<wxChoice>(SKIN).GetStringSelection(), "gone.zip");
	// The field still shows /films. If it were written back merely because it differs from the
	// value, this change would be undone.
	values.place = CPath("/series"); // meanwhile, by another remote control
	page.TransferDataFromWindow();
	EXPECT_EQ(values.limit, 50000);
	EXPECT_EQ(values.depth, 10);
	EXPECT_EQ(values.place.GetRaw(), "/series");
	EXPECT_EQ(values.password, MD5Sum(wxString("old")).GetHash());
	EXPECT_EQ(values.skin, "gone.zip");
	ForEachSetting(page, [](const wxWindow& control, const CSettingBase& setting) {
		EXPECT_FALSE(setting.HasChanged()) << control.GetId();
	});
}

TEST_F(Setting, AChoiceWithAnEndlessNameIsShownInPart)
{
	const wxString endless = wxString('x', 60'000) + "\nx"; // the toolkit would think for half a minute
	values.skin = endless;
	page.TransferDataToWindow();
	// The short text is for the screen only: the value must come back with its full 60,002
	// characters.
	EXPECT_LT(window.Get<wxChoice>(SKIN).GetStringSelection().length(), 100U);
	page.TransferDataFromWindow();
	EXPECT_EQ(values.skin, endless);
}

TEST_F(Setting, WhatTheUserHasChangedIsTakenAndCanBeTakenBack)
{
	page.TransferDataToWindow();
	window.Get<wxSpinCtrl>(LIMIT).SetValue(7);
	window.Get<wxSlider>(DEPTH).SetValue(2);
	window.Get<wxTextCtrl>(PLACE).SetValue("/music");
	window.Get<wxTextCtrl>(PASSWORD).SetValue("new");
	window.Get<wxChoice>(SKIN).SetSelection(1);
	window.Get<wxCheckBox>(SWITCH).SetValue(false);
	page.TransferDataFromWindow();
	EXPECT_EQ(values.limit, 7);
	EXPECT_EQ(values.depth, 2);
	EXPECT_EQ(values.place.GetRaw(), "/music");
	EXPECT_EQ(values.password, MD5Sum(wxString("new")).GetHash());
	EXPECT_EQ(values.skin, "dark.zip");
	EXPECT_FALSE(values.isOn);

	// TakeBack returns to what the values were when the page was filled, even to 50000, which the
	// control with its maximum of 19375 could not give.
	ForEachSetting(page, [](const wxWindow&, CSettingBase& setting) { setting.TakeBack(); });
	EXPECT_EQ(values.limit, 50000);
	EXPECT_EQ(values.place.GetRaw(), "/films");
	EXPECT_EQ(values.skin, "gone.zip");
	EXPECT_TRUE(values.isOn);

	window.Get<wxTextCtrl>(PASSWORD).SetValue("");
	page.TransferDataFromWindow();
	EXPECT_EQ(values.password, "");
}
