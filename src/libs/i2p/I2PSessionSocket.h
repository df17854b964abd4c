#pragma once

#include <wx/timer.h>

#include "libs/i2p/I2PSocketBase.h"

/// A socket with a session of its own at the router, and so with a destination by which others reach it.
/// It is ready when it says so by a connection event; its session may be lost at any time afterwards.
class wxI2PSessionSocket : public wxI2PSocketBase {
public:
	/// The secret behind the own destination. Whoever wants to come back under it keeps this text.
	[[nodiscard]] const wxString& GetPrivKey() const { return m_privKey; }

	/// The router answers. It builds tunnels for the session, which can take minutes.
	[[nodiscard]] bool IsWaitingForTunnels() const;

protected:
	/// An empty key asks the router for a new one.
	wxI2PSessionSocket(const wxString& privateKey, wxSocketFlags flags);

	bool TakeStep() override;
	virtual void CreateSession() = 0;

private:
	void SetPrivKey(const wxString& privateKey);
	void OnHelloOk();

	wxString m_privKey;
	wxTimer m_keyRest;
};
