#pragma once

#include <cstdint>
#include <functional>

#include <wx/dialog.h>

/// Where the daemon runs, and how to log in there.
struct CoreLogin {
	wxString host;
	uint16_t port = 0;
	wxString password; ///< the digits of its digest
	bool remember = true;
};

/// The last one that was to be remembered, or the usual one, from and to the settings.
[[nodiscard]] CoreLogin LoadLogin();
void SaveLogin(const CoreLogin& login);

enum { IDW_HOST = 10297, IDW_PORT, IDW_USER_NAME, IDW_PASSWORD, IDW_REMEMBER, IDW_LOGIN_STATE };

/// Asks for it, and stays until the user is logged in: whoever logs him in ends it then.
class CEConnectDlg : public wxDialog {
public:
	/// @param logIn begins a login with what the user has typed, instead of any before
	CEConnectDlg(wxWindow* parent, const CoreLogin& login, std::function<void(const CoreLogin&)> logIn);

	/// How far the login is, or why it has failed. The user can always try another one.
	void ShowState(const wxString& text);

private:
	[[nodiscard]] CoreLogin GetLogin() const;

	wxString m_passHash; ///< which stands in the password field until the user types another one
};
