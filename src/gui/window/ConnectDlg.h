#pragma once

#include <cstdint>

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

enum { IDW_HOST = 10297, IDW_PORT, IDW_USER_NAME, IDW_PASSWORD, IDW_REMEMBER };

/// Asks for it when the program starts.
class CEConnectDlg : public wxDialog {
public:
	explicit CEConnectDlg(const CoreLogin& login);

	[[nodiscard]] CoreLogin GetLogin() const;

private:
	wxString m_passHash; ///< which stands in the password field until the user types another one
};
