#pragma once

#include <chrono>
#include <memory>

#include <wx/app.h>
#include <wx/intl.h>
#include <wx/modalhook.h>

#include "app/AppCommon.h"
#include "gui/mirror/RemoteConnect.h"
#include "gui/window/ConnectDlg.h"
#include "gui/window/GuiLogger.h"
#include "gui/window/ProgramEnd.h"

class CMirror;
class CtarvoDlg;

/// The application: it logs in to a daemon, then keeps the mirror and the main window until one of both ends.
class CtarvoRemoteGuiApp : public wxApp, public CtarvoAppCommon {
public:
	explicit CtarvoRemoteGuiApp(CommandLine commandLine);
	~CtarvoRemoteGuiApp() override;

	/// The exit code when OnInit gives false.
	[[nodiscard]] const int& GetStartResult() const { return m_startResult; }

	bool OnInit() override;
	int OnExit() override;
	[[nodiscard]] wxLayoutDirection GetLayoutDirection() const override;
	void OnAssertFailure(const wxChar* file, int line, const wxChar* function, const wxChar* condition,
	    const wxChar* message) override;

private:
	struct Destroyer {
		void operator()(CRemoteConnect* connection) const { connection->InternalDestroy(); }
	};

	bool AskForLogin(const wxString& state);
	void StartLogin(const CoreLogin& login);
	bool LogInToOwnDaemon();
	void FollowOwnDaemon();
	void OnConnectionNews(ConnectionNews news, const wxString& message);
	void OnLoggedIn();
	void OnLoginFailed(const wxString& cause);
	void OpenMainWindow();
	void OnNewLogin(const wxString& password, uint32_t oldPort);
	void OnSecond();
	void ShowAgain();
	void EndWithMessage(const wxString& message);
	void ShutDown();
	int ShowAlert(const wxString& message, const wxString& title, int flags);

	CGuiLogger m_logger;
	std::unique_ptr<wxModalDialogHook> m_dialogGate;
	int m_startResult = EXIT_FAILURE;
	wxLocale m_locale;
	CoreLogin m_login;
	bool m_isOwnDaemon = false; ///< we have the login from its files
	time_t m_triedStart = -1;   ///< of our own daemon; -1: it hasn't run yet
	std::unique_ptr<CRemoteConnect, Destroyer> m_connect;
	std::unique_ptr<CMirror> m_mirror;
	CEConnectDlg* m_loginDialog = nullptr; ///< while it is open
	std::chrono::steady_clock::time_point m_loginFailed;
	CtarvoDlg* m_tarvodlg = nullptr; ///< the toolkit's; null before the login and after the end
	wxTimer m_secondTimer;
	unsigned m_seconds = 0;
	std::unique_ptr<CProgramEnd> m_end;
	bool m_isEnding = false;
};
