// Requests that begin and end our part in the Kademlia network, and show who is in it.

#include "app/HttpMessage.h"
#include "daemon/remote/ECServerSocket.h"
#include "daemon/remote/RemoteCore.h"
#include "daemon/remote/Requests.h"
#include "daemon/transfers/Transfers.h"
#include "kademlia/kademlia/Kademlia.h"
#include "prefs/Preferences.h"

namespace {

// The answer to requests that would bring us into the network while the setting forbids it.
// Stopping and updating the nodes are not refused.
CECPacket RefuseWhileDisabled()
{
	return TextReply(EC_OP_FAILED, "Kad is disabled in preferences.");
}

} // namespace

Reply OnKadStart(const CECPacket& /*request*/, CECServerSocket& connection)
{
	// The setting goes before the request: a remote control has to switch Kad on in the
	// preferences first.
	if (!CPreferences::ConnectToKad) {
		return RefuseWhileDisabled();
	}
	// The reply only says that the request was taken. Whether Kad finds any contacts isn't known
	// yet.
	connection.GetServices().core.StartKad();
	return CECPacket(EC_OP_NOOP);
}

Reply OnKadStop(const CECPacket& /*request*/, CECServerSocket& connection)
{
	connection.GetServices().core.StopKad();
	return CECPacket(EC_OP_NOOP);
}

Reply OnKadUpdateFromURL(const CECPacket& request, CECServerSocket& connection)
{
	const wxString url = FirstText(request);
	// Only text that parses as an HTTP address is kept and saved. The update below gets the text
	// in either case, so a text that isn't kept still reaches it.
	if (ParseHttpUrl(url.utf8_string())) { // any other text would take the place of a good one for good
		CPreferences::KadNodesUrl = url;
		connection.GetServices().preferences.Save();
	}
	connection.GetServices().core.UpdateNodesDat(url);
	return CECPacket(EC_OP_NOOP);
}

Reply OnKadBootstrapFromDest(const CECPacket& request, CECServerSocket& connection)
{
	if (!CPreferences::ConnectToKad) {
		return RefuseWhileDisabled();
	}
	const CECTag& contact = request.GetTagByNameSafe(EC_TAG_BOOTSTRAP_DEST);
	connection.GetServices().core.BootstrapKad(contact.GetAddressData());
	return CECPacket(EC_OP_NOOP);
}

Reply OnGetKadNodes(const CECPacket& request, CECServerSocket& connection)
{
	const CECTag* const file = request.GetTagByName(EC_TAG_KAD_NODES_FILE);
	// The name of the file is required. Without it no text is exported, and there is no reply
	// packet.
	if (file == nullptr) {
		return std::nullopt;
	}
	CECPacket reply(EC_OP_KAD_NODES);
	// The name goes back as it came, beside the text that belongs to it. This handler opens no
	// file of that name.
	reply.AddTag(CECTag(EC_TAG_KAD_NODES_FILE, file->GetStringData()));
	reply.AddTag(
	    CECTag(EC_TAG_KAD_NODES_TEXT, connection.GetServices().transfers.kademlia.ExportNodesText()));
	return reply;
}
