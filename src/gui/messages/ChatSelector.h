#pragma once

#include <wx/textctrl.h>

#include "gui/widgets/VarkNotebook.h"
#include "libs/i2p/I2PAddress.h"

/// What was said in one chat.
class CChatSession : public wxTextCtrl {
public:
	explicit CChatSession(wxWindow* parent);

	/// Every line but the first begins with the time.
	void AppendChatText(const wxString& line, const wxColour& colour);

	CI2PAddress peer; ///< a friend
};

/// The chats, each in a tab of its own. Only the user closes them, and whoever removes a friend.
class CChatSelector : public CVarkNotebook {
public:
	CChatSelector(wxWindow* parent, wxWindowID id);

	/// Shows the chat with this peer, a new one if there is none.
	void OpenSession(const CI2PAddress& peer, const wxString& name);
	[[nodiscard]] CChatSession* GetCurrentSession() const;
	void CloseSessionTab(const CI2PAddress& peer);
	/// A friend has another name or destination.
	void UpdateTab(const CI2PAddress& before, const CI2PAddress& now, const wxString& name);

private:
	/// Or wxNOT_FOUND.
	[[nodiscard]] int FindTabByPeer(const CI2PAddress& peer) const;
};
