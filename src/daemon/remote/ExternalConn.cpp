#include "daemon/remote/ExternalConn.h"

#include <algorithm>
#include <map>
#include <utility>

#include <wx/intl.h>

#include "daemon/remote/ECServerSocket.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/ReplaceFile.h"
#include "libs/platform/Socket.h"
#include "prefs/Preferences.h"

namespace {

constexpr int EC_SERVER_HANDLER = 1000;
constexpr std::size_t MAX_STRANGERS = 300; // more than one who has all addresses of a small network
constexpr int MAX_WAITING = 64;            // the toolkit has room for five
constexpr const char* SPARE_FILE = "/dev/null";

} // namespace

ExternalConn::ExternalConn(const RemoteServices& services, const wxIPV4address& address, wxString& message,
    const RemoteTimes& times, CPath addressFile)
    : m_connections(std::make_shared<RemoteConnections>(services, times)), m_address(address),
      m_addressFile(std::move(addressFile))
{
	Bind(wxEVT_SOCKET, &ExternalConn::OnServerEvent, this, EC_SERVER_HANDLER);
	RemoveAddressFile(); // a run that was killed has left it
	if (!CPreferences::AcceptExternalConnections) {
		message += "External connections disabled in config file\n";
		AddLogLine(_("External connections disabled in config file"));
	} else if (CPreferences::ECPassword.empty()) {
		message += "External connections disabled due to empty password!\n";
		AddLogLine(_("External connections disabled due to empty password!"), LOG_CRITICAL);
	} else if (Listen(m_address)) {
		AddLogLine(GetListenText());
		message += GetListenText() + "\n";
		m_place = Place::Address;
		m_nextTry.CallAfter(m_connections->times.nextTry);
	} else {
		const wxString failure = CFormat("Could not listen for external connections at %s:%d!") %
		                         m_address.IPAddress() % m_address.Service();
		// the user waits for a daemon that he can steer
		AddLogLine(failure, LOG_CRITICAL_CONSOLE);
		AddLogLine(CanListenAt(m_address.IPAddress())
		               ? _("Perhaps another program has this port. Orvex tries again until it is free; for "
		                   "another port change ECPort in orvex.conf.")
		               : _("This machine doesn't have that address (ECAddress in orvex.conf). Until it has, "
		                   "only programs that run here can connect."),
		    LOG_CRITICAL_CONSOLE);
		message += failure + "\n";
		ListenElsewhere();
		m_nextTry.CallAfter(m_connections->times.nextTry);
	}
}

ExternalConn::~ExternalConn()
{
	RemoveAddressFile();
	KillAllSockets();
}

bool ExternalConn::CanListenAt(const wxString& address)
{
	return address.empty() || address == "0.0.0.0" || platform::IsOwnAddress(address.utf8_string());
}

bool ExternalConn::Listen(const wxIPV4address& address)
{
	auto server = std::make_unique<wxSocketServer>(address, wxSOCKET_REUSEADDR);
	if (!server->IsOk()) {
		return false;
	}
	m_server = std::move(server);
	platform::SetMaxWaiting(m_server->GetSocket(), MAX_WAITING);
	m_server->SetEventHandler(*this, EC_SERVER_HANDLER);
	m_server->SetNotify(wxSOCKET_CONNECTION_FLAG);
	m_server->Notify(true);
	(void)m_spare.Open(SPARE_FILE, platform::File::Mode::Read);
	WriteAddressFile();
	return true;
}

/// The network may come later than we do, or go, and another user of this machine may have the port for days.
/// The user's own window learns from a file where to find us.
void ExternalConn::ListenElsewhere()
{
	wxIPV4address place;
	place.Hostname("127.0.0.1");
	place.Service(m_address.Service());
	if (!CanListenAt(m_address.IPAddress()) && Listen(place)) {
		m_place = Place::ThisMachine;
		AddLogLine(GetListenText());
		return;
	}
	place.Service(0);
	if (m_addressFile.IsOk() && Listen(place)) {
		m_place = Place::OtherPort;
		AddLogLine(CFormat(_("Meanwhile only your own window can connect. It finds Orvex at port %d.")) %
		               GetLocalAddress().Service(),
		    LOG_CRITICAL_CONSOLE);
	}
}

void ExternalConn::CheckPlace()
{
	const bool hasAddress = CanListenAt(m_address.IPAddress());
	if (m_place == Place::Address && !hasAddress) {
		m_place = Place::None;
		ListenElsewhere();
	} else if (m_place != Place::Address && hasAddress && Listen(m_address)) {
		m_place = Place::Address;
		AddLogLine(GetListenText(), LOG_CRITICAL_CONSOLE);
	}
	m_nextTry.CallAfter(m_connections->times.nextTry);
}

wxIPV4address ExternalConn::GetLocalAddress() const
{
	wxIPV4address local; // names the port when any would do
	m_server->GetLocal(local);
	return local;
}

/// The user's own window waits for it, also when the disk has room for it only later.
void ExternalConn::WriteAddressFile()
{
	if (!m_addressFile.IsOk()) {
		return;
	}
	const wxIPV4address local = GetLocalAddress();
	const wxString address = CFormat("%s:%d\n") % local.IPAddress() % local.Service();
	const std::error_code error =
	    platform::ReplaceShortLivedFile(m_addressFile.GetNative(), address.utf8_string());
	const bool wasMissing = std::exchange(m_isAddressMissing, static_cast<bool>(error));
	if (error) {
		m_nextWrite.CallAfter(m_connections->times.nextTry);
	}
	if (error && !wasMissing) {
		AddLogLine(CFormat(_("Orvex can't tell your window where it listens: no file %s (%s)")) %
		               m_addressFile.GetPrintable() % ErrorText(error),
		    LOG_CRITICAL);
	}
}

void ExternalConn::RemoveAddressFile() const
{
	if (m_addressFile.IsOk() && m_addressFile.FileExists()) {
		CPath::RemoveFile(m_addressFile);
	}
}

wxString ExternalConn::GetListenText() const
{
	const wxIPV4address local = GetLocalAddress();
	return CFormat("*** TCP socket (ECServer) listening on %s:%d") % local.IPAddress() % local.Service();
}

void ExternalConn::OnServerEvent(wxSocketEvent& /*event*/)
{
	auto* connection = new CECServerSocket(m_connections);
	if (!m_server->AcceptWith(*connection, false)) {
		TurnAway(*connection);
		AddLogLine(_("ERROR: couldn't accept a new external connection"));
	} else if (m_place == Place::OtherPort && !platform::HasOwnUserAtOtherEnd(connection->GetSocket())) {
		// whoever has our port could pass on to us what windows tell him there, their login too
		connection->Kill();
		m_connections->strangerLog.Add(
		    _("A program of another user was turned away: only your own ones can connect at this port."));
	} else {
		platform::KeepAlive(connection->GetSocket()); // many die in silence
		m_connections->strangerLog.Add(_("New external connection accepted"));
		CloseOneOfTooManyStrangers();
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

/// Newcomers must always get their chance to log in: it is the oldest one of those who have most.
void ExternalConn::CloseOneOfTooManyStrangers()
{
	std::vector<CECServerSocket*> strangers;
	std::map<wxString, std::size_t> counts;
	for (CECServerSocket* const socket : m_connections->sockets) {
		if (!socket->IsAuthorized()) {
			strangers.push_back(socket);
			++counts[socket->GetCaller()];
		}
	}
	if (strangers.size() > MAX_STRANGERS) {
		const auto count = [&](CECServerSocket* socket) { return counts[socket->GetCaller()]; };
		(*std::ranges::max_element(strangers, {}, count))->CloseConnection();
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

void ExternalConn::FollowNewLog()
{
	for (CECServerSocket* socket : m_connections->sockets) {
		socket->FollowNewLog();
	}
}
