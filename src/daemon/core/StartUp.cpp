// The start of the daemon. Its order is binding: later steps lean on earlier ones.

#include <functional>

#include <wx/config.h>
#include <wx/socket.h>

#include "app/ConsolePassword.h"
#include "app/Language.h"
#include "app/LoggerTarget.h"
#include "app/Saver.h"
#include "app/Version.h"
#include "daemon/core/FirstRun.h"
#include "daemon/core/Networks.h"
#include "daemon/core/TarvoApp.h"
#include "daemon/files/DiskTask.h"
#include "daemon/files/Disks.h"
#include "daemon/files/FolderLock.h"
#include "daemon/net/BanList.h"
#include "daemon/net/ClientUDPSocket.h"
#include "daemon/net/IPFilter.h"
#include "daemon/net/Network.h"
#include "daemon/net/UploadBandwidthThrottler.h"
#include "daemon/remote/ExternalConn.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "daemon/servers/ServerList.h"
#include "daemon/servers/ServerListUpdate.h"
#include "daemon/servers/Servers.h"
#include "daemon/statistics/Statistics.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadFolders.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/peers/ClientCreditsList.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/Datagrams.h"
#include "daemon/transfers/peers/FriendList.h"
#include "daemon/transfers/peers/ListenSocket.h"
#include "daemon/transfers/peers/ReturnCalls.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadQueue.h"
#include "data/CodeTexts.h"
#include "data/MD4Hash.h"
#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/Kademlia.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/RandomPool.h"
#include "libs/common/TerminateHandler.h"
#include "libs/i2p/KeyRest.h"
#include "prefs/DiskQuestion.h"

namespace {

// 20 << 20 is 20971520 bytes, or 20 MiB.
constexpr uint64_t MAX_LOG = uint64_t{20} << 20; ///< and as much again for the log before

/// Of a password that nobody knows.
wxString DrawDigest()
{
	CMD4Hash digest;
	// Random bytes take the place of a digest, without any password having been hashed.
	FillRandom({digest.GetHash(), MD4HASH_LENGTH});
	return digest.Encode();
}

} // namespace

// First the log and the settings, then the objects, then their data, and the connection to the
// router last, as its events reach all of them. After a false, the objects not yet made stay null
// and the destructor still deletes the configuration.
bool CtarvoApp::OnInit()
{
	if (!StartProcess()) {
		return false;
	}
	// Before the settings, because UseDirectory already asks disks through background tasks.
	CThreadScheduler::Start();
	askDisk = [](const CPath& folder, const std::function<bool()>& question) {
		// No answer counts as yes, so a slow disk isn't taken for one that has said no.
		return AskBriefly("Asking for " + folder.GetPrintable(), "", question).value_or(true);
	};
	workOnDisk = [](const CPath& folder, const std::function<void()>& work) {
		// The work has no result but the task needs one: the comma runs it first and then yields
		// true. It is copied, as the task may outlive this call.
		const auto answer = [work] { return work(), true; };
		AskInBackground("Looking at " + folder.GetPrintable(), "", answer);
	};
	// Prepare gives an error code, so the "!" turns "no error" into true. The lambda keeps its own
	// CDisks.
	makeFolder = [disks = CDisks(m_configDir)](const CPath& folder) { return !disks.Prepare(folder); };
	if (!StartSettings()) {
		return false;
	}

	// What the daemon is made of.
	statistics = std::make_unique<CStatistics>(
	    std::make_unique<CStatisticsFile>(CPath(m_configDir + "statistics.dat"), *wxConfigBase::Get()),
	    m_clock);
	// Needs the statistics, which are made just before. OnI2PReady uses m_networks and
	// m_transfers, which don't exist yet; that is fine because the router is contacted only in
	// InitNetwork.
	m_network = std::make_unique<Network>(*statistics, I2PEndpointUser{.handler = this,
	                                                       .listenSocketId = ID_LISTEN_SOCKET,
	                                                       .udpSocketId = ID_CLIENT_UDP,
	                                                       .onReady = [this] { OnI2PReady(); }});
	m_network->own.userHash = CPreferences::UserHash;
	CreateNetworks();
	// After CreateNetworks, which makes the servers. The callbacks set there reach m_transfers
	// through this, so nothing may call them before this line; the filter and the sockets start
	// below.
	m_transfers = std::make_unique<CTransfers>(*m_servers, *glob_prefs, m_configDir);

	// What runs from now on.
	m_network->ipfilter->Start(m_configDir);
	StartTransfers();
	StartServers();
	// Before InitNetwork, so that the file is known when the connection to the router begins.
	key_rest::UseFile(CPath(m_configDir + "i2psessions.dat"));
	InitNetwork();
	m_network->throttler->StartThread();
	// Until here IsRunning is false, also for whatever the steps above have set off.
	m_runState = RUN_STATE_RUNNING;
	CSaver::patience = CSaver::A_MOMENT;
	StartWebServer();
	return true;
}

bool CtarvoApp::StartProcess()
{
	wxSocketBase::Initialize();
	// SetActiveTarget returns the target used before, which the caller has to delete.
	delete wxLog::SetActiveTarget(new CLoggerTarget);
	InstallVarkDebugTerminateHandler();
	// Empty means go on; a number means that the process ends with it.
	const std::optional<int> exitCode = InitCommon(m_logger, std::bind_front(&CtarvoApp::ShowAlert, this));
	// While the start goes on, this holds EXIT_FAILURE, so a later step that returns false needs
	// to set nothing.
	m_startResult = exitCode.value_or(EXIT_FAILURE);
	m_logger.SetLimit(MAX_LOG, [this] {
		// The log is written before remote controls are set up and after OnExit has dropped them.
		if (ECServerHandler) {
			ECServerHandler->FollowNewLog();
		}
	});
	return !exitCode;
}

bool CtarvoApp::StartSettings()
{
	// Fills the static settings, which the CPreferences object and all steps below read.
	LoadSettings();
	glob_prefs = std::make_unique<CPreferences>(m_configDir);
	// When the folder for downloads fails, the other one isn't tried.
	if (!UseDirectory(CPreferences::TempDir, "temp", "Temp") ||
	    !UseDirectory(CPreferences::IncomingDir, "incoming", "Incoming")) {
		return false;
	}
	CheckLocale();
	if (!ConfigureEC()) {
		return false;
	}
	WelcomeNewVersion();
	ConvertOldLanguage();
	CCategory& all = glob_prefs->GetCategory(0);
	all.title = GetCategoryFilterName(CPreferences::AllcatType);
	all.incomingDir = CPreferences::IncomingDir;
	return true;
}

// Makes the objects in the order in which they refer to each other, and ties the network's events
// to them. The callbacks look up the members when they run, not now.
void CtarvoApp::CreateNetworks()
{
	m_kademlia = std::make_unique<Kademlia::CKademlia>(*m_network, *m_network->clientudp, m_configDir);
	m_servers = std::make_unique<Servers>(*m_network, *m_kademlia, m_configDir);
	m_networks = std::make_unique<CNetworks>(*m_servers, m_configDir, m_clock);
	statistics->SetNetworkStatus([this] { return GetNetworkStatus(); });
	// The protocol number of a datagram decides who gets it: Kademlia this one, the transfers the
	// next.
	m_network->clientudp->SetReceiver(
	    OP_KADEMLIAHEADER, [this](const ReceivedDatagram& datagram) { m_kademlia->ProcessPacket(datagram); });
	m_network->clientudp->SetReceiver(
	    OP_PELDAPROT, [this](const ReceivedDatagram& datagram) { HandleDatagram(*m_transfers, datagram); });
	// Clients that the new filter rejects go first. The remembered sources are loaded only here,
	// so the filter is in place before they come in.
	m_network->onFilterLoaded = [this] {
		m_transfers->clientlist->DropFilteredClients();
		m_networks->OnFilterLoaded();
		if (CPreferences::ECUseSrcSeeds) {
			m_transfers->downloadqueue->LoadSourceSeeds();
		}
	};
	m_network->onStateChanged = [this] {
		m_networks->ShowConnectionState();
		OnlineSig(false);
	};
}

// Called by the statistics through the callback set in CreateNetworks. Starts from what the server
// list knows and adds the transfers.
NetworkStatus CtarvoApp::GetNetworkStatus() const
{
	NetworkStatus status = m_servers->serverlist->GetStatus();
	status.waitingUploads = m_transfers->uploadqueue->GetWaitingCount();
	status.activeUploads = m_transfers->uploadqueue->GetUploadingList().size();
	for (const CPartFile* download : m_transfers->downloadqueue->CopyFileList()) {
		// Counts sending sources, not files: two downloads with 3 and 2 of them add 5.
		status.activeDownloads += download->Sources().GetSending().size();
	}
	status.averageConnections = m_transfers->listensocket->GetAverageConnections();
	status.bannedClients = m_network->bans->GetCount();
	status.sharedFiles = m_transfers->sharedfiles->GetCount();
	status.sharedBytes = m_transfers->sharedfiles->GetTotalSize();
	return status;
}

void CtarvoApp::StartTransfers()
{
	m_transfers->clientcredits->LoadList();
	m_transfers->clientcredits->LoadKeyPair();
	m_transfers->friendlist->LoadList();
	m_transfers->downloadqueue->LoadPartFiles(CPreferences::TempDir);
	m_transfers->sharedfiles->Reload(); // with the downloads
}

void CtarvoApp::StartServers()
{
	m_servers->serverlist->Init();
	// Updates the list only when both settings are on; the list itself is loaded in any case.
	if (CPreferences::ConnectToED2K && CPreferences::Serverlist) {
		m_servers->listupdate->AutoUpdate(glob_prefs->GetServerListAddresses());
	}
}

void CtarvoApp::LoadSettings()
{
	// The items must exist before LoadAllItems can fill them.
	CPreferences::CreateConfigItems(m_configDir);
	CPreferences::LoadAllItems(*wxConfigBase::Get());
	// A valid path means that the configuration came from there; the folders of the downloads are
	// then adapted as well.
	if (const CPath from = CPreferences::FollowMove(m_configDir); from.IsOk()) {
		CDownloadFolders::FollowMove(from, m_configDir);
	}
	// Without a tray icon there is nothing to minimize to: the setting stays true only if both
	// are.
	CPreferences::MinToTray &= CPreferences::EnableTrayIcon;
	// Only when no port is stored, so that one already chosen is kept.
	if (!wxConfigBase::Get()->HasEntry("/ExternalConnect/ECPort")) {
		ChooseRemotePort();
	}
	// After loading, so that the command line wins over the stored path.
	if (m_commandLine.webServerPath) {
		CPreferences::WebPath = *m_commandLine.webServerPath;
		AddLogLine(CFormat("\nUsing tarvoweb in '%s'.") % CPreferences::WebPath, LOG_CONSOLE);
	}
}

/// Another one takes its place for now when it can't be used. A disk that is slow may tell so later.
bool CtarvoApp::UseDirectory(const CPath& setting, const wxString& description, const wxString& standardName)
{
	const CPath standard(m_configDir + standardName);
	// Compares addresses, not paths: the caller has to pass the setting itself, as a copy would
	// never match. "use" also keeps this reference for a late answer, which works because the
	// settings are static.
	const bool isForDownloads = &setting == &CPreferences::TempDir;
	// Copies the path, as the search may go on in the background after this method has returned.
	const std::function<CPath()> find = [this, wanted = setting, standard, description, isForDownloads] {
		return FindUsable(wanted, standard, description, isForDownloads);
	};
	const auto use = [this, &setting](const CPath& usable) {
		// The same path back means that nothing needs replacing; this is also how a disk that is
		// away or silent leaves the setting alone.
		if (usable.IsOk() && usable.GetRaw() != setting.GetRaw()) {
			AddLogLine(CFormat(_("This holds until the next start, which tries '%s' again.")) %
			               setting.GetPrintable(),
			    LOG_CRITICAL_CONSOLE);
			CPreferences::StandIn(setting, usable);
			glob_prefs->GetCategory(0).incomingDir = CPreferences::IncomingDir;
		}
	};
	// A folder below the configuration is asked directly. Others may lie on a disk that hangs, so
	// they are asked in the background, and the start waits only briefly.
	const bool isOurs = setting.StartsWith(CPath(m_configDir));
	const std::optional<CPath> usable =
	    isOurs ? find() : AskBriefly<CPath>("Asking for " + setting.GetPrintable(), description, find, use);
	// Without an answer yet, this passes the setting itself and changes nothing; "use" runs again
	// when the answer comes. So only an answer without a usable folder ends the start, not
	// silence.
	use(usable.value_or(setting));
	return !usable || usable->IsOk();
}

/// Asks the disks. Not valid when there is none; the user has been told why.
CPath CtarvoApp::FindUsable(
    const CPath& wanted, const CPath& standard, const wxString& description, bool isForDownloads)
{
	const auto check = [&](const CPath& path) {
		return CheckDirectory({.description = description, .path = path, .alternative = standard.GetRaw()},
		    std::bind_front(&CtarvoApp::ShowAlert, this));
	};
	// Checked first, because a missing disk must not make the downloads move to the standard
	// folder.
	if (CDisks(m_configDir).Prepare(wanted) == std::errc::no_such_device) { // it may be mounted in a minute
		AddLogLine(
		    CFormat(_(
		        "The disk with the %s directory '%s' is away. What belongs there waits until it is back.")) %
		        description % wanted.GetPrintable(),
		    LOG_CRITICAL_CONSOLE);
		return wanted;
	}
	const CPath usable = check(wanted);
	// The incoming folder needs no lock. For downloads, only one daemon may work in a folder, so
	// it also has to be taken.
	if (!isForDownloads || !usable.IsOk() || TakeDownloadFolder(usable)) {
		return usable;
	}
	// The standard folder is the last resort: when it is the one in use elsewhere, there is
	// nothing left to try.
	if (usable.IsSameDir(standard)) {
		ShowAlert(CFormat(_("Another daemon works on the downloads in '%s'.")) % usable.GetPrintable(),
		    _("ERROR"), wxOK | wxICON_ERROR);
		return {};
	}
	ShowAlert(CFormat(_("Another daemon works on the downloads in '%s'. New ones of this one go to '%s'.")) %
	              usable.GetPrintable() % standard.GetPrintable(),
	    _("ERROR"), wxOK | wxICON_ERROR);
	// The standard folder has to pass the same check, and then the lock.
	const CPath other = check(standard);
	return other.IsOk() && TakeDownloadFolder(other) ? other
	                                                 : CPath(); // its settings name our standard folder
}

void CtarvoApp::CheckLocale()
{
	InitLocale(m_locale, GetLanguageId(CPreferences::Language));
	if (!m_locale.IsOk()) {
		AddLogLine(_("The selected locale seems not to be installed on your box. (Note: I'll try to set it "
		             "anyway)"));
	}
}

// Three cases: a password from the user, a random digest for the daemon's own window when there is
// none yet, or no change at all. The first two switch remote controls on and save.
bool CtarvoApp::ConfigureEC()
{
	// Read before the branches below set a password, since the choice of the address depends on it
	// too.
	const bool isFirst = CPreferences::ECPassword.empty();
	if (m_commandLine.ecConfig) {
		const std::optional<wxString> digest = GetPassword();
		if (!digest) {
			AddLogLine(_("No password was given."), LOG_CRITICAL_CONSOLE);
			return false;
		}
		CPreferences::ECPassword = *digest;
		AddLogLine(_("Password set and external connections enabled."), LOG_CONSOLE);
	} else if (m_commandLine.ownWindow && isFirst) {
		CPreferences::ECPassword = DrawDigest();
		AddLogLine(_("Your own window may connect. Other remote controls need a password: set one in the "
		             "window's preferences, \"Remote Controls\"."),
		    LOG_CONSOLE);
	} else {
		return true;
	}
	if (isFirst && CPreferences::ECAddress.empty()) {
		CPreferences::ECAddress = "127.0.0.1"; // whoever wants to let others in says so afterwards
	}
	CPreferences::AcceptExternalConnections = true;
	// If the settings can't be saved, StartSettings fails and the start ends.
	return CPreferences::SavePreferences();
}

void CtarvoApp::WelcomeNewVersion()
{
	if (RememberVersion(CPath(m_configDir + "lastversion"), PROGRAM_VERSION)) {
		ShowAlert(GetFirstRunText(PROGRAM_VERSION), _("Info"), wxOK | wxCENTRE | wxICON_INFORMATION);
	}
}

void CtarvoApp::ConvertOldLanguage()
{
	const wxString& language = CPreferences::Language;
	// Only the first character counts: "12" is cleared, while "de" stays.
	if (!language.empty() && language[0] >= '0' && language[0] <= '9') { // older versions stored a number
		CPreferences::Language.clear();
		CPreferences::SavePreferences();
		ShowAlert(_("Your locale has been changed to System Default due to a configuration change. Sorry."),
		    _("Info"), wxOK | wxCENTRE | wxICON_INFORMATION);
	}
}

void CtarvoApp::StartWebServer()
{
	// A failure is only reported; the daemon runs on without the web server.
	if (CPreferences::WebEnabled &&
	    !m_webServer.Start(CPreferences::WebPath, m_configDir + DAEMON_NAMES.configFile)) {
		ShowAlert(
		    _("You requested to run web server on startup, but the orvexweb binary cannot be run. Please "
		      "install the package containing Orvex web server, or compile Orvex using "
		      "--enable-webserver and run make install"),
		    _("ERROR"), wxOK | wxICON_ERROR);
	}
}

// Called through onReady of the network, so long after OnInit has made the objects used here.
void CtarvoApp::OnI2PReady()
{
	m_networks->OnReady();
	m_transfers->returncalls->Start();
	CheckNewVersion();
	m_transfers->downloadqueue->folders.TellMissing(); // once more: the news of the router has hidden it
}
