// What the settings say about the I2P router.

#include <algorithm>

#include "libs/common/Format.h"
#include "prefs/Preferences.h"

namespace {

/// Common routers build two at a time, every quarter of a minute. When they lead to us before one leads out,
/// the router can't announce us, and tries again only with the next ones. On a busy machine a third comes too
/// early as well, and without others nobody finds us for ten minutes.
constexpr uint8_t MIN_TUNNELS_TO_US = 5;

CPreferences::Properties SessionProperties(const wxString& nickname, uint8_t tunnels)
{
	return {
	    // X25519, and for routers that don't know it ElGamal. With the latter a peer goes on with old session
	    // keys for up to twelve minutes after our router was restarted, and we can't read his answers.
	    {"i2cp.leaseSetEncType", "4,0"},
	    {"i2p.streaming.connectTimeout", "600000"},
	    {"inbound.length", CFormat("%u") % CPreferences::I2PInboundHops},
	    {"inbound.nickname", nickname},
	    {"inbound.quantity", CFormat("%u") % std::max(tunnels, MIN_TUNNELS_TO_US)},
	    {"outbound.length", CFormat("%u") % CPreferences::I2POutboundHops},
	    {"outbound.quantity", CFormat("%u") % std::max(tunnels, CPreferences::MIN_TUNNELS)},
	    {"sam.forceFlush", "true"},
	};
}

} // namespace

wxString CPreferences::GetI2PServerHost()
{
	return I2PServerInternal ? wxString("127.0.0.1") : wxString(I2PServerIP).Trim(true).Trim(false);
}

CProxySettings CPreferences::GetProxySettings()
{
	CProxySettings proxy;
	proxy.m_enabled = true;
	proxy.m_type = ProxyType::Http;
	proxy.m_host = GetI2PServerHost();
	proxy.m_port = I2PProxyPort;
	return proxy;
}

CPreferences::Properties CPreferences::GetI2PTcpSessionProperties()
{
	return SessionProperties(I2PClientName + "_TCP", I2PNbTCPTunnes);
}

CPreferences::Properties CPreferences::GetI2PUdpSessionProperties()
{
	return SessionProperties(I2PClientName + "_UDP", I2PNbUDPTunnes);
}

CPreferences::Properties CPreferences::GetI2PRouterProperties()
{
	return {
	    {"sam.host", GetI2PServerHost()},
	    {"sam.tcp.port", CFormat("%u") % I2PSamTcpPort},
	};
}
