#pragma once

#include <wx/string.h>

class wxEvtHandler;

/// Who wants to know the destination behind a name, and which event brings the answer.
enum class DnsRequest {
	ServerUDP, ///< EVT_UDP_NAME_RESOLVED
	Source,    ///< EVT_SOURCE_NAME_RESOLVED
	Server,    ///< EVT_SERVER_NAME_RESOLVED
};

/// Asks the I2P router, and nobody else, for the destination that a name stands for. The event always comes;
/// its text is empty when there is no answer. Main thread only.
class CAsyncDNS {
public:
	CAsyncDNS() = delete;

	/// @param requester comes back in the event
	static void LookUp(
	    const wxString& name, DnsRequest request, wxEvtHandler& handler, void* requester = nullptr);
	/// Ends all look-ups and waits for them. Their events still come.
	static void StopAll();
};
