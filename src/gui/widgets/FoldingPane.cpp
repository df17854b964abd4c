#include "gui/widgets/FoldingPane.h"

#include <algorithm>

#include <wx/bmpbuttn.h>
#include <wx/splitter.h>

#include "gui/widgets/Pictures.h"

namespace {

constexpr int LEAST_UPPER_PANE = 90;
constexpr int USUAL_LIST = 130; ///< height of the list below the heading, where the sash finds no place
constexpr int MARGIN = 6;       ///< above and below the heading

} // namespace

CFoldingPane::CFoldingPane(wxSplitterWindow& splitter, wxBitmapButton& button, int& sash, bool& isOpen)
    : m_splitter(splitter), m_button(button), m_sash(sash), m_isOpen(isOpen)
{
	m_splitter.SetSashGravity(0);
	m_splitter.Bind(wxEVT_SPLITTER_SASH_POS_CHANGING, &CFoldingPane::OnDragged, this);
	m_splitter.Bind(wxEVT_SIZE, &CFoldingPane::OnSize, this);
	m_button.Bind(wxEVT_BUTTON, [this](wxCommandEvent&) { Toggle(); });
}

int CFoldingPane::GetHeadingHeight() const
{
	return m_button.GetBestSize().y + 2 * MARGIN;
}

int CFoldingPane::GetLowestSash() const
{
	return m_splitter.GetClientSize().y - 2 * GetHeadingHeight();
}

/// A window gets its size in steps, and the splitter moves its sash after each of them.
void CFoldingPane::OnSize(wxSizeEvent& event)
{
	event.Skip();
	m_splitter.CallAfter([this] { Show(); });
}

void CFoldingPane::OnDragged(wxSplitterEvent& event)
{
	const int wanted = std::max(event.GetSashPosition(), LEAST_UPPER_PANE);
	const bool isFolding = wanted > GetLowestSash();
	if (!isFolding) {
		m_sash = wanted;
	}
	if (isFolding == m_isOpen) {
		event.Veto(); // else the splitter would move the sash back
		Toggle();
	} else {
		event.SetSashPosition(isFolding ? m_splitter.GetSashPosition() : wanted);
	}
}

void CFoldingPane::Toggle()
{
	m_isOpen = !m_isOpen;
	Show();
}

void CFoldingPane::Show()
{
	m_button.SetBitmap(GetPicture(m_isOpen ? "down" : "up"));
	m_splitter.SetMinimumPaneSize(GetHeadingHeight());
	m_splitter.SetSashPosition(m_isOpen ? GetOpenSash() : m_splitter.GetClientSize().y);
}

int CFoldingPane::GetOpenSash() const
{
	const int usual = m_splitter.GetClientSize().y - GetHeadingHeight() - USUAL_LIST;
	const bool isPossible = m_sash >= LEAST_UPPER_PANE && m_sash <= GetLowestSash();
	return std::max(isPossible ? m_sash : usual, LEAST_UPPER_PANE);
}
