#include "daemon/remote/ExternalConn.h"

#include <algorithm>

#include <wx/intl.h>

#include "daemon/prefs/Preferences.h"
#include "daemon/remote/ECServerSocket.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

constexpr int EC_SERVER_HANDLER = 1000;
constexpr std::ptrdiff_t MAX_STRANGERS = 32;
constexpr const char* SPARE_FILE = "/dev/null";

} // namespace

ExternalConn::ExternalConn(const RemoteServices& services, const wxIPV4address& address, wxString& message,
    std::chrono::milliseconds loginTime)
    : m_connections(std::make_shared<RemoteConnections>(RemoteConnections{services, loginTime}))
{
	if (!CPreferences::AcceptExternalConnections) {
		message += "External connections disabled in config file\n";
		AddLogLine(_("External connections disabled in config file"));
	} else if (CPreferences::ECPassword.empty()) {
		message += "External connections disabled due to empty password!\n";
		AddLogLine(_("External connections disabled due to empty password!"), LOG_CRITICAL);
	} else {
		Listen(address, message);
	}
}

ExternalConn::~ExternalConn()
{
	KillAllSockets();
}

void ExternalConn::Listen(const wxIPV4address& address, wxString& message)
{
	m_server = std::make_unique<wxSocketServer>(address, wxSOCKET_REUSEADDR);
	m_server->SetEventHandler(*this, EC_SERVER_HANDLER);
	m_server->SetNotify(wxSOCKET_CONNECTION_FLAG);
	Bind(wxEVT_SOCKET, &ExternalConn::OnServerEvent, this, EC_SERVER_HANDLER);
	m_server->Notify(true);
	(void)m_spare.Open(SPARE_FILE, platform::File::Mode::Read);

	wxString outcome;
	if (m_server->IsOk()) {
		wxIPV4address local; // names the port when any would do
		m_server->GetLocal(local);
		outcome =
		    CFormat("*** TCP socket (ECServer) listening on %s:%d") % local.IPAddress() % local.Service();
		AddLogLine(outcome);
	} else {
		outcome = CFormat("Could not listen for external connections at %s:%d!") % address.IPAddress() %
		          address.Service();
		AddLogLine(outcome, LOG_CRITICAL_CONSOLE); // the user waits for a daemon that he can steer
	}
	message += outcome + "\n";
}

void ExternalConn::OnServerEvent(wxSocketEvent& /*event*/)
{
	MakeRoomForStranger();
	auto* connection = new CECServerSocket(m_connections);
	if (m_server->AcceptWith(*connection, false)) {
		AddLogLine(_("New external connection accepted"));
	} else {
		TurnAway(*connection);
		AddLogLine(_("ERROR: couldn't accept a new external connection"));
	}
}

/// Without a free file handle the caller would wait, and be announced again at once, for ever.
void ExternalConn::TurnAway(CECServerSocket& connection)
{
	m_spare.Close();
	m_server->AcceptWith(connection, false);
	connection.Kill();
	(void)m_spare.Open(SPARE_FILE, platform::File::Mode::Read);
}

/// The oldest one goes: newcomers must always get their chance to log in.
void ExternalConn::MakeRoomForStranger()
{
	const auto& sockets = m_connections->sockets;
	const auto isStranger = [](CECServerSocket* socket) { return !socket->IsAuthorized(); };
	if (std::ranges::count_if(sockets, isStranger) >= MAX_STRANGERS) {
		(*std::ranges::find_if(sockets, isStranger))->CloseConnection();
	}
}

void ExternalConn::KillAllSockets()
{
	const std::vector<CECServerSocket*> sockets = m_connections->sockets; // each leaves the list
	LOG_DEBUG(LogCategory::General,
	    CFormat("ExternalConn::KillAllSockets(): %d sockets to destroy.") % sockets.size());
	for (CECServerSocket* socket : sockets) {
		socket->Kill();
	}
}

void ExternalConn::ResetLogReaders()
{
	for (CECServerSocket* socket : m_connections->sockets) {
		socket->ResetLogReader();
	}
}
