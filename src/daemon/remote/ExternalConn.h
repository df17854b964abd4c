#pragma once

#include <memory>
#include <set>

#include <wx/socket.h>

#include "daemon/remote/RemoteCore.h"

class CECServerSocket;
class CPreferences;
class CStatistics;

/// What the requests of remote controls work on. All of it outlives the listener.
struct RemoteServices {
	RemoteCore& core;
	CPreferences& preferences;
	CStatistics& statistics;
};

/// Listens for remote controls and keeps their connections. One for the daemon, on the main thread.
class ExternalConn : public wxEvtHandler {
public:
	/// Listens, unless the settings forbid it.
	/// @param message a line about the outcome is added
	ExternalConn(const RemoteServices& services, const wxIPV4address& address, wxString& message);
	~ExternalConn() override;
	ExternalConn(const ExternalConn&) = delete;
	ExternalConn& operator=(const ExternalConn&) = delete;

	/// Closes every connection. They are deleted when the event loop is idle, or at once without one.
	void KillAllSockets();
	/// Every remote control gets the log from its start again.
	void ResetLogReaders();

private:
	void OnServerEvent(wxSocketEvent& event);

	struct Shared;
	std::shared_ptr<Shared> m_shared; // lives as long as the last connection
	std::unique_ptr<wxSocketServer> m_server;
};
