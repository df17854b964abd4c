#pragma once

#include <wx/textctrl.h>

#include "gui/widgets/VarkNotebook.h"
#include "libs/i2p/I2PAddress.h"

/// What was said in one chat.
class CChatSession : public wxTextCtrl {
public:
	CChatSession(wxWindow* parent, const CI2PAddress& peer);

	[[nodiscard]] const CI2PAddress& GetPeer() const { return m_peer; }
	/// Every line but the first begins with the time.
	void AppendChatText(const wxString& line, const wxColour& colour);

	wxString peerName; ///< which may be too long for the tab

private:
	CI2PAddress m_peer;
};

/// The chats, each in a tab of its own. Only the user closes them, and whoever removes a friend.
class CChatSelector : public CVarkNotebook {
public:
	CChatSelector(wxWindow* parent, wxWindowID id);

	/// Shows the chat with this peer, a new one if there is none.
	void OpenSession(const CI2PAddress& peer, const wxString& name);
	[[nodiscard]] CChatSession* GetCurrentSession() const;
	void CloseSessionTab(const CI2PAddress& peer);
	void RenameTab(const CI2PAddress& peer, const wxString& name);

private:
	/// Or wxNOT_FOUND.
	[[nodiscard]] int FindTabByPeer(const CI2PAddress& peer) const;
};
