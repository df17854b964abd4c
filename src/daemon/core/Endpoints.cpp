// The daemon's places in the network: the port for remote controls and the two endpoints in the I2P network.

#include <wx/intl.h>
#include <wx/socket.h>

#include "daemon/core/Networks.h"
#include "daemon/core/TarvoApp.h"
#include "daemon/net/Network.h"
#include "daemon/remote/ExternalConn.h"
#include "daemon/remote/RemoteServices.h"
#include "daemon/servers/ServerConnect.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/peers/ListenSocket.h"
#include "libs/common/Format.h"
#include "libs/common/RandomPool.h"
#include "libs/i2p/I2PSocketEvent.h"

namespace {

constexpr uint16_t I2CP_PORT = 7654; ///< of a router on this machine
constexpr uint16_t LAST_PRIVILEGED_PORT = 1023;
constexpr uint16_t FIRST_OUTGOING_PORT = 32768; ///< from here on the system gives them to any connection
constexpr int MAX_TAKEN_PORTS = 100;            ///< in a row; then something else is wrong

bool IsPortOfRouter(uint32_t port)
{
	if (port == 0) {
		return false; // the system chooses a free one
	}
	// With the internal router the setting for the client port doesn't count.
	const uint16_t clientPort = CPreferences::I2PServerInternal ? I2CP_PORT : CPreferences::I2CPPort;
	return port == clientPort || port == CPreferences::I2PServerI2PTcpPort ||
	       port == CPreferences::I2PServerI2PUdpPort;
}

// Tries to listen on the port. The temporary socket closes on return, so the answer holds for that
// moment only.
bool IsFree(uint16_t port)
{
	wxIPV4address address;
	address.AnyAddress();
	address.Service(port);
	return wxSocketServer(address, wxSOCKET_REUSEADDR).IsOk();
}

// Draws from 0 to 32767, so 40000 becomes 7232, and draws again for privileged ports and those of
// the router. Only a port that turns out to be taken raises the count. The hundredth is returned
// although it is taken, so that the loop ends where every test fails.
uint16_t DrawFreePort()
{
	int taken = 0;
	for (;;) {
		const uint16_t port = GetRandomUint16() % FIRST_OUTGOING_PORT;
		if (port > LAST_PRIVILEGED_PORT && !IsPortOfRouter(port) &&
		    (IsFree(port) || ++taken == MAX_TAKEN_PORTS)) {
			return port;
		}
	}
}

wxIPV4address ListenAddress()
{
	wxIPV4address address;
	address.AnyAddress();
	// An empty setting means all interfaces. A name that can't be resolved falls back to this
	// machine alone, so a typing error doesn't open the port to everybody.
	if (!CPreferences::ECAddress.empty() && !address.Hostname(CPreferences::ECAddress)) {
		AddLogLine(CFormat(_("Only this machine can connect, because the address for external connections "
		                     "(ECAddress in orvex.conf) is unknown: %s")) %
		               CPreferences::ECAddress,
		    LOG_CRITICAL);
		address.Hostname("127.0.0.1");
	}
	address.Service(static_cast<uint16_t>(CPreferences::ECPort));
	return address;
}

} // namespace

/// The usual port may belong to another user of this machine. Nobody knows ours yet, so any will do.
void CtarvoApp::ChooseRemotePort()
{
	if (!IsFree(static_cast<uint16_t>(CPreferences::ECPort))) {
		CPreferences::ECPort = DrawFreePort();
		CPreferences::SavePreferences();
	}
}

// The conflict is settled first, because ListenAddress reads ECPort. Without one, the message
// handed to the remote side is empty.
void CtarvoApp::InitNetwork()
{
	wxString message;
	const bool hasConflict = IsPortOfRouter(CPreferences::ECPort);
	if (hasConflict) {
		CPreferences::ECPort = DrawFreePort();
		CPreferences::SavePreferences();
		message += "Network configuration failed! You cannot use the same port\n"
		           "for the I2P server ports and the External Connections port.\n"
		           "The EC port has been changed to avoid conflict, see the\n"
		           "preferences for the new value.\n";
		AddLogLine("");
		AddLogLine(message, LOG_CRITICAL);
		AddLogLine("");
	}
	ECServerHandler =
	    std::make_unique<ExternalConn>(RemoteServices{*this, *glob_prefs, *statistics, *m_transfers},
	        ListenAddress(), message, RemoteTimes(), CPath(m_configDir + REMOTE_ADDRESS_FILE));
	if (hasConflict) {
		AddLogLine("\n" + message, LOG_CONSOLE);
	}
	ConnectI2P();
}

// AutoConnect comes before the endpoints are opened, and a start of Kad that is too early is
// remembered until they are up. It is skipped when they are up or on their way, so that a second
// call doesn't override what the user has chosen meanwhile.
void CtarvoApp::ConnectI2P()
{
	if (!m_network->endpoints.m_networkReady && !m_network->endpoints.m_networkConnecting) {
		m_networks->AutoConnect();
	}
	m_network->connection->Connect();
}

// Leave also forgets a start of Kad that still waits, so it doesn't go through when the endpoints
// come back.
void CtarvoApp::DisconnectI2P()
{
	m_networks->Leave();
	m_network->connection->Disconnect();
}

// Does nothing when the endpoints are neither up nor on their way. Leave isn't called here, so a
// waiting start of Kad stays in force.
void CtarvoApp::ReconnectI2P()
{
	const I2PEndpoints& endpoints = m_network->endpoints;
	if (endpoints.m_networkReady || endpoints.m_networkConnecting) {
		m_network->connection->Disconnect();
		m_servers->serverconnect->ComeBackLater();
		m_network->connection->Connect();
	}
}

void CtarvoApp::UDPSocketHandler(CI2PSocketEvent& event)
{
	// While the program shuts down, a loss must not open the endpoint again.
	if (event.GetSocketEvent() == wxSOCKET_LOST && !IsShuttingDown()) {
		AddLogLine("Datagrams are cut off from the I2P network: " + event.GetErrorText());
		m_network->connection->Reopen(event.GetErrorCode());
		m_networks->OnLost();
	}
}

void CtarvoApp::ListenSocketHandler(CI2PSocketEvent& event)
{
	// An event may arrive after its socket was replaced. Without this check a late loss of the old
	// one would reopen the new one.
	if (event.GetSocket() != m_network->endpoints.listensocket.get() || IsShuttingDown()) {
		return;
	}
	if (event.GetSocketEvent() == wxSOCKET_LOST) {
		AddLogLine("Streams are cut off from the I2P network: " + event.GetErrorText());
		m_network->connection->Reopen();
		m_networks->OnLost();
	} else if (event.GetSocketEvent() == wxSOCKET_CONNECTION) {
		m_transfers->listensocket->OnAccept();
	}
}
