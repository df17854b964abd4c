#pragma once

#include <wx/event.h>

#include "libs/i2p/I2PAddress.h"

/// The user wants to tell a peer something: GetString() is the text. It rises from the list to the main
/// window, which opens the chat. The peer may have gone meanwhile, so his name and destination come along.
class CClientMessageEvent : public wxCommandEvent {
public:
	CClientMessageEvent(const wxString& text, wxString peerName, const CI2PAddress& peerDest);
	[[nodiscard]] wxEvent* Clone() const override { return new CClientMessageEvent(*this); }

	wxString name;
	CI2PAddress dest;
};

wxDECLARE_EVENT(EVT_CLIENT_MESSAGE, CClientMessageEvent);
