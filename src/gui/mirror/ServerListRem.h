#pragma once

#include "gui/mirror/RemoteContainer.h"
#include "gui/mirror/Server.h"

class CMirror;

/// The servers that the daemon knows, and what the user does with them.
class CServerListRem : public CRemoteContainer<CServer> {
public:
	explicit CServerListRem(CMirror& mirror) : m_mirror(mirror) {}

	/// @param address a destination or a host name
	/// @param name may be empty: the daemon makes one then
	void AddServer(const wxString& address, const wxString& name);
	void RemoveServer(const CServer& server);
	void SetServerPrio(const CServer& server, CServer::Priority priority);
	void SetStaticServer(const CServer& server, bool isStatic);
	/// Adds the servers of a list from the web. Without an address nothing happens, and the user is told.
	void UpdateServerMetFromURL(const wxString& url);

	/// @return how many servers are new
	std::size_t ProcessUpdate(const CECTag& servers, MirrorChanges& changes);

private:
	CMirror& m_mirror;
};
