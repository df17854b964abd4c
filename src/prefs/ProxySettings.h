#pragma once

#include <cstdint>

#include <wx/string.h>

enum class ProxyType { None = -1, Socks5 = 0, Socks4 = 1, Http = 2, Socks4a = 3 };

/// The proxy that a connection outside the daemon's own I2P endpoints goes through.
struct CProxySettings {
	bool m_enabled = false;
	ProxyType m_type = ProxyType::None;
	wxString m_host;
	uint16_t m_port = 0;
	bool m_useAuth = false;
	wxString m_user;
	wxString m_password;

	void Clear() { *this = {}; }
};
