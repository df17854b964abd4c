#pragma once

#include <chrono>
#include <cstdlib>
#include <functional>
#include <memory>
#include <vector>

#include <wx/app.h>
#include <wx/intl.h>

#include "app/AppCommon.h"
#include "app/HttpTransfer.h"
#include "app/Logger.h"
#include "daemon/core/CoreSchedule.h"
#include "daemon/core/OnlineSignature.h"
#include "daemon/core/WebServer.h"
#include "daemon/remote/RemoteCore.h"
#include "libs/platform/Clock.h"
#include "prefs/Preferences.h"

class CI2PSocketEvent;
class CNetworks;
class CStatistics;
class CTransfers;
class CTimerEvent;
class ExternalConn;
struct Network;
struct NetworkStatus;
struct Servers;
namespace Kademlia {
class CKademlia;
}

/// The core of the daemon: holds every core object from the start to the end of the process, and everything
/// that there is only one of. Main thread only.
class CtarvoApp : public wxAppConsole, public CtarvoAppCommon, public CRemoteCore {
public:
	enum RunState {
		RUN_STATE_RUNNING = 0,
		RUN_STATE_SHUTTING_DOWN = 1,
		RUN_STATE_STARTING = 2,
	};
	/// Which socket or timer an event comes from.
	enum EventId { ID_LISTEN_SOCKET = 1, ID_CLIENT_UDP, ID_CORE_TIMER };

	explicit CtarvoApp(CommandLine commandLine);
	~CtarvoApp() override;

	[[nodiscard]] bool IsRunning() const { return m_runState == RUN_STATE_RUNNING; }

	/// Starts everything, in the order of StartUp.cpp. False when the process has only to end, with
	/// GetStartResult.
	bool OnInit() override;
	[[nodiscard]] const int& GetStartResult() const { return m_startResult; }
	/// Stops what runs and saves what must survive, in the order of ShutDown.cpp.
	void ShutDown();
	/// Deletes what is left.
	int OnExit() override;

	// What remote controls ask for.
	[[nodiscard]] bool IsShuttingDown() const override { return m_runState == RUN_STATE_SHUTTING_DOWN; }
	void ExitMainLoop() override;
	[[nodiscard]] I2PState GetI2PState() const override;
	void ConnectI2P() override;
	void DisconnectI2P() override;
	void ReconnectI2P() override;
	void StartKad() override;
	void StopKad() override;
	void BootstrapKad(const CI2PAddress& contact) override;
	void UpdateNodesDat(const wxString& url) override;
	void OnCategoryRemoved(uint8_t category) override;
	[[nodiscard]] wxString GetLogfileName() const override { return m_logger.GetLogfileName(); }
	[[nodiscard]] wxString GetLog(std::size_t maxBytes) const override;
	void ResetLog() override;
	[[nodiscard]] wxString GetServerLog() const override;
	void ResetServerLog() override;
	[[nodiscard]] std::vector<wxString> ConnectNetworks() override;
	std::vector<wxString> DisconnectNetworks() override;

protected:
	/// Tells the user something that he must know. The result is that of a message box.
	virtual int ShowAlert(const wxString& message, const wxString& title, int flags) = 0;

	/// Somebody may have moved the log file away.
	void ReopenLog() { m_logger.Reopen(); }
	void OnCoreTimer(CTimerEvent& event);
	void ListenSocketHandler(CI2PSocketEvent& event);
	void UDPSocketHandler(CI2PSocketEvent& event);

	std::unique_ptr<CPreferences> glob_prefs;
	std::unique_ptr<CStatistics> statistics;
	/// What the statistics and the periodic work go by. It holds from the start on.
	std::function<std::chrono::milliseconds()> m_clock = platform::MonotonicNow;

private:
	// The steps of the start. Those with a result end the process when it is false.
	bool StartProcess();
	bool StartSettings();
	void LoadSettings();
	bool UseDirectory(const CPath& setting, const wxString& description, const wxString& standardName);
	[[nodiscard]] CPath FindUsable(
	    const CPath& wanted, const CPath& standard, const wxString& description, bool isForDownloads);
	void CreateNetworks();
	[[nodiscard]] NetworkStatus GetNetworkStatus() const;
	void StartServers();
	void StartTransfers();
	void CheckLocale();
	bool ConfigureEC();
	void ChooseRemotePort();
	void WelcomeNewVersion();
	void ConvertOldLanguage();
	/// Opens the port for remote controls and connects to the I2P router.
	void InitNetwork();
	void StartWebServer();
	// And one of the end.
	void BackupConfiguration();

	void OnI2PReady();
	void CheckNewVersion();
	void CompareLastVersion(HttpResult result);

	void DescribeNetworks(OnlineSignature& values) const;
	/// @param isOffline the daemon ends
	void OnlineSig(bool isOffline);

	CLogger m_logger; // first in, last out
	RunState m_runState = RUN_STATE_STARTING;
	int m_startResult = EXIT_FAILURE;
	wxLocale m_locale;

	std::unique_ptr<Network> m_network;
	std::unique_ptr<Kademlia::CKademlia> m_kademlia;
	std::unique_ptr<Servers> m_servers;
	std::unique_ptr<CNetworks> m_networks;
	std::unique_ptr<CTransfers> m_transfers;
	std::unique_ptr<ExternalConn> ECServerHandler;
	CWebServer m_webServer;

	bool m_isDiskHanging = false; ///< at the end: its threads still use what is here
	CCoreSchedule m_schedule;
	bool m_isInCoreTimer = false;
	COnlineSignatureFiles m_onlineSignature{std::bind_front(&CtarvoApp::ShowAlert, this)};
};
