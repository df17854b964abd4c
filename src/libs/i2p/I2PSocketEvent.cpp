/*
 * Builds the events that I2P sockets send to their users. Error and client data are copied from
 * the socket at creation, so an event that waits in a queue still tells how things stood then.
 */
#include "libs/i2p/I2PSocketEvent.h"

#include "libs/i2p/I2PSocketBase.h"

CI2PSocketEvent::CI2PSocketEvent(int id, wxSocketNotify kind, wxI2PSocketBase& socket)
    : wxSocketEvent(id), m_error(socket.GetErrorCode()), m_errorText(socket.GetErrorText())
{
	SetEventType(wxEVT_I2P_SOCKET);
	SetEventObject(&socket);
	// Fields of wxSocketEvent, so its own getters work too.
	m_event = kind;
	m_clientData = socket.GetClientData();
}

wxI2PSocketBase* CI2PSocketEvent::GetSocket() const
{
	return dynamic_cast<wxI2PSocketBase*>(GetEventObject());
}

const char* GetSocketEventName(wxSocketNotify kind)
{
	switch (kind) {
	case wxSOCKET_INPUT:
		return "wxSOCKET_INPUT";
	case wxSOCKET_OUTPUT:
		return "wxSOCKET_OUTPUT";
	case wxSOCKET_CONNECTION:
		return "wxSOCKET_CONNECTION";
	case wxSOCKET_LOST:
		return "wxSOCKET_LOST";
	}
	return "wxSOCKET_UNKNOWN_EVENT_ID";
}
