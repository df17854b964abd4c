#pragma once

#include <deque>

#include "app/LateResults.h"
#include "app/WorkerThreads.h"
#include "gui/mirror/Core.h"
#include "libs/common/LoopTimer.h"
#include "libs/ec/cpp/ECVarkSocket.h"

/// The one connection to the daemon. After the login each reply goes to whoever has waited longest.
/// Main thread only; end it with InternalDestroy.
class CRemoteConnect : public CECVarkSocket, public CCore {
public:
	/// Hears of the end of the login, and once more when an accepted connection has ended.
	using OnResult = std::function<void(bool isLoggedIn, const wxString& message)>;

	CRemoteConnect(OnResult onResult, bool useZlib);

	/// Begins the login, whose end comes as a call. False when it can't begin: GetLoginMessage says why.
	/// @param password the digits of its digest
	[[nodiscard]] bool ConnectToCore(const wxString& host, uint16_t port, const wxString& password);
	[[nodiscard]] const wxString& GetLoginMessage() const { return m_loginMessage; }

	void SendRequest(const CECPacket& request, OnReply onReply) override;
	[[nodiscard]] bool IsRequestQueueFull() const override;

	[[nodiscard]] bool IsConnectedToLocalMachine() const override;

	void OnConnect() override;

private:
	enum class State { Unconnected, ConnectSent, LoginSent, ProofSent, Accepted, Rejected };

	std::optional<CECPacket> OnPacketReceived(const CECPacket& packet, uint32_t frameLength) override;
	void OnError() override { CloseConnection(); }
	void OnLost() override;
	void OnOutputDone() override {}

	void OnAddressFound(const wxString& address, uint16_t port);
	void OnSalt(const CECPacket& reply);
	void OnVerdict(const CECPacket& reply);
	void Refuse(const wxString& message);
	void EndLogin(State state, const wxString& message);
	void OnReplyReceived(const CECPacket& reply);
	void OnSilence();

	OnResult m_onResult;
	bool m_useZlib;
	State m_state = State::Unconnected;
	wxString m_password;
	wxString m_loginMessage;
	std::deque<OnReply> m_waiting; ///< in the order of the requests; empty for who doesn't care
	bool m_isSilent = false;       ///< and it was told
	CLoopTimer m_patience{[this] { OnSilence(); }};
	CWorkerThreads m_lookUp;
	CLateResults m_lateResults;
};
