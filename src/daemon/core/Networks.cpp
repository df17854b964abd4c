#include "daemon/core/Networks.h"

#include <utility>

#include <wx/intl.h>

#include "daemon/net/ClientUDPSocket.h"
#include "daemon/net/IPFilter.h"
#include "daemon/net/Network.h"
#include "daemon/prefs/Preferences.h"
#include "daemon/runtime/HttpDownload.h"
#include "kademlia/kademlia/Kademlia.h"
#include "kademlia/routing/NodesFile.h"
#include "libs/common/Log.h"

using std::chrono::milliseconds;

namespace {

enum State : uint8_t { KAD_RUNS = 2, KAD_CONNECTED = 4 };

} // namespace

CNetworks::CNetworks(
    Network& network, Kademlia::CKademlia& kademlia, wxString configDir, std::function<milliseconds()> now)
    : m_network(network), m_kademlia(kademlia), m_configDir(std::move(configDir)), m_now(std::move(now))
{
}

void CNetworks::AutoConnect()
{
	if (!CPreferences::Autoconnect) {
		return;
	}
	if (CPreferences::ConnectToKad) {
		AddLogLine(_("Autoconnect to the Kad indexing network (see Preferences if you want to disable it)."));
		StartKad();
	}
}

void CNetworks::StartKad()
{
	if (!CPreferences::ConnectToKad) {
		AddLogLine(_("Kad network disabled on preferences, not connecting."), LOG_CRITICAL);
	} else if (!m_network.ipfilter->IsReady()) {
		m_network.ipfilter->DeferKadStart();
	} else {
		Start();
	}
}

void CNetworks::Start()
{
	if (m_kademlia.IsRunning()) {
		return;
	}
	const auto sinceEpoch = std::chrono::system_clock::now().time_since_epoch();
	m_startOfClock = std::chrono::duration_cast<milliseconds>(sinceEpoch) - m_now();
	m_kademlia.Start(GetKadTime());
	ShowConnectionState();
}

void CNetworks::StopKad()
{
	m_kademlia.Stop();
	ShowConnectionState();
}

void CNetworks::BootstrapKad(const CI2PAddress& contact)
{
	if (m_network.endpoints.m_networkReady) {
		Start();
		m_kademlia.Bootstrap(contact);
	}
}

void CNetworks::UpdateNodesDat(const wxString& url)
{
	const CPath download(m_configDir + "nodes.dat.download");
	CHTTPDownloadThread::Start(url, download, CPath(m_configDir + "nodes.dat"), HttpDownloadKind::NodesFile,
	    false, [this, download](HttpResult result) { OnNodesDownloaded(download, result); });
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
	m_kademlia.Stop(); // first: it writes the file
	CPath::RenameFile(download, CPath(m_configDir + "nodes.dat"), true);
	Start();
}

void CNetworks::OnFilterLoaded()
{
	if (m_network.ipfilter->TakeKadStart()) {
		StartKad();
	}
}

void CNetworks::Process()
{
	m_kademlia.Process(GetKadTime());
	if (m_kademlia.IsLost()) {
		StopKad();
		m_network.clientudp->Reopen();
		if (CPreferences::Reconnect) {
			StartKad();
		}
	}
}

bool CNetworks::IsConnectedKad() const
{
	return m_kademlia.IsConnected();
}

uint8_t CNetworks::GetState() const
{
	return static_cast<uint8_t>(
	    (m_kademlia.IsRunning() ? KAD_RUNS : 0) | (IsConnectedKad() ? KAD_CONNECTED : 0));
}

void CNetworks::ShowConnectionState()
{
	const uint8_t state = GetState();
	const auto changed = static_cast<uint8_t>(state ^ std::exchange(m_shownState, state));
	const auto tell = [&](State what, const wxString& begun, const wxString& ended) {
		if ((changed & what) != 0) {
			AddLogLine((state & what) != 0 ? begun : ended, LOG_CRITICAL);
		}
	};
	tell(KAD_RUNS, _("Kad started."), _("Kad stopped."));
	tell(KAD_CONNECTED, _("Connected to Kad (ok)"), _("Disconnected from Kad"));
}
