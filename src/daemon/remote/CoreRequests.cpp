// Requests that steer the daemon as a whole.

#include <wx/intl.h>

#include "daemon/remote/ECConnStateTag.h"
#include "daemon/remote/ECServerSocket.h"
#include "daemon/remote/RemoteCore.h"
#include "daemon/remote/Requests.h"
#include "libs/common/Log.h"

namespace {

// Puts each text into a tag of its own, in the order of the list, so that the remote control can
// show them line by line.
CECPacket TextsReply(const std::vector<wxString>& texts)
{
	CECPacket reply(EC_OP_STRINGS);
	for (const wxString& text : texts) {
		reply.AddTag(CECTag(EC_TAG_STRING, text));
	}
	return reply;
}

} // namespace

Reply OnShutdown(const CECPacket& /*request*/, CECServerSocket& connection)
{
	CRemoteCore& core = connection.GetServices().core;
	// A second request is refused here, before it is logged or the main loop is told again.
	if (core.IsShuttingDown()) {
		return TextReply(EC_OP_FAILED, "Already shutting down.");
	}
	AddLogLine(_("External Connection: shutdown requested"), LOG_CRITICAL);
	core.ExitMainLoop();
	// The reply is still built after ExitMainLoop, so that call must return and not end the
	// process on the spot.
	return CECPacket(EC_OP_NOOP);
}

Reply OnGetConnState(const CECPacket& request, CECServerSocket& connection)
{
	CECPacket reply(EC_OP_DATA);
	reply.AddTag(CEC_ConnState_Tag(connection.GetServices(), request.GetDetailLevel()));
	return reply;
}

Reply OnConnect(const CECPacket& /*request*/, CECServerSocket& connection)
{
	const std::vector<wxString> done = connection.GetServices().core.ConnectNetworks();
	// An empty list means that there was no network to connect, and that counts as a failure.
	return done.empty() ? TextReply(EC_OP_FAILED, _("All networks are disabled.")) : TextsReply(done);
}

Reply OnDisconnect(const CECPacket& /*request*/, CECServerSocket& connection)
{
	const std::vector<wxString> done = connection.GetServices().core.DisconnectNetworks();
	// Here an empty list is a success, unlike in OnConnect: whoever wants to be disconnected has
	// what he wants.
	return done.empty() ? CECPacket(EC_OP_NOOP) : TextsReply(done);
}

Reply OnI2PConnect(const CECPacket& /*request*/, CECServerSocket& connection)
{
	connection.GetServices().core.ConnectI2P();
	// Says only that the request was passed on. How the connection fares is asked with
	// OnGetConnState.
	return CECPacket(EC_OP_NOOP);
}

Reply OnI2PDisconnect(const CECPacket& /*request*/, CECServerSocket& connection)
{
	connection.GetServices().core.DisconnectI2P();
	return CECPacket(EC_OP_NOOP);
}

Reply OnI2PReconnect(const CECPacket& /*request*/, CECServerSocket& connection)
{
	connection.GetServices().core.ReconnectI2P();
	return CECPacket(EC_OP_NOOP);
}
