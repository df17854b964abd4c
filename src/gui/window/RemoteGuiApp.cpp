#include "gui/window/RemoteGuiApp.h"

#include <utility>

#include <wx/clipbrd.h>
#include <wx/msgdlg.h>
#include <wx/socket.h>

#include "app/ConfigFile.h"
#include "app/Language.h"
#include "app/LoggerTarget.h"
#include "app/Saver.h"
#include "app/UserEvents.h"
#include "app/Version.h"
#include "gui/mirror/Mirror.h"
#include "gui/mirror/WindowSettings.h"
#include "gui/widgets/GtkFunction.h"
#include "gui/window/BringToFront.h"
#include "gui/window/OwnDaemon.h"
#include "gui/window/StatusTexts.h"
#include "gui/window/TarvoDlg.h"
#include "libs/common/Format.h"
#include "libs/common/TerminateHandler.h"
#include "libs/common/TextEncoding.h"
#include "libs/platform/Clock.h"
#include "prefs/Preferences.h"

namespace {

constexpr int SECOND = 1000;         ///< in milliseconds
constexpr unsigned STORE_PERIOD = 3; ///< in seconds
/// Nobody has read a warning sooner.
constexpr std::chrono::seconds LEAST_READING{1};

/// Each dialog passes here before it opens, which may be at any time.
class CDialogGate : public wxModalDialogHook {
public:
	CDialogGate() { Register(); }

private:
	int Enter(wxDialog* dialog) override
	{
		if (auto* message = dynamic_cast<wxMessageDialog*>(dialog)) {
			// The daemon's texts, and names that strangers gave, stand in it.
			message->SetMessage(FitIntoBox(message->GetMessage()));
		}
		StayAboveOthers(*dialog);
		return wxID_NONE; // it opens
	}
};

/// For whoever wants his own daemon, and has none that lets him in.
wxString WithHope(const wxString& cause)
{
	return cause + "\n" + _("As soon as you start Orvex here, this window connects to it by itself.");
}

void LogVersion()
{
	AddLogLine("");
	AddLogLine(" - " + (CFormat(_("This is Orvex %s based on Pelda.")) % GetFullVersionString()));
	AddLogLine("   " + (CFormat(_("Running on %s")) % wxGetOsDescription()));
	AddLogLine(" - " + (CFormat(_("Visit %s to see whether there is a new version.")) % PROJECT_HOMEPAGE));
	AddLogLine("");
}

wxString GetPlace(const CoreLogin& login)
{
	return CFormat("%s:%u") % login.host % login.port;
}

/// Whether a daemon there has proved once that it knows the password.
bool HasProof(const CoreLogin& login)
{
	return wxSplit(WindowSettings::ECProven, ' ').Index(GetPlace(login)) != wxNOT_FOUND;
}

void SetProof(const CoreLogin& login, bool hasProof)
{
	constexpr std::size_t MAX_PLACES = 20; // a daemon may come with another port each time
	wxArrayString places;
	if (hasProof) {
		places.push_back(GetPlace(login));
	}
	for (const wxString& place : wxSplit(WindowSettings::ECProven, ' ')) {
		if (place != GetPlace(login) && !place.empty() && places.size() < MAX_PLACES) {
			places.push_back(place);
		}
	}
	WindowSettings::ECProven = wxJoin(places, ' ');
}

} // namespace

CtarvoRemoteGuiApp::CtarvoRemoteGuiApp(CommandLine commandLine)
    : CtarvoAppCommon(GUI_NAMES, std::move(commandLine))
{
}

CtarvoRemoteGuiApp::~CtarvoRemoteGuiApp() = default;

bool CtarvoRemoteGuiApp::OnInit()
{
	InitTextEncoding(); // the toolkit has taken the user's locale
	wxSocketBase::Initialize();
	InstallVarkDebugTerminateHandler();
	const std::optional<int> exitCode =
	    InitCommon(m_logger, std::bind_front(&CtarvoRemoteGuiApp::ShowAlert, this));
	m_startResult = exitCode.value_or(EXIT_FAILURE);
	if (exitCode) {
		if (const wxString reason = m_logger.GetAlarms(); *exitCode != EXIT_SUCCESS && !reason.empty()) {
			ShowAlert(reason, _("ERROR"), wxOK | wxICON_ERROR);
		}
		return false;
	}
	WindowSettings::Load(m_configDir);
	m_end = std::make_unique<CProgramEnd>([this] { ShutDown(); });
	m_secondTimer.Bind(wxEVT_TIMER, [this](wxTimerEvent&) { OnSecond(); });
	m_secondTimer.Start(SECOND);
	InitLocale(m_locale, GetLanguageId(CPreferences::Language));
	if (GetLayoutDirection() == wxLayout_LeftToRight) {
		constexpr int LEFT_TO_RIGHT = 1; // for what GTK makes itself, such as menus
		FindGtkFunction<void (*)(int)>("gtk_widget_set_default_direction")(LEFT_TO_RIGHT);
	}
	delete wxLog::SetActiveTarget(new CLoggerTarget);
	CUserEvents::UseGUICommands();
	SetExitOnFrameDelete(false); // the login has no window
	m_dialogGate = std::make_unique<CDialogGate>();
	m_connect.reset(new CRemoteConnect(
	    std::bind_front(&CtarvoRemoteGuiApp::OnConnectionNews, this), WindowSettings::ECZlib));
	if (m_commandLine.ownDaemon && LogInToOwnDaemon()) {
		return true;
	}
	m_login = LoadLogin();
	if (m_commandLine.skipConnectionDialog) {
		StartLogin(m_login);
		return true;
	}
	if (!AskForLogin(
	        m_commandLine.ownDaemon ? WithHope(_("Orvex isn't running on this machine.")) : wxString())) {
		m_startResult = EXIT_SUCCESS;
		m_connect.reset();
		DeletePendingObjects();
		return false;
	}
	OpenMainWindow();
	return true;
}

wxLayoutDirection CtarvoRemoteGuiApp::GetLayoutDirection() const
{
	return GetTextDirection(m_locale);
}

/// Returns when the daemon has let us in; false when the user gives up.
/// @param state that the dialog shows at first
bool CtarvoRemoteGuiApp::AskForLogin(const wxString& state)
{
	CEConnectDlg dialog(m_tarvodlg, m_login, [this](const CoreLogin& login) {
		m_isOwnDaemon = false; // from now on the user says which one it is
		if (m_connect->LacksProof() && HasProof(login)) {
			if (std::chrono::steady_clock::now() - m_loginFailed < LEAST_READING) {
				return; // the second click of a double click
			}
			SetProof(login, false); // he has read that, and wants to connect there all the same
		}
		StartLogin(login);
	});
	dialog.ShowState(state);
	m_loginDialog = &dialog;
	const bool isLoggedIn = dialog.ShowModal() == wxID_OK;
	m_loginDialog = nullptr;
	if (isLoggedIn && m_login.remember) {
		SaveLogin(m_login);
	}
	return isLoggedIn && !m_isEnding;
}

void CtarvoRemoteGuiApp::StartLogin(const CoreLogin& login)
{
	m_login = login;
	AddLogLine(_("Connecting..."), LOG_CONSOLE);
	const bool canProve = m_isOwnDaemon || HasProof(m_login);
	if (!m_connect->ConnectToCore(m_login.host, m_login.port, m_login.password, canProve)) {
		OnLoginFailed(m_connect->GetLoginMessage());
	}
}

/// A daemon that was killed leaves its address, so each start of it gets one try.
/// @return whether there is something to try
bool CtarvoRemoteGuiApp::LogInToOwnDaemon()
{
	const time_t start = GetStartOfOwnDaemon(m_configDir);
	const std::optional<CoreLogin> login = start == m_triedStart ? std::nullopt : FindOwnDaemon(m_configDir);
	if (!login) {
		return false;
	}
	m_triedStart = start;
	m_isOwnDaemon = true;
	StartLogin(*login);
	return true;
}

/// It may have another port after a new start.
void CtarvoRemoteGuiApp::FollowOwnDaemon()
{
	if (const std::optional<CoreLogin> login = FindOwnDaemon(m_configDir)) {
		m_login = *login;
		m_connect->SetAddress(login->host, login->port);
		m_connect->SetPassword(login->password);
	}
}

void CtarvoRemoteGuiApp::OnConnectionNews(ConnectionNews news, const wxString& message)
{
	if (m_isEnding) {
		return;
	}
	// What isn't usual also stands at the foot of the window. There it must not cover what wasn't done.
	const bool isUsual =
	    news == ConnectionNews::Trying ||
	    (news == ConnectionNews::Made && (m_tarvodlg == nullptr || m_mirror->HasLostCommand()));
	AddLogLine(message, isUsual ? LogOptions() : LOG_CRITICAL);
	switch (news) {
	case ConnectionNews::Trying:
		if (m_loginDialog != nullptr) {
			m_loginDialog->ShowState(message);
		}
		break;
	case ConnectionNews::Made:
		OnLoggedIn();
		break;
	case ConnectionNews::Refused:
		OnLoginFailed(message);
		break;
	case ConnectionNews::Broken:
		if (m_tarvodlg == nullptr) {
			OnLoginFailed(message);
		} else {
			m_mirror->OnConnectionBroken();
		}
		break;
	case ConnectionNews::Gone:
		EndWithMessage(_("Connection closed - Orvex has terminated probably."));
		break;
	}
}

/// The first login is done when the daemon has told its settings, too.
void CtarvoRemoteGuiApp::OnLoggedIn()
{
	if (m_connect->HasProof()) {
		SetProof(m_login, true);
	}
	const auto onDone = [this] {
		if (m_loginDialog != nullptr) {
			m_loginDialog->EndModal(wxID_OK);
		} else if (m_tarvodlg == nullptr) {
			OpenMainWindow();
		}
	};
	if (m_tarvodlg != nullptr) {
		m_mirror->OnConnectionBack(m_connect->IsOtherDaemon());
		onDone();
		return;
	}
	m_mirror = std::make_unique<CMirror>(*m_connect);
	m_mirror->preferences.LoadRemote(onDone, [this](const wxString& reason) {
		if (m_connect->IsConnected()) { // else there will be news of that
			CallAfter(
			    [=, this] { OnLoginFailed(_("The daemon's settings could not be loaded.") + " " + reason); });
		}
	});
}

void CtarvoRemoteGuiApp::OnLoginFailed(const wxString& cause)
{
	if (m_isEnding) {
		return;
	}
	if (m_loginDialog != nullptr) {
		m_connect->Leave();
		m_loginDialog->ShowState(cause);
		m_loginFailed = std::chrono::steady_clock::now();
	} else if (m_tarvodlg != nullptr) { // the password is another one now
		if (!AskForLogin(cause)) {
			ShutDown();
		}
	} else if (m_isOwnDaemon) {
		m_connect->Leave();
		if (AskForLogin(WithHope(cause))) {
			OpenMainWindow();
		} else {
			ShutDown();
		}
	} else {
		m_connect->Leave();
		ShowAlert(
		    (CFormat(_("Connection Failed. Unable to connect to %s:%d\n")) % m_login.host % m_login.port)
		            .GetString() +
		        cause,
		    _("ERROR"), wxOK | wxICON_ERROR);
		ShutDown();
	}
}

void CtarvoRemoteGuiApp::OpenMainWindow()
{
	CSaver::patience = CSaver::A_MOMENT;
	LogVersion();
	m_tarvodlg = new CtarvoDlg(*m_mirror, m_commandLine.geometry, [this] { ShutDown(); });
	m_tarvodlg->SetOwnTitle(m_commandLine.title);
	SetTopWindow(m_tarvodlg);
	AddLogLine(_("Ready"));
	m_mirror->RequestStatistics(); // else the window would say for seconds that there is no network
	m_mirror->RequestUpdate();
	m_logger.SetViewer([this](const wxString& line) { m_tarvodlg->AddLogLine(line); });
	m_mirror->preferences.onNewLogin = [this](const wxString& password, uint32_t oldPort) {
		OnNewLogin(password, oldPort);
	};
}

/// The new password holds at once, the new port when the daemon starts again.
void CtarvoRemoteGuiApp::OnNewLogin(const wxString& password, uint32_t oldPort)
{
	if (!password.empty()) {
		m_login.password = password;
		m_connect->SetPassword(password);
	}
	if (m_login.remember) {
		SaveLogin(RenewLogin(LoadLogin(), password, oldPort));
	}
}

/// What goes on whether somebody is logged in or not, and whatever is open.
void CtarvoRemoteGuiApp::OnSecond()
{
	if (m_isEnding) {
		return;
	}
	platform::FollowTimeZone();
	if (m_loginDialog != nullptr) {
		if (m_commandLine.ownDaemon && m_tarvodlg == nullptr && !m_connect->IsConnected()) {
			LogInToOwnDaemon();
		}
	} else if (m_isOwnDaemon && m_tarvodlg != nullptr && !m_connect->IsConnected()) {
		FollowOwnDaemon();
	}
	if (m_tarvodlg != nullptr) {
		const bool isSeen = m_tarvodlg->IsShown() && !m_tarvodlg->IsIconized();
		m_mirror->Poll(isSeen ? m_tarvodlg->GetActivePage() : Page::Hidden);
	}
	CLinkHandover::Receiver receiver{.raiseWindow = [this] { ShowAgain(); }};
	if (m_tarvodlg != nullptr && m_mirror->IsConnected()) {
		receiver.addLink = [this](const wxString& link, uint8_t category) {
			m_mirror->downloadqueue.AddLink(link, category);
		};
	}
	AddLinksFromFile(receiver);
	if (++m_seconds % STORE_PERIOD == 0) { // the process may end without notice, as when the user logs out
		CPreferences::SaveAllItems(*m_config);
		m_config->FlushInBackground();
	}
}

/// Somebody has started the program a second time.
void CtarvoRemoteGuiApp::ShowAgain()
{
	if (m_tarvodlg != nullptr) {
		m_tarvodlg->ShowAgain();
	} else if (wxWindow* window = GetTopWindow()) { // the login
		window->Raise();
	}
}

/// The daemon has gone, and the window with it. Somebody may start both anew before the user has read why.
void CtarvoRemoteGuiApp::EndWithMessage(const wxString& message)
{
	CPreferences::SavePreferences();
	GiveUpPlace();
	ShowAlert(message, _("ERROR"), wxOK | wxICON_ERROR);
	ShutDown();
}

/// Whatever ends the program comes here, also while a dialog or a question is open. These belong to functions
/// that go on when they close, so what those use is only deleted after the main loop.
void CtarvoRemoteGuiApp::ShutDown()
{
	if (std::exchange(m_isEnding, true)) {
		return;
	}
	CSaver::patience = CSaver::ENDLESS;
	CPreferences::SavePreferences();
	m_logger.SetViewer({});
	if (m_connect) {
		m_connect->Leave();
	}
	if (m_tarvodlg != nullptr) {
		m_tarvodlg->Show(false);
	}
	wxTheClipboard->Flush(); // what was copied stays
	m_end->Begin();
}

int CtarvoRemoteGuiApp::OnExit()
{
	if (m_tarvodlg != nullptr) {
		std::exchange(m_tarvodlg, nullptr)->Destroy();
	}
	m_connect.reset();
	DeletePendingObjects(); // the window, while all that it uses is still there
	return wxApp::OnExit();
}

/// The toolkit would ask the user what to do, again and again when a row can't be drawn.
void CtarvoRemoteGuiApp::OnAssertFailure(
    const wxChar* file, int line, const wxChar* function, const wxChar* condition, const wxChar* message)
{
	ReportAssertion(file, line, function, condition, message);
}

int CtarvoRemoteGuiApp::ShowAlert(const wxString& message, const wxString& title, int flags)
{
	return wxMessageBox(message, title, flags, m_tarvodlg);
}
