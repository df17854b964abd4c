/*
 * Drives a notebook through calls, menu commands and mouse events, and checks which tabs are left
 * and what its events told. The fixture's AddPages has to come first: it fills the notebook and
 * then starts to record events in m_told as short texts. Tests with the mouse find the picture of
 * a tab by probing the notebook, as its place is known only once it is drawn.
 */
#include "gui/widgets/VarkNotebook.h"

#include <gtest/gtest.h>
#include <wx/panel.h>

#include "gui/widgets/Pictures.h"
#include "support/EventLoop.h"
#include "support/window/Controls.h"
#include "support/window/Hands.h"
#include "support/window/Screen.h"

namespace {

class VarkNotebook : public ::testing::Test {
protected:
	EventLoop m_loop;
	// Declared before m_window, whose initializer sets it.
	CVarkNotebook* m_notebook = nullptr;
	TestWindow m_window{[this](wxWindow* parent) { return m_notebook = new CVarkNotebook(parent); }};
	std::string m_told; ///< by events, since the pages were there

	void AddPages(int count)
	{
		m_notebook->SetPictures({GetPicture("close"), GetPicture("close-hot")});
		for (int i = 0; i < count; ++i) {
			// The pages are called a, b, c and so on, and start with picture 0, the plain "close";
			// picture 1 is the hot one.
			m_notebook->AddPage(new wxPanel(m_notebook), wxString(wxUniChar('a' + i)), false, 0);
		}
		PaintAll();
		const auto tell = [this](const char* what) {
			return [this, what](wxBookCtrlEvent& event) {
				m_told += what + std::to_string(event.GetSelection()) + " ";
			};
		};
		wxFrame& frame = m_window.GetFrame();
		// Book events travel up to the parents, so the frame hears them. Binding after the pages
		// were added keeps their own events out of m_told.
		frame.Bind(EVT_NOTEBOOK_TAB_CLOSING, tell("closing "));
		frame.Bind(EVT_NOTEBOOK_LAST_TAB_CLOSED, tell("last "));
		frame.Bind(wxEVT_NOTEBOOK_PAGE_CHANGED, tell("changed "));
	}

	void Choose(int command)
	{
		ChooseCommand(*m_notebook, command);
		PaintAll();
	}

	[[nodiscard]] std::string GetTabs() const
	{
		std::string tabs;
		for (size_t i = 0; i < m_notebook->GetPageCount(); ++i) {
			tabs += m_notebook->GetPageText(i).utf8_string();
		}
		return tabs;
	}

	// Hands the event straight to the notebook, with a position relative to it, so the real
	// pointer isn't moved.
	void Click(wxEventType type, const wxPoint& position)
	{
		wxMouseEvent event(type);
		event.SetPosition(position);
		event.SetEventObject(m_notebook);
		m_notebook->ProcessWindowEvent(event);
	}

	/// Where the picture of a tab is, once it is on the screen.
	[[nodiscard]] wxPoint AwaitPicture(int tab)
	{
		wxPoint picture = wxDefaultPosition;
		// The condition also stores the place. If the time runs out, the test is marked as failed
		// and wxDefaultPosition is returned.
		EXPECT_TRUE(m_loop.RunUntil([&] { return (picture = FindPicture(tab)) != wxDefaultPosition; }));
		return picture;
	}

private:
	[[nodiscard]] wxPoint FindPicture(int tab) const
	{
		for (wxPoint at(0, 15); at.x < TestWindow::WIDTH; ++at.x) {
			long part = 0;
			// Goes from left to right along one row of pixels, and steps two pixels in from the
			// edge of the picture.
			if (m_notebook->HitTest(at, &part) == tab && (part & wxBK_HITTEST_ONICON) != 0) {
				return at + wxPoint(2, 0);
			}
		}
		return wxDefaultPosition;
	}
};

} // namespace

TEST_F(VarkNotebook, TellsOnceOfEachTabThatCloses)
{
	AddPages(3);
	// ChangeSelection sends no events, so m_told is still empty afterwards.
	m_notebook->ChangeSelection(2);
	m_notebook->DeletePage(2);
	EXPECT_EQ(m_told, "closing 2 changed 1 ");
	m_told.clear();
	m_notebook->DeletePage(0);
	// Tab 1 was selected and moves to 0 when the one before it goes, which is told as a change
	// although the page is the same.
	EXPECT_EQ(m_told, "closing 0 changed 0 ");
	m_told.clear();
	// One page is left, so 1 is out of range: nothing closes and nothing is told.
	EXPECT_FALSE(m_notebook->DeletePage(1));
	EXPECT_EQ(m_told, "");
	Choose(MP_CLOSE_TAB);
	// After the last tab there is no selection, hence -1 and no "changed".
	EXPECT_EQ(m_told, "closing 0 last -1 ");
}

TEST_F(VarkNotebook, ClosesTheOtherTabsOrAll)
{
	AddPages(4);
	m_notebook->ChangeSelection(1);
	Choose(MP_CLOSE_OTHER_TABS);
	EXPECT_EQ(GetTabs(), "b");
	Choose(MP_CLOSE_ALL_TABS);
	EXPECT_EQ(GetTabs(), "");
}

TEST_F(VarkNotebook, AClickOnThePictureOfATabClosesIt)
{
	AddPages(3);
	const wxPoint picture = AwaitPicture(1);
	// Moving over the picture makes it hot on this tab alone.
	Click(wxEVT_MOTION, picture);
	EXPECT_EQ(m_notebook->GetPageImage(1), 1);
	EXPECT_EQ(m_notebook->GetPageImage(0), 0);
	m_notebook->ChangeSelection(2);
	ClickAt(*m_notebook, picture);
	EXPECT_EQ(GetTabs(), "ac");
	// Tab c was at 2 and moved to 1 when b closed, so the selection followed the page and not the
	// number.
	EXPECT_EQ(m_notebook->GetSelection(), 1) << "the user goes on looking at c";
}

TEST_F(VarkNotebook, HandsRightClicksOnToTheWindowThatWantsThem)
{
	AddPages(2);
	wxPoint clicked;
	wxFrame& frame = m_window.GetFrame();
	frame.Bind(wxEVT_RIGHT_DOWN, [&](wxMouseEvent& event) { clicked = event.GetPosition(); });
	m_notebook->SetPopupHandler(&frame);
	const wxPoint picture = AwaitPicture(1);
	Click(wxEVT_RIGHT_DOWN, picture);
	// The handler gets the position relative to itself, converted from the notebook by way of the
	// screen. The clicked tab is also selected.
	EXPECT_EQ(clicked, frame.ScreenToClient(m_notebook->ClientToScreen(picture)));
	EXPECT_EQ(m_notebook->GetSelection(), 1);
}
