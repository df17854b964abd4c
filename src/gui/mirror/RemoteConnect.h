#pragma once

#include <chrono>
#include <deque>
#include <optional>
#include <system_error>

#include "app/LateResults.h"
#include "app/WorkerThreads.h"
#include "gui/mirror/Core.h"
#include "libs/common/LoopTimer.h"
#include "libs/ec/cpp/ECVarkSocket.h"

/// What has become of the connection to the daemon.
enum class ConnectionNews {
	Trying,  ///< a login that the user waits for is under way: the message says how far it is
	Made,    ///< logged in, for the first time or again
	Refused, ///< the login has failed, and nobody tries again: the message says why
	Broken,  ///< it is being made anew, again and again
	Gone     ///< the daemon has ended: it closed the connection, and nobody listens there any more
};

/// How long the connection waits for what.
struct ConnectTimes {
	std::chrono::milliseconds silence = std::chrono::seconds(30); ///< then it is dead
	std::chrono::milliseconds login = std::chrono::seconds(10);   ///< the same, when it is made anew
	std::chrono::milliseconds nextTry = std::chrono::seconds(2);
	std::chrono::milliseconds restart = std::chrono::seconds(5); ///< a daemon that has ended may come back
};

/// The one connection to the daemon. After the login each reply goes to whoever has waited longest. When it
/// breaks it is made anew, and whoever waits for a reply gets a refusal.
/// Main thread only; end it with InternalDestroy.
class CRemoteConnect : public CECVarkSocket, public CCore {
public:
	using OnNews = std::function<void(ConnectionNews news, const wxString& message)>;

	CRemoteConnect(OnNews onNews, bool useZlib, const ConnectTimes& times = {});

	/// Begins a login, whose end comes as news. False when it can't begin: GetLoginMessage says why.
	/// @param password the digits of its digest
	/// @param canProve the daemon there can prove that it knows the password, too, so it must. Any other one
	/// must when the connection has broken after it did so: somebody else may have taken its port.
	[[nodiscard]] bool ConnectToCore(
	    const wxString& host, uint16_t port, const wxString& password, bool canProve = false);
	/// Whether the daemon has proved that it knows the password.
	[[nodiscard]] bool HasProof() const { return m_needsProof && IsConnected(); }
	/// Whether the last login has failed because it hasn't.
	[[nodiscard]] bool LacksProof() const { return m_lacksProof; }
	[[nodiscard]] const wxString& GetLoginMessage() const { return m_loginMessage; }
	/// Ends the connection, or the login, for good. There is no more news.
	void Leave();

	// The daemon has another one, which the next login needs.
	void SetPassword(const wxString& password) { m_password = password; }
	void SetAddress(const wxString& host, uint16_t port)
	{
		m_host = host;
		m_port = port;
	}

	/// Whether this is another daemon than at the login before, or the same one after a new start. Its
	/// objects have other ids then.
	[[nodiscard]] bool IsOtherDaemon() const { return m_isOtherDaemon; }

	void SendRequest(const CECPacket& request, OnReply onReply) override;
	[[nodiscard]] bool IsRequestQueueFull() const override;
	[[nodiscard]] bool IsConnected() const override { return m_state == State::Accepted; }
	[[nodiscard]] bool IsConnectedToLocalMachine() const override { return m_isLocal; }

	void OnConnect() override;
	void InternalDestroy() override;

private:
	enum class State { Ended, ConnectSent, LoginSent, ProofSent, Accepted, WaitingForNextTry };
	struct Break {
		std::chrono::milliseconds time;
		bool wasClosed; ///< by the other side
	};

	std::optional<CECPacket> OnPacketReceived(const CECPacket& packet, uint32_t frameLength) override;
	void OnError() override { CloseConnection(); }
	/// Until then anybody may be there, so little is read.
	[[nodiscard]] bool IsAuthorized() override { return m_state == State::Accepted; }
	void OnLost() override;
	void OnOutputDone() override {}

	void StartLogin();
	void OnAddressFound(const wxString& address, bool isKnownHost);
	void OnSalt(const CECPacket& reply);
	void OnVerdict(const CECPacket& reply);
	[[nodiscard]] bool IsProven(const CECPacket& welcome) const;
	void OnAccepted(const CECPacket& reply);
	void OnReplyReceived(const CECPacket& reply);
	void OnSilence();

	void OnBroken(bool wasClosed, const wxString& message);
	void OnTryFailed(const wxString& cause);
	void FindOutWhy();
	void OnUnreachable(const std::error_code& error);
	void End(ConnectionNews news, const wxString& message);
	void Tell(ConnectionNews news, const wxString& message);
	void RefuseLater(std::deque<OnReply> waiting, const wxString& reason) const;

	OnNews m_onNews;
	bool m_useZlib;
	ConnectTimes m_times;
	State m_state = State::Ended;
	wxString m_host;
	uint16_t m_port = 0;
	wxString m_password;
	wxString m_address; ///< of the host
	wxString m_loginMessage;
	std::deque<OnReply> m_waiting; ///< in the order of the requests
	CLoopTimer m_patience{[this] { OnSilence(); }};

	uint64_t m_challenge = 0; ///< of the present try
	bool m_needsProof = false;
	bool m_lacksProof = false;

	uint64_t m_daemonRun = 0; ///< each start of a daemon has its own number; 0 is unknown
	bool m_isOtherDaemon = false;
	bool m_isDirect = true; ///< there is no tunnel between the daemon and us
	bool m_isLocal = false;

	std::optional<Break> m_break; ///< of the last connection, until there is another one
	CLoopTimer m_nextTry{[this] { StartLogin(); }};

	CWorkerThreads m_threads;
	CLateResults m_tryResults; ///< of the present try
	CLateResults m_lateResults;
};
