/*
 * Collects a login in a dialog and hands it to a callback, while the dialog stays open. LoadLogin
 * and SaveLogin copy a login from and to the window's settings, and the constructor fills the
 * fields from the one it gets. Connect goes through GetLogin to the callback; ShowState then tells
 * the user how it went.
 */
#include "gui/window/ConnectDlg.h"

#include <wx/checkbox.h>
#include <wx/sizer.h>
#include <wx/stattext.h>
#include <wx/textctrl.h>

#include "gui/layout/Layout.h"
#include "gui/mirror/WindowSettings.h"
#include "gui/widgets/BindCommand.h"
#include "gui/widgets/Pictures.h"
#include "gui/widgets/ScreenReader.h"
#include "libs/common/MD5Sum.h"
#include "prefs/Preferences.h"

namespace {

constexpr int EDGE = 12; ///< on both sides of the dialog

/// 0 when the text is no port.
uint16_t ReadPort(const wxString& text)
{
	// ToUInt fails on empty or mixed text such as "47x"; 70000 is a number but would be cut to
	// 4464 in 16 bits, so it gives 0, too.
	unsigned port = 0;
	return text.ToUInt(&port) && port <= 0xFFFF ? static_cast<uint16_t>(port) : uint16_t{0};
}

} // namespace

CoreLogin LoadLogin()
{
	// The settings hold no "remember", so it keeps its default, true.
	return {.host = WindowSettings::ECHost,
	    .port = WindowSettings::ECPort,
	    .password = WindowSettings::ECPassword};
}

void SaveLogin(const CoreLogin& login)
{
	WindowSettings::ECHost = login.host;
	WindowSettings::ECPort = login.port;
	WindowSettings::ECPassword = login.password;
	CPreferences::SavePreferences();
}

CEConnectDlg::CEConnectDlg(
    wxWindow* parent, const CoreLogin& login, std::function<void(const CoreLogin&)> logIn)
    : wxDialog(parent, wxID_ANY, _("Connect to remote Orvex")), m_passHash(login.password)
{
	using namespace layout;
	SetIcons(GetWindowIcons());
	Fill(this)({
	    {Text(_("Connect to:")), Field(IDW_HOST, login.host).Least(200).Grow(), Text(":"),
	        Field(IDW_PORT, wxString::Format("%u", login.port)).Tip(_("Port")).Least(60)},
	    Group(_("Login to remote Orvex"))({
	        {Text(_("User name")), Field(IDW_USER_NAME, "Orvex").Off().Grow()},
	        {Text(_("Password")), Field(IDW_PASSWORD, login.password, wxTE_PASSWORD).Grow()},
	    }),
	    Check(IDW_REMEMBER, _("Remember those settings")),
	    Text("", IDW_LOGIN_STATE),
	    Buttons({Button(wxID_OK, _("Connect")).Default(), Button(wxID_CANCEL, _("Cancel"))}),
	});
	static_cast<wxCheckBox*>(FindWindow(IDW_REMEMBER))->SetValue(login.remember);
	BindCommand(*this, wxEVT_BUTTON, wxID_OK, [this, logIn = std::move(logIn)] { logIn(GetLogin()); });
	// With a host known, the password is what the user most likely has to type.
	FindWindow(login.host.empty() ? IDW_HOST : IDW_PASSWORD)->SetFocus();
	Centre();
}

void CEConnectDlg::ShowState(const wxString& text)
{
	auto& label = *static_cast<wxStaticText*>(FindWindow(IDW_LOGIN_STATE));
	// Wrapping to the present width makes a long message grow downwards instead of widening the
	// dialog.
	const int width = GetClientSize().x - 2 * EDGE;
	label.SetLabelText(text);
	label.Wrap(width);
	GetSizer()->SetSizeHints(this); // it may need more lines than before
	if (!text.empty()) {
		AnnounceNews(label, text);
	}
}

CoreLogin CEConnectDlg::GetLogin() const
{
	const auto textOf = [this](int id) { return static_cast<wxTextCtrl*>(FindWindow(id))->GetValue(); };
	// The field starts with the stored digest. Unchanged text is that digest and passes as it is:
	// hashing it again would give another password. Anything else was typed and is hashed here.
	const wxString password = textOf(IDW_PASSWORD);
	return {.host = textOf(IDW_HOST).Trim().Trim(false),
	    .port = ReadPort(textOf(IDW_PORT)),
	    .password = password == m_passHash ? m_passHash : MD5Sum(password).GetHash(),
	    .remember = static_cast<wxCheckBox*>(FindWindow(IDW_REMEMBER))->GetValue()};
}
