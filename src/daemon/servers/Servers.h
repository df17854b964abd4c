#pragma once

#include <memory>

#include <wx/string.h>

class CSearchList;
class CServerConnect;
class CServerList;
class CServerUser;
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

	Network& network;
	Kademlia::CKademlia& kademlia;
	CServerUser* user = nullptr; ///< set once, before the first connection
	std::unique_ptr<CServerList> serverlist;
	std::unique_ptr<CServerConnect> serverconnect;
	std::unique_ptr<CSearchList> searchlist;
};
