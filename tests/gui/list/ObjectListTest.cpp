/*
 * Drives a list of fruits in a real window and checks its order, selection, events, pictures and
 * spoken text. The tests change the map of fruits first and then tell the list which ids to look
 * at again; it asks for each fruit through Find, where null means that it is gone. Press and Click
 * hand events straight to the body of the list, while PressKey, ClickAt and ReallyClick go through
 * the toolkit. What the list sends back gathers in the fixture's events and in the menus of
 * FruitList. The last tests cover layouts that outlive their list and windows without height.
 */
#include "gui/list/ObjectList.h"

#include <ctime>
#include <map>

#include <gtest/gtest.h>
#include <wx/dcmemory.h>
#include <wx/fileconf.h>
#include <wx/headerctrl.h>
#include <wx/scrolwin.h>
#include <wx/uiaction.h>

#include "support/Asserts.h"
#include "support/EventLoop.h"
#include "support/window/Controls.h"
#include "support/window/Hands.h"
#include "support/window/Screen.h"
#include "support/window/Spoken.h"

namespace {

constexpr int LIST = 4711;
// Clicks are aimed by this, so it must be the height in pixels that the list gives a row at the
// usual text size.
constexpr int ROW_HEIGHT = 21;

struct Fruit {
	wxString name;
	uint64_t weight;
	RowId tree = NO_ROW; ///< that it hangs on
	// A lower shelf stands before a higher one, in descending order too.
	int shelf = 0;
	bool isHidden = false;
};

std::vector<CListColumn<Fruit>> GetColumns()
{
	// The third value is the name under which a column is stored, as in "W:1:0,N:0:0". A width is
	// given as a number or as a sample text.
	return {
	    {"Name", 200, "N", [](const Fruit& f) { return f.name; }, By(&Fruit::name)},
	    {"Weight", wxString("888 g"), "W", [](const Fruit& f) { return wxString() << f.weight << " g"; },
	        By(&Fruit::weight)},
	};
}

class FruitList : public CObjectList<Fruit> {
public:
	using CObjectList::CObjectList;
	using CObjectList::GetMenuRow;

	// IsSortedLive reads this at each call, so a test can switch it while the list exists.
	bool isSortedLive = true;
	// While this is false, FillMenu adds nothing and just notes whose menu it is. A test that
	// needs an open menu sets it.
	bool hasMenuEntry = false;
	wxString menus; ///< whose state each menu would have shown

private:
	void FillMenu(wxMenu& menu) override
	{
		if (hasMenuEntry) {
			menu.Append(1, "Eat");
		}
		menus += (GetMenuRow() == NO_ROW ? wxString("none") : GetCellText(GetMenuRow(), 0)) + " ";
	}
	[[nodiscard]] bool IsShown(const Fruit& fruit) const override { return !fruit.isHidden; }
	[[nodiscard]] int GetGroup(const Fruit& fruit) const override { return fruit.shelf; }
	[[nodiscard]] RowId GetParentRow(const Fruit& fruit) const override { return fruit.tree; }
	[[nodiscard]] bool IsSortedLive() const override { return isSortedLive; }
};

/// A window with a list of fruits, which tests change as answers of the daemon would.
class ObjectListTest : public ::testing::Test {
protected:
	ObjectListTest()
	{
		list.Bind(wxEVT_LISTBOX, [this](wxCommandEvent&) { events += "selected "; });
		list.Bind(wxEVT_LISTBOX_DCLICK, [this](wxCommandEvent&) { events += "opened "; });
		// The handlers are bound by now, but this selects nothing and so leaves events empty.
		// Tests that select rows first have to clear events themselves.
		list.SetItems(std::vector<RowId>{1, 2, 3});
	}
	// This body runs before the members are destroyed, so it sees assertions from the whole test
	// but none from taking down the window.
	~ObjectListTest() override { EXPECT_EQ(TakeLastAssertion(), ""); }

	// The pointer leads into the map: it outlasts changes to other fruits, but not the erasing of
	// its own.
	[[nodiscard]] const Fruit* Find(RowId id) const
	{
		const auto found = fruits.find(id);
		return found == fruits.end() ? nullptr : &found->second;
	}
	// Each row must still be in fruits, as the result of Find is used unchecked. After an erase,
	// tell the list before asking for names.
	[[nodiscard]] std::string GetNames(const std::vector<RowId>& rows) const
	{
		std::string names;
		for (const RowId row : rows) {
			names += (names.empty() ? "" : " ") + Find(row)->name.utf8_string();
		}
		return names;
	}
	[[nodiscard]] std::string GetNames() const { return GetNames(list.GetRows().GetRows()); }
	[[nodiscard]] std::string GetSelected() const { return GetNames(list.GetSelectedItems()); }

	// The fruits are stored before the list hears of them, since it looks them up through Find
	// while it updates.
	void Update(const std::map<RowId, Fruit>& changed)
	{
		std::vector<RowId> ids;
		for (const auto& [id, fruit] : changed) {
			ids.push_back(id);
			fruits[id] = fruit;
		}
		list.UpdateItems(ids);
	}

	/// How the list looks with this fruit at its end.
	wxImage GetPictureOf(const Fruit& fruit)
	{
		// Pictures to be compared take turns in row 3, so that they differ by its texts alone.
		// Their names should begin alike, or the row may move: "quince fdp.exe" stays behind Apple
		// and pear.
		Update({{3, fruit}});
		list.SelectItems({3});
		return TakePicture(GetBody());
	}
	static bool LooksLike(const wxImage& a, const wxImage& b)
	{
		// An image has three bytes for each pixel. The second one must be at least as large as the
		// first, as its size isn't looked at.
		const std::size_t size = std::size_t{3} * static_cast<std::size_t>(a.GetWidth() * a.GetHeight());
		return std::equal(a.GetData(), a.GetData() + size, b.GetData());
	}

	/// The part of the list that takes keys and clicks.
	[[nodiscard]] wxWindow& GetBody() const
	{
		const auto& children = list.GetChildren();
		// The list is made of child windows, which are told apart by their type. The result is
		// used unchecked, so there must be such a child.
		return **std::find_if(children.begin(), children.end(),
		    [](wxWindow* child) { return dynamic_cast<wxScrolledCanvas*>(child) != nullptr; });
	}
	void Press(int key, int modifiers = wxMOD_NONE)
	{
		wxKeyEvent event(wxEVT_CHAR);
		event.m_keyCode = key;
		// Codes from WXK_START on belong to keys without a character. So WXK_DOWN gets WXK_NONE
		// here, while 'q' stands in both fields.
		event.m_uniChar = key < WXK_START ? key : WXK_NONE;
		event.SetControlDown((modifiers & wxMOD_CONTROL) != 0);
		event.SetShiftDown((modifiers & wxMOD_SHIFT) != 0);
		GetBody().ProcessWindowEvent(event);
	}
	void Click(int row, int modifiers = wxMOD_NONE, wxEventType down = wxEVT_LEFT_DOWN)
	{
		wxMouseEvent event(down);
		// Rows count from the top of what is visible: row 2 is hit at y = 2 * 21 + 5 = 47. A
		// number beyond the last row hits the empty space below.
		event.SetPosition({5, row * ROW_HEIGHT + 5});
		event.SetControlDown((modifiers & wxMOD_CONTROL) != 0);
		event.SetShiftDown((modifiers & wxMOD_SHIFT) != 0);
		GetBody().ProcessWindowEvent(event);
		// The release matters, because a plain click on one of several selected rows leaves that
		// one alone only when the button is up. Other buttons and double clicks get no release
		// here.
		if (down == wxEVT_LEFT_DOWN) {
			event.SetEventType(wxEVT_LEFT_UP);
			GetBody().ProcessWindowEvent(event);
		}
	}

	/// The part with the titles.
	[[nodiscard]] wxWindow& GetHeading() const
	{
		const auto& children = list.GetChildren();
		return **std::find_if(children.begin(), children.end(),
		    [](wxWindow* child) { return dynamic_cast<wxHeaderCtrl*>(child) != nullptr; });
	}
	void MoveOverHeading(wxEventType type, int x, bool isButtonDown)
	{
		wxMouseEvent event(type);
		event.SetPosition({x, 5});
		event.SetLeftDown(isButtonDown);
		GetHeading().ProcessWindowEvent(event);
		// The change made by one step is painted before the next step of a drag arrives.
		PaintAll();
	}

	/// Through the toolkit.
	void ReallyClick(int row, int button) { ClickAt(GetBody(), {5, row * ROW_HEIGHT + 5}, button); }

	// The order of these members counts: the loop is there before the window, and fruits is made
	// before and destroyed after the window whose list looks into it.
	EventLoop loop;
	// Sorted by name these are 2, 1, 3, so the order of ids can't pass for the sorted one.
	std::map<RowId, Fruit> fruits{{1, {"pear", 180}}, {2, {"Apple", 150}}, {3, {"quince", 300}}};
	TestWindow window{[this](wxWindow* parent) {
		return new FruitList(parent, LIST, "", GetColumns(), [this](RowId id) { return Find(id); });
	}};
	FruitList& list = window.Get<FruitList>(LIST);
	std::string events;
};

} // namespace

TEST(ListCell, ShortenedNamesTellEpisodesTypesAndFolders)
{
	const EventLoop loop;
	// Nothing is drawn on it; the context needs a bitmap to measure text.
	wxBitmap nothing(1, 1);
	const wxMemoryDC dc(nothing);
	const wxString name = "Green Valley - S03E12 - A Quiet Morning (part 1).mkv";
	const int whole = dc.GetTextExtent(name).x;
	EXPECT_EQ(ShortenName(name, dc, whole), name);
	// At 65 percent the title and the episode fit before the cut, at 25 percent hardly two letters
	// do. The file type stays in both cases, and the whole must fit the room.
	for (const auto& [percent, beginning] :
	    std::map<int, wxString>{{65, "Green Valley - S03E12"}, {25, "Gr"}}) {
		const int room = whole * percent / 100;
		const wxString shown = ShortenName(name, dc, room);
		EXPECT_TRUE(shown.StartsWith(beginning)) << shown;
		EXPECT_TRUE(shown.EndsWith(".mkv")) << shown;
		EXPECT_LE(dc.GetTextExtent(shown).x, room);
	}
	// At half the width, an episode that stands too far back is kept by itself between dots.
	// Neither 2019 nor 1920x1080 counts as an episode, so the film keeps its beginning.
	for (const auto& [longName, part] : std::map<wxString, wxString>{
	         {L"Der l\u00e4ngste Winter der Welt S01E07 1080p.WEB.x264.mkv", "...S01E07..."},
	         {"The Long Winter Chronicles of the North S01E07.mkv", "...S01E07.mkv"},
	         {"[Group] A Journey to the Northern Sea - 07 (1080p) [1A2B3C4D].mkv", "...- 07..."},
	         {"A film of 2019 with a very long name 1920x1080 DTS 5.1.avi", "A film of 2019 with"},
	     }) {
		const wxString shown = ShortenName(longName, dc, dc.GetTextExtent(longName).x / 2);
		EXPECT_TRUE(shown.Contains(part)) << shown.utf8_str();
	}
	// A folder has no file type to save; it keeps its first part and as much of its end as fits.
	const wxString folder = "/home/bob/My series/Green Valley season 3";
	const wxString shown = ShortenName(folder, dc, dc.GetTextExtent(folder).x * 2 / 3);
	EXPECT_TRUE(shown.StartsWith("/home") && shown.EndsWith(" Valley season 3")) << shown;
}

TEST_F(ObjectListTest, ChangedOnesMoveAndThoseThatAreGoneLeave)
{
	EXPECT_EQ(GetNames(), "Apple pear quince");
	list.SelectItems({1, 2});
	events.clear();

	// Pear is row 1, and under its new name it moves to the end. The same ids are still selected,
	// so no event is sent.
	Update({{1, {"Zibarte", 20}}, {4, {"banana", 120}}});
	EXPECT_EQ(events, "");
	// Find has to answer null before the list is told, or the row would stay. Row 2 was selected,
	// hence the event this time.
	fruits.erase(2);
	list.UpdateItems(std::vector<RowId>{2});
	EXPECT_EQ(GetNames(), "banana quince Zibarte");
	EXPECT_EQ(GetSelected(), "Zibarte");
	EXPECT_EQ(events, "selected ");

	Update({{3, {.name = "quince", .weight = 300, .isHidden = true}}});
	EXPECT_EQ(GetNames(), "banana Zibarte");
}

TEST_F(ObjectListTest, EarlierOrdersDecideWhereTheLastFindsNoDifference)
{
	Update({{4, {"fig", 150}}, {5, {"date", 180}}});
	list.SetSorting({1});
	EXPECT_EQ(GetNames(), "Apple fig date pear quince") << "a new list is sorted by names";
	// Names downwards give quince, pear, fig, date, Apple. Sorting by weight keeps this among
	// equals: fig before Apple at 150, pear before date at 180.
	list.SetSorting({0, true});
	list.SetSorting({1});
	EXPECT_EQ(GetNames(), "fig Apple pear date quince");
}

TEST_F(ObjectListTest, AClickOnAHeadingShowsWhatComesFirst)
{
	std::map<RowId, Fruit> many;
	for (RowId id = 10; id < 200; ++id) {
		many[id] = {wxString::Format("Cherry %03d", int(id)), id};
	}
	Update(many);
	PaintAll();
	list.SelectItems({150});
	const auto& rows = dynamic_cast<wxScrolledCanvas&>(GetBody());
	// Cherry 150 has Apple and 140 other cherries before it, so selecting it has scrolled the
	// list. The view counts in rows, not in pixels.
	EXPECT_GT(rows.GetViewStart().y, 100);
	ClickAt(GetHeading(), {20, 10});
	// The new order brings the view to the top, not to the selected row, which stays selected all
	// the same.
	EXPECT_TRUE(loop.RunUntil([&] { return rows.GetViewStart().y == 0; }));
	EXPECT_EQ(list.GetSelectedItems(), std::vector<RowId>({150}));
}

TEST_F(ObjectListTest, FamiliesStayTogetherAndGroupsApart)
{
	// Zest and core hang on row 2, so they follow Apple and are sorted between themselves. Ananas
	// would come first by its name, but its shelf puts it last.
	Update({{4, {"zest", 5, 2}}, {5, {"core", 9, 2}}, {6, {.name = "ananas", .weight = 900, .shelf = 1}}});
	EXPECT_EQ(GetNames(), "Apple core zest pear quince ananas");
	list.SetSorting({0, true});
	EXPECT_EQ(GetNames(), "quince pear Apple zest core ananas");
	// Only the parent is named as changed, yet the two that hang on it must move along.
	Update({{2, {"Reinette", 150}}});
	EXPECT_EQ(GetNames(), "Reinette zest core quince pear ananas");
}

TEST_F(ObjectListTest, ManyAreInTheSameOrderHoweverTheyCame)
{
	std::map<RowId, Fruit> many;
	for (RowId id = 10; id < 1000; ++id) {
		// 1009 is prime and larger than any id here, so each id gets a different number. Dividing
		// by 5 then makes equal names: id 10 gives 488, so "cherry tomato 097" with a weight of 5.
		const RowId mixed = id * 7919 % 1009;
		many[id] = {wxString::Format(mixed % 3 == 0 ? "Cherry %03d" : "cherry tomato %03d", int(mixed / 5)),
		    mixed % 7};
	}
	Update(many); // sorts all
	const std::string names = GetNames();
	const std::vector<RowId> rows = list.GetRows().GetRows();
	// Letter case doesn't count, and rows of equal names must stand by ascending id, which makes
	// the order the same however they came.
	EXPECT_TRUE(std::is_sorted(rows.begin(), rows.end(), [this](RowId a, RowId b) {
		const int order = Find(a)->name.CmpNoCase(Find(b)->name);
		return order < 0 || (order == 0 && a < b);
	}));
	for (RowId id = 10; id < 1000; ++id) { // finds the place of each
		list.UpdateItems(std::vector<RowId>{id});
	}
	EXPECT_EQ(GetNames(), names);
	list.SetSorting({.column = 0});
	list.SetSorting({.column = 1}); // most have the weight of others, and stay among them as they were
	// The rows were sorted by name, and a stable sort by weight leaves equal weights in that
	// order. This works out the expected result without the list.
	std::vector<RowId> byWeight = rows;
	std::ranges::stable_sort(byWeight, {}, [this](RowId row) { return Find(row)->weight; });
	EXPECT_EQ(list.GetRows().GetRows(), byWeight);
}

TEST_F(ObjectListTest, WithoutLiveOrderRowsMoveOnlyWhenOneComes)
{
	list.isSortedLive = false;
	Update({{2, {"Zibarte", 20}}});
	// The renamed fruit stays in the place that Apple had. A new row then has all of them sorted
	// again.
	EXPECT_EQ(GetNames(), "Zibarte pear quince");
	Update({{4, {"plum", 60}}});
	EXPECT_EQ(GetNames(), "pear plum quince Zibarte");
}

TEST_F(ObjectListTest, MarksBesideATextHaveItsColour)
{
	wxBitmap picture(10, 10);
	wxMemoryDC dc(picture);
	dc.SetTextForeground(*wxWHITE); // of the row before
	// Nothing is drawn: making the cell is enough to set the colour of the context.
	const CListCell cell(list, dc, {0, 0, 10, 10}, *wxBLUE, false);
	EXPECT_EQ(dc.GetTextForeground(), *wxBLUE);
}

TEST_F(ObjectListTest, NamesAreReadFromTheLeftWhateverTheirFirstLetter)
{
	wxFont font = list.GetFont();
	font.SetFaceName("DejaVu Sans"); // letters of another font could stand at other parts of a pixel
	// The parts are drawn one after the other by the same cell, each beginning where the last has
	// ended. The pixels are returned as a string, which is easy to compare.
	const auto draw = [this, &font](std::initializer_list<const char*> parts) {
		wxBitmap picture(300, 20);
		wxMemoryDC dc(picture);
		dc.SetFont(font);
		dc.Clear();
		CListCell cell(list, dc, {0, 0, 300, 20}, *wxBLACK, false);
		for (const char* part : parts) {
			cell.DrawName(wxString::FromUTF8(part));
		}
		// The bitmap must be released by the context before its pixels are read.
		dc.SelectObject(wxNullBitmap);
		const wxImage image = picture.ConvertToImage();
		return std::string(reinterpret_cast<const char*>(image.GetData()), 300 * 20 * 3);
	};
	// The Hebrew letter at the start could turn the direction of the whole name. It has to look
	// like its four parts set from left to right. EXPECT_EQ would print both pictures if they
	// differed.
	EXPECT_TRUE(draw({"אphoto.pdfא.exe"}) == draw({"א", "photo.pdf", "א", ".exe"}));
}

TEST_F(ObjectListTest, KeysMoveAndSelect)
{
	// The first row is current from the start though not selected, so one step down selects the
	// second.
	Press(WXK_DOWN);
	EXPECT_EQ(GetSelected(), "pear");
	Press(WXK_DOWN, wxMOD_SHIFT);
	EXPECT_EQ(GetSelected(), "pear quince");
	// With Control the current row moves alone and the selection stays. Space then adds Apple,
	// where the movement has ended.
	Press(WXK_HOME, wxMOD_CONTROL);
	EXPECT_EQ(GetSelected(), "pear quince");
	Press(WXK_SPACE);
	EXPECT_EQ(GetSelected(), "Apple pear quince");
	Press('q');
	EXPECT_EQ(GetSelected(), "quince");
	Press(WXK_CONTROL_A, wxMOD_CONTROL);
	EXPECT_EQ(GetSelected(), "Apple pear quince");
	events.clear();
	Press(WXK_RETURN);
	EXPECT_EQ(events, "opened ");
}

TEST_F(ObjectListTest, ScreenReadersHearEachNewRow)
{
	PressKey(GetBody(), WXK_DOWN);
	EXPECT_EQ(GetSpokenAtFocus(list), "pear, Weight: 180 g");
	// Pear stood second, so the row that is second now, quince, becomes current and is spoken.
	list.SetItems(std::vector<RowId>{2, 3}); // that one is gone
	EXPECT_EQ(GetSpokenAtFocus(list), "quince, Weight: 300 g");
	list.SetItems(std::vector<RowId>{});
	EXPECT_EQ(GetSpokenAtFocus(list), "No entries");
	list.SetEmptyText("None are ripe.");
	EXPECT_EQ(GetSpokenAtFocus(list), "None are ripe.");
}

TEST_F(ObjectListTest, NamesDoNotLieAboutTheirType)
{
	const wxImage honest = GetPictureOf({"quince fdp.exe", 1});
	// U+202E turns the direction of what follows, so that "fdp.exe" would read as "exe.pdf".
	// Together with the line break it must come out as a single space, in the picture as in the
	// speech.
	const wxImage lying = GetPictureOf({wxString::FromUTF8("quince\n\u202Efdp.exe"), 1});
	EXPECT_TRUE(LooksLike(honest, lying));
	PressKey(GetBody(), WXK_END);
	EXPECT_EQ(GetSpokenAtFocus(list), "quince fdp.exe, Weight: 1 g");
}

TEST_F(ObjectListTest, WithoutRoomNumbersLoseTheirEndAndNamesTheirMiddle)
{
	// The two names differ in their middle and the two numbers in their last digits, which are
	// just the parts cut off here, so the pictures are the same. Another file type does show.
	list.SetLayout({.order = {}, .widths = {80, 60}});
	const wxImage first = GetPictureOf({"quince of the south.txt", 1'234'567'890'123});
	EXPECT_TRUE(LooksLike(first, GetPictureOf({"quince of the north.txt", 1'234'567'890'999})));
	EXPECT_FALSE(LooksLike(first, GetPictureOf({"quince of the south.exe", 1'234'567'890'123})));
}

TEST_F(ObjectListTest, OfALongNameOnlyWhatHasRoomIsMeasured)
{
	wxString name;
	while (name.length() < 100'000) {
		name += L"a\u05D0"; // two ways to write, which take the toolkit longest
	}
	// std::clock counts processor time, so waiting for the screen doesn't count against the limit
	// of one second.
	const std::clock_t start = std::clock();
	const wxImage film = GetPictureOf({name + ".avi", 1});
	const wxImage program = GetPictureOf({name + ".exe", 1});
	EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC);
	EXPECT_FALSE(LooksLike(film, program));
}

TEST_F(ObjectListTest, ANewTextSizeMakesRoomForItself)
{
	const int width = list.GetLayout().widths[0];
	const TextSize large(20);
	// The list learns of the new size through events, so the loop has to run before its widths are
	// looked at.
	EXPECT_TRUE(loop.RunUntil([&] { return list.GetLayout().widths[0] > width; }, std::chrono::seconds(10)));
	EXPECT_GT(list.GetLayout().widths[1], GetBody().GetTextExtent("Weight").x);
	EXPECT_GT(GetHeading().GetSize().y, GetHeading().GetTextExtent("Weight").y);
	int rowHeight = 0;
	dynamic_cast<wxScrolledCanvas&>(GetBody()).GetScrollPixelsPerUnit(nullptr, &rowHeight);
	// The body scrolls by whole rows, so its scroll unit is the height of a row.
	EXPECT_GT(rowHeight, GetBody().GetTextExtent("Hg").y);
}

TEST_F(ObjectListTest, ColumnsComeBackWhenAllAreHidden)
{
	list.SetLayout({.order = {}, .widths = {-200, -60}});
	// An open menu keeps ClickAt from returning, so the keys are sent from inside, once the menu
	// has opened. Down goes to its first entry, the first column, and Return chooses it.
	list.Bind(wxEVT_MENU_OPEN, [this](wxMenuEvent&) {
		list.CallAfter([] {
			wxUIActionSimulator user;
			user.Char(WXK_DOWN);
			user.Char(WXK_RETURN);
		});
	});
	ClickAt(GetHeading(), {50, 5}, wxMOUSE_BTN_RIGHT);
	EXPECT_EQ(list.GetLayout().widths, std::vector({200, -60}));
}

TEST_F(ObjectListTest, AColumnFollowsTheMouseAtTheRightEndToo)
{
	list.SetLayout({.order = {}, .widths = {1500, 400}});
	dynamic_cast<wxScrolledCanvas&>(GetBody()).Scroll(1000, 0);
	PaintAll();
	// The columns are 1500 + 400 = 1900 wide. Less what is scrolled away, that is where the right
	// edge of the last one stands in the heading.
	const int end = 1900 - dynamic_cast<wxScrolledCanvas&>(GetBody()).CalcUnscrolledPosition({0, 0}).x;
	MoveOverHeading(wxEVT_LEFT_DOWN, end, true);
	// Each step makes the content narrower, so it can't stay scrolled as far and shifts under the
	// mouse. The width must still shrink by the 40 that the mouse has moved, to 360.
	for (const int way : {10, 20, 30, 40}) {
		MoveOverHeading(wxEVT_MOTION, end - way, true);
	}
	MoveOverHeading(wxEVT_LEFT_UP, end - 40, false);
	EXPECT_EQ(list.GetLayout().widths.back(), 360);
	EXPECT_EQ(GetBody().GetVirtualSize().x, 1860);
}

TEST_F(ObjectListTest, KeysThatThePageTakesDoNothingElse)
{
	list.Bind(wxEVT_CHAR, [this](wxKeyEvent& event) {
		// Delete isn't skipped and so ends here; End is passed on and selects the last row.
		event.Skip(event.GetKeyCode() != WXK_DELETE);
		events += "key ";
	});
	Press(WXK_DELETE);
	Press(WXK_END);
	EXPECT_EQ(events, "key key selected ");
}

TEST_F(ObjectListTest, ClicksSelect)
{
	Click(1);
	EXPECT_EQ(GetSelected(), "pear");
	Click(2, wxMOD_SHIFT);
	EXPECT_EQ(GetSelected(), "pear quince");
	Click(1, wxMOD_CONTROL);
	EXPECT_EQ(GetSelected(), "quince");
	Click(0, wxMOD_CONTROL);
	Click(2, wxMOD_NONE, wxEVT_RIGHT_DOWN);
	EXPECT_EQ(GetSelected(), "Apple quince") << "the menu is for all of them";
	Click(2);
	EXPECT_EQ(GetSelected(), "quince") << "when the button is up again";
	Click(1, wxMOD_NONE, wxEVT_RIGHT_DOWN);
	EXPECT_EQ(GetSelected(), "pear");
	Click(9);
	EXPECT_EQ(GetSelected(), "");
}

TEST_F(ObjectListTest, AClickOnOneOfSeveralIsMeantForThatOne)
{
	list.Bind(wxEVT_MIDDLE_DOWN,
	    [this](wxMouseEvent&) { events += Find(list.GetRows().GetCurrent())->name.utf8_string() + " "; });
	list.SelectItems({1, 2});
	events.clear();
	// The clicked row becomes current while both stay selected, so a command can tell which one
	// was meant.
	ReallyClick(1, wxMOUSE_BTN_RIGHT);
	EXPECT_EQ(list.menus, "pear ");
	ReallyClick(0, wxMOUSE_BTN_MIDDLE);
	EXPECT_EQ(events, "Apple ");
	EXPECT_EQ(GetSelected(), "Apple pear");
}

TEST_F(ObjectListTest, OnlySelectedRowsHaveAMenu)
{
	list.SelectItems({1});
	ReallyClick(7, wxMOUSE_BTN_RIGHT);
	EXPECT_EQ(list.menus, "none ") << "beside the rows";
	PressKey(GetBody(), WXK_F10, wxMOD_SHIFT);
	EXPECT_EQ(list.menus, "none pear ") << "the key selects the current row first";
	EXPECT_EQ(GetSelected(), "pear");
	// This makes Apple current but leaves pear selected, and the menu goes by the selection.
	PressKey(GetBody(), WXK_HOME, wxMOD_CONTROL);
	PressKey(GetBody(), WXK_F10, wxMOD_SHIFT);
	EXPECT_EQ(list.menus, "none pear pear ") << "the commands are for the selected one";
}

TEST_F(ObjectListTest, AMenuIsNeverForTheNeighbourOfARowThatHasGone)
{
	list.hasMenuEntry = true;
	list.SelectItems({2, 1, 3});
	RowId row = NO_ROW;
	// Apple leaves while its menu is open. GetMenuRow must still answer 2, not the row that has
	// moved up. Escape is sent afterwards, as the menu would otherwise stay open.
	list.Bind(wxEVT_MENU_OPEN, [&](wxMenuEvent&) {
		fruits.erase(2);
		list.UpdateItems(std::vector<RowId>{2});
		row = list.GetMenuRow();
		list.CallAfter([] { wxUIActionSimulator().Char(WXK_ESCAPE); });
	});
	PressKey(GetBody(), WXK_F10, wxMOD_SHIFT);
	EXPECT_EQ(row, 2U);
}

TEST_F(ObjectListTest, CapitalLettersSelect)
{
	Update({{4, {"ilex", 1}}, {5, {"Mike's pride", 1}}, {6, {"Medlar", 1}}});
	PressKey(GetBody(), 'm', wxMOD_SHIFT);
	EXPECT_EQ(GetSelected(), "Medlar");
	// Typed soon after the M, this makes "mi", so it finds Mike's pride and not ilex.
	PressKey(GetBody(), 'i');
	EXPECT_EQ(GetSelected(), "Mike's pride");
}

TEST_F(ObjectListTest, ADoubleClickOpensWhatBothClicksHaveHit)
{
	Click(1);
	events.clear();
	// The first click hit another row, so this one just selects. The next finds the same row again
	// and opens it.
	Click(2, wxMOD_NONE, wxEVT_LEFT_DCLICK);
	EXPECT_EQ(events, "selected ");
	Click(2, wxMOD_NONE, wxEVT_LEFT_DCLICK);
	EXPECT_EQ(events, "selected opened ");
}

TEST_F(ObjectListTest, AClickIsForTheRowThatStoodThereWhenItsUserAimed)
{
	// Banana is second now, but nothing has been painted since, so a click there is still meant
	// for pear.
	Update({{4, {"banana", 120}}});
	Click(1);
	EXPECT_EQ(GetSelected(), "pear");
	events.clear();
	Click(1, wxMOD_NONE, wxEVT_LEFT_DCLICK);
	EXPECT_EQ(events, "opened ");
	fruits.erase(1);
	list.UpdateItems(std::vector<RowId>{1});
	Click(1);
	EXPECT_EQ(GetSelected(), "") << "and not for what has taken its place";
}

TEST_F(ObjectListTest, ADoubleClickOpensALastRowThatIsPartlyVisible)
{
	// 5 * 21 / 2 is 52: two whole rows and 10 pixels of the third. Both clicks on row 2 land
	// there, at y = 47.
	window.GetFrame().SetClientSize(300, GetHeading().GetSize().y + 5 * ROW_HEIGHT / 2);
	PaintAll();
	Click(2);
	events.clear();
	Click(2, wxMOD_NONE, wxEVT_LEFT_DCLICK);
	EXPECT_EQ(events, "opened ");
}

TEST(ListSettings, WidthsAndOrderOutliveTheList)
{
	EventLoop loop;
	// With a style of 0 it uses no file and lives in memory. It is a local variable, so the
	// previous configuration has to be set again before the test ends.
	wxFileConfig config("", "", "", "", 0);
	wxConfigBase* old = wxConfigBase::Set(&config);
	// Each call makes a new list and destroys it again, so what the next one knows has come
	// through the configuration. The list stays empty, hence the lookup without results.
	const auto withList = [](const std::function<void(FruitList&)>& use) {
		TestWindow window([](wxWindow* parent) {
			return new FruitList(parent, LIST, "Fruit", GetColumns(), [](RowId) { return nullptr; });
		});
		use(window.Get<FruitList>(LIST));
	};
	const auto switchColumn = [](FruitList& list, int column) {
		ChooseCommand(list, CVarkListCtrl::FIRST_COLUMN_ID + column);
	};

	ListLayout layout;
	withList([&](FruitList& list) {
		layout = list.GetLayout();
		list.SetSorting({1, true});
		switchColumn(list, 0);
	});
	EXPECT_EQ(config.Read("/Pelda/TableOrderingFruit"), "W:1:0,N:0:0");
	withList([&](FruitList& list) {
		EXPECT_EQ(list.GetLayout().order, std::vector<SortKey>({{1, true}, {0}}));
		EXPECT_EQ(list.GetLayout().widths.front(), -layout.widths.front());
		switchColumn(list, 0);
		EXPECT_EQ(list.GetLayout().widths, layout.widths);

		// An old version, which stored all widths, had given it these.
		const int name = 200 * list.GetCharWidth() / 6 + 16;
		// W must come back hidden, with the width that a new list gives it under the minus sign.
		config.Write("/Pelda/TableWidthsFruit", wxString::Format("N:%d,W:-50", name));
	});
	withList([&](FruitList& list) {
		EXPECT_EQ(list.GetLayout().widths, std::vector({layout.widths[0], -layout.widths[1]}));
	});
	wxConfigBase::Set(old);
}

TEST_F(ObjectListTest, AListThatIsPressedToNothingIsNoTrouble)
{
	std::map<RowId, Fruit> harvest;
	for (RowId id = 10; id < 100; ++id) {
		harvest[id] = {.name = "Plum", .weight = 30};
	}
	Update(harvest);                    // there is a scrollbar
	testing::internal::CaptureStderr(); // the toolkit complains there
	// At 10 there is less than the height of one row, and at 0 nothing. Going back to 200 shows
	// that the list recovers.
	for (const int height : {200, 40, 26, 10, 0, 200}) {
		window.GetFrame().SetClientSize(80, height);
		PaintAll();
		wxMilliSleep(20); // until the next picture
		PaintAll();
	}
	EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}
