// Requests about the servers that we know. They are answered at once; how it went shows in the log.

#include <wx/intl.h>

#include "app/HttpMessage.h"
#include "daemon/remote/ECServerSocket.h"
#include "daemon/remote/ECServerTag.h"
#include "daemon/remote/RemoteCore.h"
#include "daemon/remote/Requests.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerConnect.h"
#include "daemon/servers/ServerList.h"
#include "daemon/servers/ServerListUpdate.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "libs/common/Format.h"
#include "prefs/Preferences.h"

namespace {

// The servers are reached through the transfers, as RemoteServices has no member for them.
Servers& ServersOf(const CECServerSocket& connection)
{
	return connection.GetServices().transfers.servers;
}

/// Does something with the server that the request names, or with null when it names none.
template <typename Action>
Reply WithNamedServer(const CECPacket& request, const CECServerSocket& connection, Action action)
{
	const Servers& servers = ServersOf(connection);
	CServer* server = nullptr;
	// There are three outcomes: without a tag the action runs with null, with a known address it
	// runs with that server, and with an unknown one it doesn't run at all and the request fails.
	if (const CECTag* const tag = request.GetTagByName(EC_TAG_SERVER)) {
		const CI2PAddress destination = tag->GetAddressData();
		server = servers.serverlist->GetServerByDest(destination);
		if (server == nullptr) {
			return TextReply(EC_OP_FAILED, CFormat("server not found: %s") % destination.GetText());
		}
	}
	return action(servers, server);
}

} // namespace

Reply OnGetServerList(const CECPacket& request, CECServerSocket& connection)
{
	CECPacket reply(EC_OP_SERVER_LIST);
	if (CPreferences::ConnectToED2K) {
		// The loop goes over a copy of the list. With eD2k switched off the reply is an empty
		// list, not a failure.
		for (const CServer* const server : ServersOf(connection).serverlist->CopySnapshot()) {
			reply.AddTag(CEC_Server_Tag(*server, request.GetDetailLevel()));
		}
	}
	return reply;
}

Reply OnServerConnect(const CECPacket& request, CECServerSocket& connection)
{
	const CRemoteCore::I2PState i2p = connection.GetServices().core.GetI2PState();
	// The action runs before WithNamedServer returns, so it may hold the state by reference. Its
	// return statements must all have the type CECPacket, from which the type of the lambda is
	// deduced; the packet then becomes a Reply. An unknown server is reported ahead of the two
	// refusals inside.
	return WithNamedServer(request, connection, [&i2p](const Servers& servers, CServer* server) {
		if (!CPreferences::ConnectToED2K) {
			return TextReply(EC_OP_FAILED, "eD2k is disabled in preferences.");
		}
		// A network that is still being connected is good enough; only when it is neither ready
		// nor on its way is the request refused.
		if (!i2p.ready && !i2p.connecting) {
			return TextReply(EC_OP_FAILED, _("Orvex has left the I2P network. Connect to it first."));
		}
		if (server != nullptr) {
			servers.serverconnect->ConnectToServer(*server);
		} else {
			servers.serverconnect->ConnectToAnyServer();
		}
		return CECPacket(EC_OP_NOOP);
	});
}

Reply OnServerDisconnect(const CECPacket& request, CECServerSocket& connection)
{
	// The server itself makes no difference, but a request that names an unknown one still fails
	// before anything is disconnected.
	return WithNamedServer(request, connection, [](const Servers& servers, const CServer* /*server*/) {
		servers.serverconnect->Disconnect();
		return CECPacket(EC_OP_NOOP);
	});
}

Reply OnServerRemove(const CECPacket& request, CECServerSocket& connection)
{
	return WithNamedServer(request, connection, [](const Servers& servers, CServer* server) {
		// Null can only mean that the request has no server tag, since an unknown address has been
		// answered already.
		if (server == nullptr) {
			return TextReply(EC_OP_FAILED, "need to define server to be removed");
		}
		return servers.serverlist->RemoveServer(*server)
		           ? CECPacket(EC_OP_NOOP)
		           : TextReply(EC_OP_FAILED, _("Server not removed: we are connected to it"));
	});
}

Reply OnServerAdd(const CECPacket& request, CECServerSocket& connection)
{
	// The address is read before anything is created, so an exception from it would leave the list
	// untouched.
	const CI2PAddress destination =
	    CI2PAddress::FromString(request.GetTagByNameSafe(EC_TAG_SERVER_ADDRESS).GetStringData());
	const wxString name = request.GetTagByNameSafe(EC_TAG_SERVER_NAME).GetStringData();
	auto server = std::make_unique<CServer>(destination);
	// A server without a name is listed under the hash code text of its address, so that it has
	// something to show.
	server->SetListName(name.empty() ? destination.GetHashCodeText() : name);
	// The list takes over the ownership, whether it accepts the server or not; the pointer here
	// must not be used afterwards.
	return ServersOf(connection).serverlist->AddServer(std::move(server), true)
	           ? CECPacket(EC_OP_NOOP)
	           : TextReply(EC_OP_FAILED, _("Server not added"));
}

Reply OnServerUpdateFromURL(const CECPacket& request, CECServerSocket& connection)
{
	const wxString url = FirstText(request);
	// Only a text that can be parsed as an HTTP address replaces the stored one, and it is saved
	// at once.
	if (ParseHttpUrl(url.utf8_string())) { // any other text would take the place of a good one for good
		CPreferences::Ed2kServersUrl = url;
		connection.GetServices().preferences.Save();
	}
	// Runs with the text of the request in either case, also when it wasn't stored. The reply
	// doesn't wait for the outcome.
	ServersOf(connection).listupdate->UpdateServerMetFromURL(url);
	return CECPacket(EC_OP_NOOP);
}

Reply OnServerSetStaticPrio(const CECPacket& request, CECServerSocket& connection)
{
	CServerList& list = *ServersOf(connection).serverlist;
	CServer* const server = list.GetServerByECID(request.AssignIfExist<uint32_t>(EC_TAG_SERVER));
	// An unknown id changes nothing, and the remote control isn't told.
	if (server == nullptr) {
		return CECPacket(EC_OP_NOOP);
	}
	// A preference that is absent or above PREFERENCE_LOW leaves the old one in place; the rest of
	// the request still counts.
	if (uint32_t preference = 0;
	    request.AssignIfExist(EC_TAG_SERVER_PRIO, preference) && preference <= CServer::PREFERENCE_LOW) {
		server->preference = preference;
	}
	// Starts from the present state, so a request that brings only a preference doesn't change
	// whether the server is static.
	bool isStatic = server->isStatic;
	request.AssignIfExist(EC_TAG_SERVER_STATIC, isStatic);
	// Has to follow the change of the preference, and is called even when isStatic stays the same,
	// or a new preference alone would not be stored.
	list.SetStaticServer(*server, isStatic); // also stores the preference
	return CECPacket(EC_OP_NOOP);
}
