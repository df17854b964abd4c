// The end of the daemon. Its order is binding: threads stop before what they use goes away.

#include <wx/config.h>

#include "app/Guard.h"
#include "app/Saver.h"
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
#include "daemon/transfers/peers/ReturnCalls.h"
#include "kademlia/kademlia/Kademlia.h"
#include "libs/common/Log.h"
#include "libs/common/Path.h"

// Stops and saves, but deletes none of the core objects: that is left to OnExit, so each step can
// still use them all.
void CtarvoApp::ShutDown()
{
	LOG_DEBUG(LogCategory::General, "CtarvoApp::ShutDown() has started.");
	m_runState = RUN_STATE_SHUTTING_DOWN;
	// The counterpart of the last lines of OnInit, which set A_MOMENT for the running daemon. It
	// stands before the first step so that it holds for every save below.
	CSaver::patience = CSaver::ENDLESS;
	TakeStep("Leaving the networks", [this] { m_networks->Leave(); });
	// After leaving the networks, and with true, so that the files are left telling other programs
	// that the daemon is off.
	TakeStep("Writing the online signature", [this] { OnlineSig(true); });
	TakeStep("Ending HTTP transfers", [] { CHTTPDownloadThread::StopAll(); });
	TakeStep("Ending name look-ups", [] { CAsyncDNS::StopAll(); });
	TakeStep("Ending the upload thread", [this] {
		LOG_DEBUG(LogCategory::General, "Terminate upload thread.");
		m_network->throttler->EndThread();
	});
	// Must come before the peers are deleted below. What is kept here is read again by
	// LoadSourceSeeds, once the IP filter of the next start is loaded.
	TakeStep("Remembering sources", [this] {
		if (CPreferences::ECUseSrcSeeds) {
			m_transfers->downloadqueue->RememberSources();
		}
	});
	TakeStep("Remembering receivers", [this] { m_transfers->returncalls->Remember(); });
	TakeStep("Closing connections to peers", [this] { m_transfers->listensocket->KillAllSockets(); });
	TakeStep("Leaving the I2P network", [this] { m_network->connection->ShutDown(); });
	TakeStep("Closing remote controls", [this] { ECServerHandler->KillAllSockets(); });
	TakeStep("Saving the servers", [this] { m_servers->serverlist->SaveServerMet(); });
	TakeStep("Saving the known files", [this] { m_transfers->knownfiles->SaveAndWait(); });
	TakeStep("Saving the statistics", [this] { statistics->Save(); });
	TakeStep("Forgetting the peers", [this] { m_transfers->clientlist->DeleteAll(); });
	TakeStep("Believing senders", [this] { m_transfers->downloadqueue->BelieveSenders(); });
	TakeStep("Saving the credits", [this] { m_transfers->clientcredits->SaveList(); });
	// When they were last seen.
	TakeStep("Saving the friends", [this] { m_transfers->friendlist->SaveList(); });
	TakeStep("Saving the settings", [this] { BackupConfiguration(); });
	TakeStep("Saving the canceled files", [this] { m_transfers->canceledfiles->SaveChanges(); });
	// All else is safe when a disk hangs: its tasks don't end, and what has come in waits for it.
	TakeStep("Ending background tasks", [] { CThreadScheduler::Terminate(std::chrono::seconds(5)); });
	// A false from SaveAll marks the disk as hanging, which decides in OnExit whether the objects
	// may be deleted.
	TakeStep("Saving the downloads", [this] { m_isDiskHanging = !m_transfers->downloadqueue->SaveAll(); });
	// A second look without any waiting. With |= Terminate is called even when the mark is already
	// set, and a mark once set stays.
	TakeStep("Ending what a disk has held up",
	    [this] { m_isDiskHanging |= !CThreadScheduler::Terminate(std::chrono::seconds(0)); });
	LOG_DEBUG(LogCategory::General, "CtarvoApp::ShutDown() has ended.");
}

// Runs after ShutDown has saved everything, and deletes the objects unless a disk hangs.
int CtarvoApp::OnExit()
{
	AddLogLine(_("Now, exiting main app..."), LOG_CONSOLE);
	// Set hands back the configuration object in use, which the caller then owns. The destructor
	// does the same again and finds null, which delete ignores.
	delete wxConfigBase::Set(nullptr);
	m_webServer.Stop();
	AddLogLine(_("Orvex OnExit: Terminating core."), LOG_CONSOLE);
	// Log lines written from here on find no handler; the callback set in StartProcess checks for
	// that.
	ECServerHandler.reset();
	// A thread held up by the disk may still use the objects, so the process leaves before the
	// resets below.
	if (m_isDiskHanging) {
		AddLogLine(
		    _("A disk doesn't answer. Nothing waits for it that would get lost."), LOG_CRITICAL_CONSOLE);
		LeaveAtOnce();
	}
	// The reverse of the order in OnInit and CreateNetworks, where each object gets references to
	// earlier ones: the transfers refer to the servers, these to Kademlia and the network, and the
	// network to the statistics. Another order would leave references to deleted objects.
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
	// Before the copy, so that the backup is taken after the last settings have been handed over.
	glob_prefs->SaveTheRest();
	const CPath file(m_configDir + DAEMON_NAMES.configFile);
	if (file.FileExists()) {
		CPath::BackupFile(file, ".bak");
	}
}
