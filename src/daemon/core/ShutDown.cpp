// The end of the daemon. Its order is binding: threads stop before what they use goes away.

#include <wx/config.h>

#include "daemon/core/Networks.h"
#include "daemon/core/TarvoApp.h"
#include "daemon/files/CanceledFileList.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/net/Network.h"
#include "daemon/net/UploadBandwidthThrottler.h"
#include "daemon/remote/ExternalConn.h"
#include "daemon/runtime/AsyncDns.h"
#include "daemon/runtime/HttpDownload.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "daemon/servers/ServerList.h"
#include "daemon/servers/Servers.h"
#include "daemon/statistics/Statistics.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/peers/ClientCreditsList.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/FriendList.h"
#include "daemon/transfers/peers/ListenSocket.h"
#include "kademlia/kademlia/Kademlia.h"
#include "libs/common/Log.h"
#include "libs/common/Path.h"

void CtarvoApp::ShutDown()
{
	LOG_DEBUG(LogCategory::General, "CtarvoApp::ShutDown() has started.");
	m_runState = RUN_STATE_SHUTTING_DOWN;
	m_networks->Leave();
	OnlineSig(true);
	CHTTPDownloadThread::StopAll();
	CAsyncDNS::StopAll();
	LOG_DEBUG(LogCategory::General, "Terminate upload thread.");
	m_network->throttler->EndThread();
	if (CPreferences::ECUseSrcSeeds) {
		m_transfers->downloadqueue->RememberSources();
	}
	m_transfers->listensocket->KillAllSockets();
	m_network->connection->ShutDown();
	ECServerHandler->KillAllSockets();
	m_servers->serverlist->SaveServerMet();
	m_transfers->knownfiles->SaveAndWait();
	statistics->Save();
	m_transfers->clientlist->DeleteAll();
	m_transfers->downloadqueue->BelieveSenders();
	m_transfers->clientcredits->SaveList();
	m_transfers->friendlist->SaveList(); // when they were last seen
	BackupConfiguration();
	// All else is safe when a disk hangs: its tasks don't end, and downloads wait for what they have written.
	CThreadScheduler::Terminate();
	m_transfers->downloadqueue->SaveAll();
	m_transfers->canceledfiles->SaveChanges();
	LOG_DEBUG(LogCategory::General, "CtarvoApp::ShutDown() has ended.");
}

int CtarvoApp::OnExit()
{
	AddLogLine(_("Now, exiting main app..."), LOG_CONSOLE);
	delete wxConfigBase::Set(nullptr);
	m_webServer.Stop();
	AddLogLine(_("Orvex OnExit: Terminating core."), LOG_CONSOLE);
	ECServerHandler.reset();
	m_transfers.reset();
	m_networks.reset();
	m_servers.reset();
	m_kademlia.reset();
	m_network.reset();
	statistics.reset();
	glob_prefs.reset();
	CPreferences::ClearConfigItems();
	AddLogLine(_("Orvex shutdown completed."), LOG_CONSOLE);
	return wxAppConsole::OnExit();
}

void CtarvoApp::BackupConfiguration()
{
	glob_prefs->SaveTheRest();
	const CPath file(m_configDir + DAEMON_NAMES.configFile);
	if (file.FileExists()) {
		CPath::BackupFile(file, ".bak");
	}
}
