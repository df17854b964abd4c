#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include <wx/string.h>

#include "daemon/servers/ServerMessages.h"
#include "daemon/servers/ServerUser.h"
#include "libs/platform/Clock.h"

class CSearchList;
class CServerConnect;
class CServerList;
class CServerListUpdate;
class CServerUDPSocket;
struct Network;
namespace Kademlia {
class CKademlia;
}

/// The known servers, our connection to one of them, and the searches there and in Kad. They find one another
/// here. Main thread only.
struct Servers {
	/// @param configDir ends with a separator
	Servers(Network& network, Kademlia::CKademlia& kademlia, const wxString& configDir);
	~Servers();
	Servers(const Servers&) = delete;
	Servers& operator=(const Servers&) = delete;

	/// With every tick of the core timer.
	void Process();

	Network& network;
	Kademlia::CKademlia& kademlia;
	CServerUser nobody;
	CServerUser* user = &nobody; ///< set once, before the first connection
	std::function<std::chrono::milliseconds()> now = platform::MonotonicNow; ///< a time that never jumps
	CServerMessages messages;
	std::unique_ptr<CServerList> serverlist;
	std::unique_ptr<CServerListUpdate> listupdate;
	std::unique_ptr<CServerUDPSocket> serverudp;
	std::unique_ptr<CServerConnect> serverconnect;
	std::unique_ptr<CSearchList> searchlist;

private:
	std::chrono::milliseconds m_lastStats{0};
};
