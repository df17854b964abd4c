#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <vector>

#include "daemon/remote/ECLogin.h"
#include "daemon/remote/ECUpdateNotifier.h"
#include "daemon/remote/FileEncoderMap.h"
#include "daemon/remote/LoginGate.h"
#include "daemon/remote/ObjTagMap.h"
#include "daemon/remote/PortionSize.h"
#include "daemon/remote/RemoteServices.h"
#include "daemon/remote/RemoteTimes.h"
#include "daemon/remote/StrangerLog.h"
#include "daemon/runtime/LogFileReader.h"
#include "libs/common/LoopTimer.h"
#include "libs/common/RandomPool.h"
#include "libs/ec/cpp/ECVarkSocket.h"

class CECServerSocket;

/// What all connections share. It lives as long as the last one.
struct RemoteConnections {
	RemoteConnections(const RemoteServices& remoteServices, const RemoteTimes& waitingTimes)
	    : services(remoteServices), times(waitingTimes), gate(waitingTimes.pause),
	      notifier(remoteServices, waitingTimes.news)
	{
	}

	const uint64_t daemonRun = GetRandomUint64(); ///< tells this start of the daemon from all others
	RemoteServices services;
	RemoteTimes times;
	CLoginGate gate;
	CStrangerLog strangerLog;
	ECUpdateNotifier notifier;
	std::vector<CECServerSocket*> sockets; ///< those that live, the oldest first
	uint32_t searchNumber = 0;             ///< of the search that they share
};

/// One remote control that is connected: its login, and what its requests need to remember.
class CECServerSocket : public CECVarkSocket {
public:
	/// Joins the connections, which it leaves when it is lost.
	explicit CECServerSocket(std::shared_ptr<RemoteConnections> connections);

	[[nodiscard]] const RemoteServices& GetServices() const { return m_connections->services; }
	/// What this remote control has read of the log.
	[[nodiscard]] CLogFileReader& GetLogReader();
	void ResetLogReader();
	void FollowNewLog();

	[[nodiscard]] bool WantsNumbers() const { return m_login.WantsNumbers(); }
	/// All remote controls share one search, and it has another number each time that one begins.
	[[nodiscard]] uint32_t GetSearchNumber() const { return m_connections->searchNumber; }
	void CountSearch() { ++m_connections->searchNumber; }

	/// What it has been told, by kind of reply.
	struct Told {
		CObjTagMap objects; ///< that updates list
		CPortionSize portion;
		CFileEncoderMap fileStatus;
		CFileEncoderMap listedFileStatus; ///< by requests for whole lists
		CObjTagMap uploads;
		CObjTagMap searchResults;
	};
	[[nodiscard]] Told& GetTold() { return m_told; }

	[[nodiscard]] bool IsAuthorized() override { return m_login.GetState() == CECLogin::CONN_ESTABLISHED; }
	/// Who takes turns with others: a user of this machine, or else an address.
	[[nodiscard]] const wxString& GetCaller();
	/// Sends what the notifier has for it, as much as the connection takes at once.
	void PushUpdates();
	/// Closes the connection without a line in the log.
	void Kill();
	/// All other remote controls have to log in again, with the new password.
	void CloseOthers() const;

private:
	std::optional<CECPacket> OnPacketReceived(const CECPacket& request, uint32_t frameLength) override;
	void OnError() override { CloseConnection(); }
	void OnLost() override;
	void OnOutputDone() override { PushUpdates(); }
	void OnReplied(const CECPacket& reply, bool isQueued) override;
	void OnHandled(std::chrono::microseconds work) override;

	[[nodiscard]] wxIPV4address GetPeerPlace();
	CECPacket Authenticate(const CECPacket& request);
	std::optional<CECPacket> OnPassword(const CECPacket& request);
	void TryAgain();
	void AddLinks();
	CECPacket AddNextLink();
	void Leave();

	std::shared_ptr<RemoteConnections> m_connections;
	wxString m_caller;
	CECLogin m_login;
	CLoopTimer m_loginTimer{[this] { CloseConnection(); }};
	std::optional<CECPacket> m_password; ///< that has to wait until it is looked at
	CLoopTimer m_passwordTimer{[this] { TryAgain(); }};
	std::deque<CECTag> m_links; ///< of a request that is being answered
	CLoopTimer m_linkTimer{[this] { AddLinks(); }};
	CLoopTimer m_pushTimer{[this] { PushUpdates(); }};
	bool m_isPushing = false;
	CLoopTimer m_restTimer{[this] { ReleaseInput(); }}; ///< after dear work
	std::optional<CLogFileReader> m_logReader;          // from its first use on
	Told m_told;
	bool m_killed = false;
	bool m_isLost = false; ///< it lives on until its links are added
};
