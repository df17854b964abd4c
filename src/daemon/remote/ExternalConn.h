#pragma once

#include <memory>

#include <wx/socket.h>

#include "daemon/remote/RemoteTimes.h"
#include "libs/common/LoopTimer.h"
#include "libs/platform/File.h"

class CECServerSocket;
struct RemoteConnections;
struct RemoteServices;

/// Listens for remote controls and keeps their connections. One for the daemon, on the main thread.
class ExternalConn : public wxEvtHandler {
public:
	/// Listens, unless the settings forbid it.
	/// While another program has the port, it tries again and again.
	/// @param message a line about the outcome is added
	ExternalConn(const RemoteServices& services, const wxIPV4address& address, wxString& message,
	    const RemoteTimes& times = {});
	~ExternalConn() override;
	ExternalConn(const ExternalConn&) = delete;
	ExternalConn& operator=(const ExternalConn&) = delete;

	/// Closes every connection. They are deleted when the event loop is idle, or at once without one.
	void KillAllSockets();
	/// Every remote control gets the log from its start again.
	void ResetLogReaders();

private:
	/// False when the port is taken.
	bool Listen();
	void ListenAgain();
	[[nodiscard]] wxString GetListenText() const;
	void OnServerEvent(wxSocketEvent& event);
	void CloseOneOfTooManyStrangers();
	void TurnAway(CECServerSocket& connection);

	std::shared_ptr<RemoteConnections> m_connections; // lives as long as the last connection
	const wxIPV4address m_address;
	std::unique_ptr<wxSocketServer> m_server;
	CLoopTimer m_nextTry{[this] { ListenAgain(); }};
	platform::File m_spare; // only keeps a file handle for TurnAway
};
