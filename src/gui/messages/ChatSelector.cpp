/*
 * Shows each chat as a read-only text in a notebook tab. The peer's address stored in the session
 * is the key: opening, closing and renaming all look up the tab by it, and the title is only for
 * display. Colours are adapted to the background before a line is written.
 */
#include "gui/messages/ChatSelector.h"

#include <wx/datetime.h>

#include "app/UserEvents.h"
#include "gui/widgets/Colours.h"
#include "gui/widgets/Pictures.h"
#include "libs/common/Format.h"
#include "libs/common/StringFunctions.h"

namespace {

constexpr int TAB_PICTURE_SIZE = 16;

} // namespace

CChatSession::CChatSession(wxWindow* parent)
    : wxTextCtrl(
          parent, wxID_ANY, "", wxDefaultPosition, wxDefaultSize, wxTE_READONLY | wxTE_MULTILINE | wxTE_RICH2)
{
}

void CChatSession::AppendChatText(const wxString& line, const wxColour& colour)
{
	if (!IsEmpty()) {
		// Resets the colour of the line before, so that the time appears in the usual one. The
		// break comes before a line and not after it, which leaves no empty line at the end.
		SetDefaultStyle(wxTextAttr());
		AppendText("\n [" + wxDateTime::Now().FormatISOTime() + "] ");
	}
	SetDefaultStyle(wxTextAttr(ReadableOn(GetBackgroundColour(), colour)));
	AppendText(line);
}

CChatSelector::CChatSelector(wxWindow* parent, wxWindowID id) : CVarkNotebook(parent, id)
{
	SetPictures({GetPicture("chat", TAB_PICTURE_SIZE), GetPicture("close-hot")});
}

void CChatSelector::OpenSession(const CI2PAddress& peer, const wxString& name)
{
	if (const int tab = FindTabByPeer(peer); tab != wxNOT_FOUND) {
		// An existing chat only comes to the front: no new heading, no event.
		SetSelection(static_cast<size_t>(tab));
		return;
	}
	auto* session = new CChatSession(this);
	const wxDateTime now = wxDateTime::Now();
	const wxString shown = Shorten(OneLine(name)); // a long one may look like lines of the program
	session->AppendChatText(" *** " + (CFormat(_("Chat-Session Started: %s (%s) - %s %s")) % shown %
	                                      peer.GetHashCodeText() % now.FormatISODate() % now.FormatISOTime()),
	    *wxRED);
	// Set before AddPage selects the tab, so that it can already be found by its peer. The 0 is
	// the index of the chat picture given in the constructor.
	session->peer = peer;
	AddPage(session, shown, true, 0);
	CUserEvents::ProcessEvent(CUserEvents::NewChatSession, name);
}

CChatSession* CChatSelector::GetCurrentSession() const
{
	// The cast relies on OpenSession, which adds nothing but chat sessions. Without a tab the
	// result is null.
	return static_cast<CChatSession*>(GetCurrentPage());
}

void CChatSelector::CloseSessionTab(const CI2PAddress& peer)
{
	if (const int tab = FindTabByPeer(peer); tab != wxNOT_FOUND) {
		DeletePage(static_cast<size_t>(tab));
	}
}

void CChatSelector::UpdateTab(const CI2PAddress& before, const CI2PAddress& now, const wxString& name)
{
	// The tab still has the old address, so that is the one to look for. When only the name is
	// new, both addresses are equal.
	if (const int tab = FindTabByPeer(before); tab != wxNOT_FOUND) {
		static_cast<CChatSession*>(GetPage(static_cast<size_t>(tab)))->peer = now;
		SetPageText(static_cast<size_t>(tab), Shorten(OneLine(name)));
	}
}

int CChatSelector::FindTabByPeer(const CI2PAddress& peer) const
{
	for (size_t tab = 0; tab < GetPageCount(); ++tab) {
		if (static_cast<const CChatSession*>(GetPage(tab))->peer == peer) {
			return static_cast<int>(tab);
		}
	}
	return wxNOT_FOUND;
}
