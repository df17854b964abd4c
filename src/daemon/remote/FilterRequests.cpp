// Requests that renew the IP filter. Both are answered at once; how it went stands in the log.

#include "daemon/net/IPFilter.h"
#include "daemon/net/Network.h"
#include "daemon/remote/ECServerSocket.h"
#include "daemon/remote/Requests.h"
#include "daemon/transfers/Transfers.h"
#include "prefs/Preferences.h"

Reply OnIPFilterReload(const CECPacket& /*request*/, CECServerSocket& connection)
{
	connection.GetServices().transfers.network.ipfilter->ReloadAndTell();
	return CECPacket(EC_OP_NOOP);
}

Reply OnIPFilterUpdate(const CECPacket& request, CECServerSocket& connection)
{
	const wxString url = FirstText(request);
	connection.GetServices().transfers.network.ipfilter->Update(
	    url.empty() ? CPreferences::IPFilterURL : url);
	return CECPacket(EC_OP_NOOP);
}
