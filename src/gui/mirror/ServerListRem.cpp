/*
 * Asks the daemon to change its server list, and takes over the list as the daemon tells it. The
 * requests leave the objects here alone; a change shows once an answer with it reaches
 * ProcessUpdate.
 */
#include "gui/mirror/ServerListRem.h"

#include <wx/intl.h>

#include "gui/mirror/Mirror.h"
#include "gui/mirror/TakeTag.h"

namespace {

// Without the tag the old destination stays. If the text makes FromString throw a CVarkException,
// TryUpdate in the container catches it, and the fields read before are kept.
void TakeAddress(const CECTag& tag, CServer& server)
{
	const CECTag* const address = tag.GetTagByName(EC_TAG_SERVER_ADDRESS);
	if (address != nullptr) {
		server.dest = CI2PAddress::FromString(address->GetStringData());
	}
}

void TakeServer(const CECTag& tag, CServer& server)
{
	tag.AssignIfExist(EC_TAG_SERVER_NAME, server.name);
	tag.AssignIfExist(EC_TAG_SERVER_DESC, server.description);
	tag.AssignIfExist(EC_TAG_SERVER_VERSION, server.version);
	tag.AssignIfExist(EC_TAG_SERVER_PING, server.ping);
	tag.AssignIfExist(EC_TAG_SERVER_USERS, server.users);
	tag.AssignIfExist(EC_TAG_SERVER_FILES, server.files);
	tag.AssignIfExist(EC_TAG_SERVER_FAILED, server.failedCount);
	tag.AssignIfExist(EC_TAG_SERVER_STATIC, server.isStatic);
	TakeCode(tag, EC_TAG_SERVER_PRIO, server.priority);
	TakeAddress(tag, server); // last, since it may be none that we can use
}

} // namespace

void CServerListRem::AddServer(const wxString& address, const wxString& name)
{
	// The address goes out as plain text, so a host name will do as well.
	m_mirror.Do(
	    {EC_OP_SERVER_ADD, {CECTag(EC_TAG_SERVER_ADDRESS, address), CECTag(EC_TAG_SERVER_NAME, name)}});
}

void CServerListRem::RemoveServer(const CServer& server)
{
	// The request names the server by its destination, so one without can't be removed this way.
	if (!server.dest.IsValid()) {
		AddLogLine(_("This server has no destination by which it could be named."), LOG_CRITICAL);
		return;
	}
	m_mirror.Do({EC_OP_SERVER_REMOVE, {CECTag(EC_TAG_SERVER, server.dest)}});
}

// Names the server by its id, so it works without a valid destination, too. SetStaticServer shares
// the opcode; each sends only the tag for what it changes.
void CServerListRem::SetServerPrio(const CServer& server, CServer::Priority priority)
{
	m_mirror.Do({EC_OP_SERVER_SET_STATIC_PRIO,
	    {CECTag(EC_TAG_SERVER, server.id), CECTag(EC_TAG_SERVER_PRIO, uint32_t{priority})}});
}

void CServerListRem::SetStaticServer(const CServer& server, bool isStatic)
{
	m_mirror.Do({EC_OP_SERVER_SET_STATIC_PRIO,
	    {CECTag(EC_TAG_SERVER, server.id), CECTag(EC_TAG_SERVER_STATIC, isStatic ? 1U : 0U)}});
}

void CServerListRem::UpdateServerMetFromURL(const wxString& url)
{
	m_mirror.FetchFromURL(EC_OP_SERVER_UPDATE_FROM_URL, EC_TAG_SERVERS_ED2K_SERVERS_URL, url);
}

std::size_t CServerListRem::ProcessUpdate(const CECTag& servers, MirrorChanges& changes)
{
	// TakeServer runs for new servers and for those whose tag has children. A tag without any only
	// says that the server is still there.
	return TakeAnswer(servers, changes.servers, EC_TAG_SERVER, TakeServer);
}
