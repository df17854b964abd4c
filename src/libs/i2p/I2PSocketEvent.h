#pragma once

#include <wx/socket.h>

#include "libs/i2p/I2PErrors.h"

class wxI2PSocketBase;

/// What an I2P socket tells its user. The kinds and the client data are those of the toolkit's socket events.
class CI2PSocketEvent : public wxSocketEvent {
public:
	CI2PSocketEvent(int id, wxSocketNotify kind, wxI2PSocketBase& socket);
	[[nodiscard]] wxEvent* Clone() const override { return new CI2PSocketEvent(*this); }

	/// Null when the event comes from somewhere else.
	[[nodiscard]] wxI2PSocketBase* GetSocket() const;

	/// Why a socket is lost.
	[[nodiscard]] I2PError GetErrorCode() const { return m_error; }
	[[nodiscard]] const wxString& GetErrorText() const { return m_errorText; }

private:
	I2PError m_error;
	wxString m_errorText;
};

[[nodiscard]] const char* GetSocketEventName(wxSocketNotify kind);
