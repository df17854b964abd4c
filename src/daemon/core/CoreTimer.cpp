// The periodic work of the daemon.

#include <wx/scopeguard.h>

#include "daemon/core/Networks.h"
#include "daemon/core/TarvoApp.h"
#include "daemon/files/CanceledFileList.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/net/Accounts.h"
#include "daemon/net/BanList.h"
#include "daemon/net/Network.h"
#include "daemon/net/UploadBandwidthThrottler.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "daemon/servers/ServerList.h"
#include "daemon/servers/Servers.h"
#include "daemon/statistics/Statistics.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/peers/ClientCreditsList.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/ListenSocket.h"
#include "daemon/transfers/peers/ReturnCalls.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadQueue.h"
#include "kademlia/kademlia/Kademlia.h"
#include "libs/platform/Clock.h"

namespace {

/// For the links that come in at once, at every tick: remote controls are answered in between.
constexpr std::chrono::milliseconds MAX_LINK_TIME{40};

} // namespace

void CtarvoApp::OnCoreTimer(CTimerEvent&)
{
	CheckSignal(); // the toolkit does only when nothing is left to do
	const std::chrono::milliseconds now = statistics->GetUptime();
	if (!IsRunning() || m_isInCoreTimer) {
		return;
	}
	m_isInCoreTimer = true;
	wxON_BLOCK_EXIT_SET(m_isInCoreTimer, false);

	m_network->throttler->SetLimit(CPreferences::MaxUpload * 1'024U);
	m_network->accounts->SetLine(CPreferences::MaxUpload * 1'024U, platform::MonotonicNow());
	if (!HasPendingEvents()) {  // which may still name one of them
		DeletePendingObjects(); // the toolkit waits for an idle moment, which ticks don't bring
	}
	m_transfers->uploadqueue->Process(now);
	statistics->CalculateRates();
	m_servers->Process();
	m_transfers->downloadqueue->Process(now);
	if (m_network->endpoints.m_networkReady) {
		m_networks->Process();
	}
	AddLinksFromFile({
	    .addLink = [this](const wxString& link,
	                   uint8_t category) { m_transfers->downloadqueue->AddLink(link, category); },
	    .hasTime = [end = platform::MonotonicNow() +
	                      MAX_LINK_TIME] { return platform::MonotonicNow() < end; },
	});
	const auto due = m_schedule.Tick(now, std::chrono::seconds(CPreferences::OnlineSignatureUpdate));
	if (due.historySample) { // once a second
		CThreadScheduler::TryAgain();
		m_network->throttler->StartThread();
		m_network->bans->Process();
		statistics->RecordHistory(m_transfers->listensocket->GetOpenSockets(), m_kademlia->GetContactCount());
		m_transfers->clientcredits->Process(now);
		m_transfers->clientlist->Process(now);
		m_transfers->returncalls->Process(now);
		m_transfers->listensocket->UpdateAverageConnections();
		m_transfers->sharedfiles->Process(now);
		// What the user has added or removed stays so, also when a kill comes.
		m_transfers->canceledfiles->SaveChanges();
		m_servers->serverlist->SaveChanges();
	}
	if (due.idleConnections) {
		m_transfers->listensocket->Process();
	}
	if (due.statisticsFile) {
		statistics->SaveInBackground();
	}
	if (due.unsavedChanges) {
		glob_prefs->SaveTheRest();
	}
	if (due.onlineSignature) {
		OnlineSig(false);
	}
	if (due.knownFiles) {
		m_transfers->knownfiles->Save();
	}
}
