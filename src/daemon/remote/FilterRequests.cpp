// Requests that renew the IP filter. Both are answered at once; how it went stands in the log.

#include "daemon/net/IPFilter.h"
#include "daemon/net/Network.h"
#include "daemon/prefs/Preferences.h"
#include "daemon/remote/ECServerSocket.h"
#include "daemon/remote/Requests.h"

Reply OnIPFilterReload(const CECPacket& /*request*/, CECServerSocket& connection)
{
	connection.GetServices().network.ipfilter->Reload();
	return CECPacket(EC_OP_NOOP);
}

Reply OnIPFilterUpdate(const CECPacket& request, CECServerSocket& connection)
{
	const auto& children = request.GetChildren();
	const wxString url = children.empty() ? wxString() : children.front().GetStringData();
	connection.GetServices().network.ipfilter->Update(url.empty() ? CPreferences::IPFilterURL : url);
	return CECPacket(EC_OP_NOOP);
}
