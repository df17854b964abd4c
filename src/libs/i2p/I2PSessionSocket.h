#pragma once

#include <chrono>

#include "libs/common/LoopTimer.h"
#include "libs/i2p/I2PSocketBase.h"

/// A socket with a session of its own at the router, and so with a destination by which others reach it.
/// It is ready when it says so by a connection event; its session may be lost at any time afterwards.
class wxI2PSessionSocket : public wxI2PSocketBase {
public:
	/// The secret behind the own destination. Whoever wants to come back under it keeps this text.
	[[nodiscard]] const wxString& GetPrivKey() const { return m_privKey; }

	/// A router that says nothing for so long is asked whether it is there. When it is silent for as long
	/// again it has lost us, although the connection stands. Half a minute, where nobody asks for another
	/// length.
	static void SetLongestSilence(std::chrono::milliseconds length);

	// How far the router lets us; after a failure, how far it has let us.
	/// Somebody listens where it should be.
	[[nodiscard]] bool IsConnected() const;
	/// He has answered as a router does.
	[[nodiscard]] bool HasGreeted() const;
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
	void OnKeyRested();
	void CheckRouter();

	wxString m_privKey;
	CLoopTimer m_keyRest{[this] { OnKeyRested(); }};
	CLoopTimer m_routerCheck{[this] { CheckRouter(); }};
	int m_routerQuestions = 0; ///< without an answer
};
