#pragma once

#include <chrono>
#include <memory>

#include <wx/socket.h>

#include "libs/platform/File.h"

class CECServerSocket;
struct RemoteConnections;
struct RemoteServices;

/// Listens for remote controls and keeps their connections. One for the daemon, on the main thread.
class ExternalConn : public wxEvtHandler {
public:
	/// Listens, unless the settings forbid it.
	/// @param message a line about the outcome is added
	/// @param loginTime after it a connection without a login is closed
	ExternalConn(const RemoteServices& services, const wxIPV4address& address, wxString& message,
	    std::chrono::milliseconds loginTime = std::chrono::seconds(30));
	~ExternalConn() override;
	ExternalConn(const ExternalConn&) = delete;
	ExternalConn& operator=(const ExternalConn&) = delete;

	/// Closes every connection. They are deleted when the event loop is idle, or at once without one.
	void KillAllSockets();
	/// Every remote control gets the log from its start again.
	void ResetLogReaders();

private:
	void Listen(const wxIPV4address& address, wxString& message);
	void OnServerEvent(wxSocketEvent& event);
	void MakeRoomForStranger();
	void TurnAway(CECServerSocket& connection);

	std::shared_ptr<RemoteConnections> m_connections; // lives as long as the last connection
	std::unique_ptr<wxSocketServer> m_server;
	platform::File m_spare; // only keeps a file handle for TurnAway
};
