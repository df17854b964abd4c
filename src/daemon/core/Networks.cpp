/*
 * Starts and leaves eD2k and Kad as the settings, the user and the state of the endpoints demand.
 * A start of Kad that comes too early is kept in m_mustStartKad, and Process carries it out at a
 * later tick; Start and StopKad both clear it. When the endpoints are lost, Kad keeps running,
 * while the server connection is told to come back later. Changes are reported through
 * ShowConnectionState, which compares the present state with the one shown last.
 */
#include "daemon/core/Networks.h"

#include <utility>

#include <wx/intl.h>

#include "daemon/net/ClientUDPSocket.h"
#include "daemon/net/IPFilter.h"
#include "daemon/net/Network.h"
#include "daemon/runtime/HttpDownload.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerConnect.h"
#include "daemon/servers/ServerList.h"
#include "daemon/servers/Servers.h"
#include "kademlia/kademlia/Kademlia.h"
#include "kademlia/routing/NodesFile.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

using std::chrono::milliseconds;

namespace {

enum State : uint8_t { ED2K_CONNECTED = 1, KAD_RUNS = 2, KAD_CONNECTED = 4 };

/// Younger endpoints aren't to blame for a silence: the I2P router was away.
constexpr milliseconds AGE_TO_REOPEN = std::chrono::minutes(1);

} // namespace

// Keeps references, so the servers, the network and Kad must outlive this object.
CNetworks::CNetworks(Servers& servers, wxString configDir, std::function<milliseconds()> now)
    : m_servers(servers), m_network(servers.network), m_kademlia(servers.kademlia),
      m_configDir(std::move(configDir)), m_now(std::move(now))
{
}

void CNetworks::AutoConnect()
{
	if (!CPreferences::Autoconnect) {
		return;
	}
	if (CPreferences::ConnectToED2K) {
		AddLogLine(_("Autoconnect to the ED2K servers (see Preferences if you want to disable it)."));
		m_servers.serverconnect->ConnectToAnyServer();
	}
	if (CPreferences::ConnectToKad) {
		AddLogLine(_("Autoconnect to the Kad indexing network (see Preferences if you want to disable it)."));
		StartKad();
	}
}

void CNetworks::OnReady()
{
	// Process judges the age of the endpoints by this.
	m_readySince = m_now();
	ShowConnectionState();
	m_servers.serverconnect->GoOn();
	m_kademlia.GreetContacts();
}

void CNetworks::OnLost()
{
	// Reconnect matters only for a connection that stands: an attempt still under way isn't given
	// up here.
	if (!CPreferences::Reconnect && IsConnectedED2K()) {
		m_servers.serverconnect->Disconnect();
	}
	m_servers.serverconnect->ComeBackLater();
	ShowConnectionState();
}

std::vector<wxString> CNetworks::Connect()
{
	std::vector<wxString> done;
	if (CPreferences::ConnectToED2K) {
		done.push_back(IsConnectedED2K() ? _("Already connected to eD2k.") : _("Connecting to eD2k..."));
		if (!IsConnectedED2K()) {
			m_servers.serverconnect->ConnectToAnyServer();
		}
	}
	if (CPreferences::ConnectToKad) {
		done.push_back(IsConnectedKad() ? _("Already connected to Kad.") : _("Connecting to Kad..."));
		if (!IsConnectedKad()) {
			StartKad();
		}
	}
	return done;
}

std::vector<wxString> CNetworks::Disconnect()
{
	// StopKad below is reached only when Kad runs. A start that still waits has to be forgotten
	// here, or it would go through after the user has disconnected.
	m_mustStartKad = false;
	std::vector<wxString> done;
	if (m_servers.serverconnect->Disconnect()) {
		done.push_back(_("Disconnected from eD2k."));
	}
	if (m_kademlia.IsRunning()) { // it may still be joining
		StopKad();
		done.push_back(_("Disconnected from Kad."));
	}
	return done;
}

void CNetworks::Leave()
{
	(void)Disconnect();
	StopKad();
}

void CNetworks::StartKad()
{
	if (!CPreferences::ConnectToKad) {
		AddLogLine(_("Kad network disabled on preferences, not connecting."), LOG_CRITICAL);
	} else if (!m_network.IsReady() || m_kademlia.IsSaving()) {
		m_mustStartKad = true;
	} else {
		Start();
		m_kademlia.WarnIfAlone(); // the last line stands at the foot of the window
	}
}

void CNetworks::Start()
{
	// Cleared before the early return, or Process would come here again at every tick.
	m_mustStartKad = false;
	if (m_kademlia.IsRunning()) {
		return;
	}
	const auto sinceEpoch = std::chrono::system_clock::now().time_since_epoch();
	// Must be set before GetKadTime is used. If the wall clock shows 1,000,000 ms and m_now 5,000,
	// this is 995,000; two seconds later Kad's time is 1,002,000, even if the wall clock was set
	// back. While Kad runs, the early return above keeps the value.
	m_startOfClock = std::chrono::duration_cast<milliseconds>(sinceEpoch) - m_now();
	m_kademlia.Start(GetKadTime());
	ShowConnectionState();
}

void CNetworks::StopKad()
{
	m_mustStartKad = false; // nobody wants it any more
	m_kademlia.Stop();
	ShowConnectionState();
}

void CNetworks::BootstrapKad(const CI2PAddress& contact)
{
	m_mustStartKad = !m_network.IsReady() || m_kademlia.IsSaving();
	if (!m_mustStartKad) { // until then everybody is blocked
		Start();
		AddLogLine(IsConnectedKad() ? _("Already connected to Kad.")
		                            : _("Connecting to Kad... If that takes minutes, the peer is away and is "
		                                "asked again until he comes, or the destination is wrong."),
		    LOG_CRITICAL);
	}
	// Also when the start has to wait, so that the contact isn't forgotten.
	m_kademlia.KeepAsking(contact);
}

void CNetworks::UpdateNodesDat(const wxString& url)
{
	const CPath download(m_configDir + "nodes.dat.download");
	// The callback holds its own copy of the path, because the local one ends with this call.
	CHTTPDownloadThread::Start(url, download, CPath(), HttpDownloadKind::NodesFile,
	    m_lateResults.Guard([this, download](HttpResult result) { OnNodesDownloaded(download, result); }));
}

void CNetworks::OnNodesDownloaded(const CPath& download, HttpResult result)
{
	if (result != HttpResult::Downloaded) {
		AddLogLine(_("Failed to download the nodes list."), LOG_CRITICAL);
		return;
	}
	if (!Kademlia::HasContacts(download)) { // such as the error page of a web server
		AddLogLine(_("The downloaded nodes list holds no contacts."), LOG_CRITICAL);
		CPath::RemoveFile(download);
		return;
	}
	// Kad is stopped only now that the file is known to hold contacts, so a failed download leaves
	// it as it was. If it is still saving, StartKad leaves the start to Process.
	m_kademlia.StopFor(download);
	StartKad();
}

void CNetworks::OnFilterLoaded()
{
	if (CPreferences::IpFilterServers) {
		m_servers.serverlist->FilterServers();
	}
	m_servers.serverconnect->GoOn();
}

void CNetworks::Process()
{
	// The endpoints aren't asked for, because this is called only while they are up.
	if (m_mustStartKad && m_network.ipfilter->IsReady() && !m_kademlia.IsSaving()) {
		Start();
		m_kademlia.WarnIfAlone();
	}
	m_kademlia.Process(GetKadTime());
	if (m_kademlia.IsLost()) {
		// StopKad clears m_mustStartKad, so it has to come before StartKad, which may set it
		// again. With endpoints that came up 30 seconds ago only Kad is restarted; after five
		// minutes the datagram socket is reopened too.
		StopKad();
		if (m_now() - m_readySince >= AGE_TO_REOPEN) {
			m_network.clientudp->Reopen();
		}
		if (CPreferences::Reconnect) {
			StartKad();
		}
	}
}

bool CNetworks::IsConnectedED2K() const
{
	return m_servers.serverconnect->IsConnected();
}

bool CNetworks::IsConnectedKad() const
{
	return m_kademlia.IsConnected();
}

// One bit for each fact: with Kad connected and no server, the result is 2 + 4 = 6.
uint8_t CNetworks::GetState() const
{
	return static_cast<uint8_t>((IsConnectedED2K() ? ED2K_CONNECTED : 0) |
	                            (m_kademlia.IsRunning() ? KAD_RUNS : 0) |
	                            (IsConnectedKad() ? KAD_CONNECTED : 0));
}

void CNetworks::ShowConnectionState()
{
	uint8_t state = GetState();
	if (!m_network.endpoints.m_networkReady && m_kademlia.IsRunning()) {
		// the user knows already that the I2P router is away
		state = static_cast<uint8_t>(state | (m_shownState & KAD_CONNECTED));
	}
	// Stores the new state and keeps the bits that differ from the old one. From 1 to 2 gives 3:
	// the server is gone and Kad has started, and both are told. From 6 to 6, as when the
	// endpoints are lost while Kad was connected, gives 0 and no message.
	const auto changed = static_cast<uint8_t>(state ^ std::exchange(m_shownState, state));
	const auto tell = [&](State what, const wxString& begun, const wxString& ended) {
		if ((changed & what) != 0) {
			AddLogLine((state & what) != 0 ? begun : ended, LOG_CRITICAL);
		}
	};
	if ((changed & ED2K_CONNECTED) != 0) {
		ShowServerState();
	}
	tell(KAD_RUNS, _("Kad started."), _("Kad stopped."));
	tell(KAD_CONNECTED, _("Connected to Kad (ok)"), _("Disconnected from Kad"));
}

void CNetworks::ShowServerState() const
{
	wxString text = _("Disconnected from eD2k");
	if (const CServer* const server = m_servers.serverconnect->GetCurrentServer()) {
		// An own clientId of 0 counts as LowID, any other as HighID.
		const wxString kind = m_network.own.clientId == 0 ? _("with LowID") : _("with HighID");
		text = CFormat(_("Connected to %s %s")) % server->GetShortName() % kind;
	}
	AddLogLine(text, LOG_CRITICAL);
}
