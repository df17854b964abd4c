/*
 * Builds pages and dialogs from nested descriptions of their rows, and checks where the controls
 * end up, what is enabled and where the focus goes. Most tests make a real window, let it paint,
 * change a text, a size or a tick, and compare places on the screen. Layout and changes of the
 * text size take effect through events, so a test needs its EventLoop first, and has to call
 * PaintAll() or wait with RunUntil() before it measures.
 */
#include "gui/layout/Layout.h"

#include <gtest/gtest.h>
#include <wx/checkbox.h>
#include <wx/dialog.h>
#include <wx/listbox.h>
#include <wx/panel.h>
#include <wx/spinctrl.h>
#include <wx/textctrl.h>
#include <wx/valgen.h>

#include "support/EventLoop.h"
#include "support/window/Hands.h"
#include "support/window/Screen.h"
#include "support/window/Spoken.h"

using namespace layout;

namespace {

enum : wxWindowID {
	// The ids after this one count up from 100, and the tests find the controls by them.
	SPEED = 100,
	SLOTS,
	UPNP,
	PORT_LABEL,
	PORT,
	SOURCES,
	ED2K,
	NAME,
	PLACE,
	LIST,
	MORE,
	HINT
};

// A page with a bit of everything. At the top level only the list box grows, so it gets the height
// that the other rows leave. The port and its label depend on the UPnP box, which starts without a
// tick.
wxWindow* MakePage(wxWindow* parent)
{
	auto* page = new wxPanel(parent);
	Fill(page)({
	    Group("Bandwidth limits")({
	        {Text("Download"), Number(SPEED, 0, 19375), Text("kB/s")},
	        {Text("Slot Allocation").Indented(), Number(SLOTS, 1, 100), Text("kB/s")},
	    }),
	    Group("Ports")({
	        Check(UPNP, "Enable UPnP"),
	        {Text("UPnP TCP Port (Optional):", PORT_LABEL).OnlyWith(UPNP),
	            Number(PORT, 0, 65535).OnlyWith(UPNP)},
	    }),
	    {Text("Max sources per downloading file:"), Number(SOURCES, 40, 5000)},
	    {Text("Name"), Field(NAME).Grow()},
	    {Text("Directory"), Field(PLACE).Grow(), Button(wxID_ANY, "Browse")},
	    Check(ED2K, "ED2K").Off(),
	    Pane(MORE)({Text("Rarely needed"), Text("Never needed", HINT)}),
	    Own([](wxWindow* window) { return new wxListBox(window, LIST); }).Grow(),
	    Buttons({Button(wxID_OK, "OK"), Button(wxID_CANCEL, "Cancel")}),
	});
	return page;
}

wxRect GetPlace(const TestWindow& window, wxWindowID id)
{
	return window.Get(id).GetScreenRect();
}

// The fields of neighbouring rows begin at the same place, and those that end a row share one
// right edge. The port stands inside a frame and the number of sources outside, so 2 pixels of
// difference are allowed there.
void ExpectColumns(const TestWindow& window)
{
	EXPECT_EQ(GetPlace(window, SPEED).GetLeft(), GetPlace(window, SLOTS).GetLeft());
	EXPECT_EQ(GetPlace(window, NAME).GetLeft(), GetPlace(window, PLACE).GetLeft());
	EXPECT_EQ(GetPlace(window, NAME).GetRight(), GetPlace(window, SOURCES).GetRight());
	EXPECT_NEAR(GetPlace(window, PORT).GetRight(), GetPlace(window, SOURCES).GetRight(), 2);
	EXPECT_GE(GetPlace(window, SLOTS).GetWidth(), 116) << "or its buttons are cut off";
}

// Compares with the text in the window's present font, so the answer changes with the text size.
bool HasRoomForItsText(const wxWindow& window)
{
	return window.GetSize().x >= window.GetTextExtent(window.GetLabel()).x;
}

} // namespace

TEST(Layout, ControlsStandInColumnsAndEndAtOneRightEdge)
{
	EventLoop loop;
	const TestWindow window(MakePage);
	ExpectColumns(window);
	const TextSize large(20);
	EXPECT_TRUE(loop.RunUntil([&] { return HasRoomForItsText(window.Get(PORT_LABEL)); }));
	// The columns have to hold for the large text, too, once the labels have got their new widths.
	ExpectColumns(window);
}

TEST(Layout, AnOpenDialogGrowsWithTheTextSize)
{
	EventLoop loop;
	wxDialog dialog(nullptr, wxID_ANY, "Test");
	Fill (&dialog)({{Text("Name of the file"), Value(NAME, "spring.avi")}, Buttons({Button(wxID_OK, "OK")})});
	dialog.Show();
	PaintAll();
	const TextSize large(20);
	EXPECT_TRUE(loop.RunUntil([&] { return HasRoomForItsText(*dialog.FindWindow(NAME)); }));
	const wxRect button = dialog.FindWindow(wxID_OK)->GetRect();
	// The field could also grow at the cost of the button. It has to be the dialog that grows,
	// with the button still inside.
	EXPECT_LT(button.GetBottom(), dialog.GetClientSize().y);
}

TEST(Layout, EverythingHasItsRoomWhereALineIsTooLong)
{
	EventLoop loop;
	const TestWindow window([](wxWindow* parent) {
		auto* page = new wxPanel(parent);
		FillWidePart(page)({
		    Side({Text("Shared files of this year"), Gap(), Text("Reload them", HINT), Button(MORE, "Now")}),
		    Own([](wxWindow* part) { return new wxListBox(part, LIST); }).Grow(),
		});
		return page;
	});
	// Too narrow for the whole line, so its parts can't all stand side by side at full width.
	window.GetFrame().SetClientSize(200, 300);
	PaintAll();
	EXPECT_TRUE(HasRoomForItsText(window.Get(HINT)));
	// The room that the line needs has to come from the list, which mustn't be pushed out of the
	// window.
	EXPECT_LE(GetPlace(window, LIST).GetBottom(), window.GetFrame().GetScreenRect().GetBottom());
}

TEST(Layout, APageThatScrollsComesToTheFocusButStaysUnderTheMouseThatClicksIt)
{
	EventLoop loop;
	const TestWindow window([](wxWindow* parent) {
		auto* page = new wxPanel(parent);
		FillWidePart(page)({Side({Field(NAME, "Shared files"), Check(UPNP, "Now")})});
		return page;
	});
	auto& box = window.Get<wxCheckBox>(UPNP);
	// Taken while the box is fully visible; the widths below are reckoned from it.
	const wxRect whole = box.GetRect();
	const auto showUpTo = [&](int width) {
		window.GetFrame().SetClientSize(width, 300);
		const wxWindow& page = *window.GetFrame().GetChildren().front();
		EXPECT_TRUE(loop.RunUntil([&] { return page.GetSize().x == width; }));
		PaintAll();
		// The focus in the first field brings the page back to its beginning, so that both parts
		// of the test start from the same place.
		window.Get(NAME).SetFocus();
		PaintAll();
	};
	// Only the first 25 pixels of the box can be seen, and the click at 10 hits them.
	showUpTo(whole.x + 25);
	const wxPoint place = box.GetScreenPosition();
	ClickAt(box, {10, whole.height / 2});
	EXPECT_TRUE(box.GetValue());
	// The click gives the box the focus. If the page scrolled to it now, the box would slip away
	// under the mouse before the button is released.
	EXPECT_EQ(box.GetScreenPosition(), place);

	showUpTo(whole.x - 5); // the mouse rests outside, where the hidden box would be
	// Here the focus comes without a click, so the page has to scroll, which moves the box to the
	// left.
	box.SetFocus();
	EXPECT_TRUE(loop.RunUntil([&] { return box.GetScreenPosition().x < place.x; }));
}

TEST(Layout, AFrameBecomesNarrowAgainWithItsWindow)
{
	EventLoop loop;
	const TestWindow window([](wxWindow* parent) {
		auto* page = new wxPanel(parent);
		FillPart(page)({{Group("Speed")({{Value(NAME, "8 kB/s"), Field(PLACE).Grow()}}).Grow(),
		    Group("Files")({Button(MORE, "More")}).Grow()}});
		return page;
	});
	// The longer text widens the first frame for a moment. After the resize both frames must share
	// the width evenly again, up to 20 pixels.
	ShowText(window.GetFrame(), NAME, "16 kB/s");
	window.GetFrame().SetClientSize(600, 300);
	PaintAll();
	EXPECT_NEAR(window.Get(NAME).GetParent()->GetSize().x, window.Get(MORE).GetParent()->GetSize().x, 20);
}

TEST(Layout, AWidePageHasRoomForWhatHasGrown)
{
	EventLoop loop;
	const TestWindow window([](wxWindow* parent) {
		auto* page = new wxPanel(parent);
		FillWidePart(page)({Split(LIST, Side({Text("Requests"), Value(NAME, "-"), Button(MORE, "More")}),
		    Own([](wxWindow* part) { return new wxListBox(part, PLACE); }).Grow())});
		return page;
	});
	window.GetFrame().SetClientSize(200, 300);
	const auto isAllInside = [&] {
		const wxWindow& end = window.Get(MORE);
		// The button ends its line. Its best size is used, since a squeezed button would seem to
		// fit.
		return end.GetPosition().x + end.GetBestSize().x <= end.GetParent()->GetSize().x;
	};
	PaintAll();
	EXPECT_TRUE(isAllInside());
	ShowText(window.GetFrame(), NAME, "17404 / 740736");
	EXPECT_TRUE(isAllInside());
	const TextSize large(20);
	// Text and button have to fit at the same time: either could get its room at the other's cost.
	EXPECT_TRUE(loop.RunUntil(
	    [&] { return HasRoomForItsText(window.Get(NAME)) && isAllInside(); }, std::chrono::seconds(5)));
}

TEST(Layout, ListsTakeTheRoomBetweenTheLines)
{
	EventLoop loop;
	const TestWindow window(MakePage);
	const int height = GetPlace(window, LIST).GetHeight();
	EXPECT_LT(window.GetFrame().GetClientSize().y - GetPlace(window, wxID_OK).GetBottom(), 20);

	window.Get(MORE).Hide();
	// Hide() alone leaves the gap where the pane was; the parent has to arrange its children anew.
	window.Get(MORE).GetParent()->Layout();
	// The list gets the height of the hidden pane.
	EXPECT_GT(GetPlace(window, LIST).GetHeight(), height + 20);
}

TEST(Layout, WhatDependsOnACheckBoxFollowsIt)
{
	EventLoop loop;
	const TestWindow window(MakePage);
	EXPECT_FALSE(window.Get(PORT).IsEnabled());
	// SetValue() sends no event of a click, so the port has to follow the state of the box itself.
	window.Get<wxCheckBox>(UPNP).SetValue(true);
	PaintAll();
	EXPECT_TRUE(window.Get(PORT).IsEnabled());
	EXPECT_TRUE(window.Get(PORT_LABEL).IsEnabled());
	// This box was made with Off() and depends on nothing, so the tick doesn't wake it.
	EXPECT_FALSE(window.Get(ED2K).IsEnabled());
}

TEST(Layout, ABoxShowsNoTickWithoutTheOneThatItBelongsTo)
{
	EventLoop loop;
	bool value = true;
	wxDialog dialog(nullptr, wxID_ANY, "Test");
	Fill (&dialog)(
	    {Check(UPNP, "Limit"), Check(ED2K, "Low").OnlyWith(UPNP).Shows(wxGenericValidator(&value))});
	auto& owner = dynamic_cast<wxCheckBox&>(*dialog.FindWindow(UPNP));
	const auto& box = dynamic_cast<wxCheckBox&>(*dialog.FindWindow(ED2K));
	dialog.Show();
	// The last round takes the tick away again, to see that the box doesn't keep the one it showed
	// in between.
	for (const bool isOwnerTicked : {false, true, false}) {
		owner.SetValue(isOwnerTicked);
		PaintAll();
		// The qualified call goes past any override and reads what the control really shows.
		EXPECT_EQ(box.wxCheckBox::GetValue(), isOwnerTicked) << "on the screen";
		// Reset in each round, so that the true below can only have been written by the dialog. It
		// is the user's choice, and it is kept even while the box shows no tick.
		value = false;
		dialog.TransferDataFromWindow();
		EXPECT_TRUE(value) << "the user finds it again";
	}
}

TEST(Layout, ADialogShowsItsValuesAndWaitsInTheFirstEmptyField)
{
	EventLoop loop;
	// The validators keep the addresses of both strings, which therefore have to outlive the
	// dialog.
	wxString host = "localhost";
	wxString password;
	wxDialog dialog(nullptr, wxID_ANY, "Connect");
	Fill (&dialog)({
	    {Text("Host"), Field(NAME).Grow().Shows(wxGenericValidator(&host))},
	    Group("Login")({{Text("Password"),
	        Field(PLACE, "", wxTE_PASSWORD).Grow().Shows(wxGenericValidator(&password))}}),
	    Buttons({Button(wxID_OK, "OK").Default()}),
	});
	dialog.Show();
	PaintAll();
	EXPECT_EQ(dynamic_cast<wxTextCtrl&>(*dialog.FindWindow(NAME)).GetValue(), "localhost");
	// The host is filled in already, so the focus goes on to the password, though that is nested
	// in a group.
	EXPECT_EQ(wxWindow::FindFocus(), dialog.FindWindow(PLACE));
}

TEST(Layout, ADialogMayBeginInAFieldThatIsFull)
{
	const EventLoop loop;
	wxDialog dialog(nullptr, wxID_ANY, "Test");
	// By the rule of the first empty field the focus would go to the last one here; First()
	// overrides that.
	Fill (&dialog)({Field(PORT, "1"), Field(NAME, "localhost").First(), Field(PLACE)});
	dialog.Show();
	PaintAll();
	EXPECT_EQ(wxWindow::FindFocus(), dialog.FindWindow(NAME));
}

TEST(Layout, ADialogIsNeverLargerThanTheScreen)
{
	const EventLoop loop;
	wxDialog dialog(nullptr, wxID_ANY, "Test");
	Fill (&dialog)({
	    Own([&](wxWindow* parent) {
		    auto* list = new wxPanel(parent);
		    // Higher than a screen, as the text below is wider than one. The dialog has to limit
		    // both, and still keep its button in sight.
		    list->SetMinSize(wxSize(200, 5000));
		    return list;
	    }),
	    {Text("Full Name :"), Value(NAME, wxString('w', 5000))},
	    Buttons({Button(wxID_OK, "OK")}),
	});
	dialog.Show();
	PaintAll();
	// The part of the screen that is left beside panels and task bars.
	const wxRect screen = wxGetClientDisplayRect();
	EXPECT_TRUE(screen.Contains(dialog.GetScreenRect()));
	EXPECT_TRUE(screen.Contains(dialog.FindWindow(wxID_OK)->GetScreenRect()));
	EXPECT_LT(dialog.GetSize().x, screen.width / 2) << "a long text makes it wide";
}

TEST(Layout, InAPartOfAWindowListsTouchTheEdgeAndFramesDoNot)
{
	EventLoop loop;
	const auto makeList = [](wxWindowID id) {
		// The id is copied into the inner function, which runs only when the page is filled.
		return Own([id](wxWindow* window) { return new wxListBox(window, id); });
	};
	const TestWindow window([&](wxWindow* parent) {
		auto* page = new wxPanel(parent);
		FillPart(page)({
		    makeList(LIST).Grow(),
		    Side({makeList(MORE), makeList(HINT).Grow()}),
		    Group("Ports")({Field(PORT)}),
		});
		return page;
	});
	// The list is exactly as wide as the window, so there is no margin on either side, while the
	// frame below keeps at least 6 pixels.
	EXPECT_EQ(GetPlace(window, LIST).GetWidth(), window.GetFrame().GetClientSize().x);
	EXPECT_EQ(GetPlace(window, MORE).GetHeight(), GetPlace(window, HINT).GetHeight());
	EXPECT_GE(window.Get(PORT).GetParent()->GetPosition().x, 6);
}

TEST(Layout, ALongerTextGetsItsRoom)
{
	const EventLoop loop;
	constexpr int LABEL = 7;
	// A group without a title and one with it: the new width has to get through both.
	for (const char* const frame : {"", "Files"}) {
		const TestWindow window([&](wxWindow* parent) {
			auto* page = new wxPanel(parent);
			FillPart(page)({Group(frame)({Side({Text("0", LABEL), Field(PLACE).Grow()})})});
			return page;
		});
		EXPECT_TRUE(ShowText(window.GetFrame(), LABEL, "Downloads (10000)"));
		EXPECT_GE(window.Get(LABEL).GetSize().x, window.Get(LABEL).GetBestSize().x);
		// It isn't enough that the label grows; the field beside it has to move out of its way.
		EXPECT_LT(window.Get(LABEL).GetRect().GetRight(), window.Get(PLACE).GetPosition().x) << frame;
	}
}

TEST(Layout, ALabelShowsTheBeginningOfAnEndlessText)
{
	const EventLoop loop;
	const TestWindow window(MakePage);
	ShowText(window.GetFrame(), PORT_LABEL, wxString('x', 100'000));
	// The text of 100,000 characters is cut to a small part, so that it can't make the label
	// endlessly wide.
	EXPECT_LT(window.Get<wxStaticText>(PORT_LABEL).GetLabelText().length(), 2000U);
}

TEST(Layout, ScreenReadersCallAControlByItsOwnTextAndNotByTheGroupAboveIt)
{
	const EventLoop loop;
	const TestWindow window([](wxWindow* parent) {
		auto* page = new wxPanel(parent);
		Fill(page)({Group("Ports")({Check(UPNP, "Enable UPnP")}), Check(ED2K, "ED2K")});
		return page;
	});
	PaintAll();
	// The box brings its own text, so no other control may be named as its label, least of all the
	// title of the group before it.
	EXPECT_EQ(GetLabelFor(window.Get(ED2K)), "");
}
