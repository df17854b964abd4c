/*
 * Defines the event that carries a message's text with its sender's name and destination.
 */
#include "gui/clients/ClientMessage.h"

wxDEFINE_EVENT(EVT_CLIENT_MESSAGE, CClientMessageEvent);

CClientMessageEvent::CClientMessageEvent(const wxString& text, wxString peerName, const CI2PAddress& peerDest)
    : wxCommandEvent(EVT_CLIENT_MESSAGE), name(std::move(peerName)), dest(peerDest)
{
	SetString(text);
}
