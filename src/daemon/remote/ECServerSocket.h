#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "app/LoopTimer.h"
#include "daemon/remote/ECLogin.h"
#include "daemon/remote/FileEncoderMap.h"
#include "daemon/remote/LoginGate.h"
#include "daemon/remote/ObjTagMap.h"
#include "daemon/remote/RemoteServices.h"
#include "daemon/remote/RemoteTimes.h"
#include "daemon/remote/StrangerLog.h"
#include "daemon/runtime/LogFileReader.h"
#include "libs/ec/cpp/ECVarkSocket.h"

class CECServerSocket;

/// What all connections share. It lives as long as the last one.
struct RemoteConnections {
	RemoteConnections(const RemoteServices& remoteServices, const RemoteTimes& waitingTimes)
	    : services(remoteServices), times(waitingTimes), gate(waitingTimes.pause)
	{
	}

	RemoteServices services;
	RemoteTimes times;
	CLoginGate gate;
	CStrangerLog strangerLog;
	std::vector<CECServerSocket*> sockets; ///< those that live, the oldest first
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
	[[nodiscard]] CFileEncoderMap& GetFileEncoders() { return m_fileEncoders; }
	/// What updates have told it of the objects that they list.
	[[nodiscard]] CObjTagMap& GetKnownObjects() { return m_knownObjects; }
	/// What it knows of those who have an upload slot.
	[[nodiscard]] CObjTagMap& GetKnownUploads() { return m_knownUploads; }
	/// What it knows of search results.
	[[nodiscard]] CObjTagMap& GetKnownResults() { return m_knownResults; }

	[[nodiscard]] bool IsAuthorized() override { return m_login.GetState() == CECLogin::CONN_ESTABLISHED; }
	[[nodiscard]] wxString GetPeerAddress();
	/// Closes the connection without a line in the log.
	void Kill();

private:
	std::optional<CECPacket> OnPacketReceived(const CECPacket& request, uint32_t frameLength) override;
	void OnError() override { CloseConnection(); }
	void OnLost() override;
	void OnOutputDone() override {}
	void OnReplied(bool isQueued) override;

	CECPacket Authenticate(const CECPacket& request);
	bool CheckPassword(const CECPacket& request);
	void AnswerPassword();

	std::shared_ptr<RemoteConnections> m_connections;
	CECLogin m_login;
	CLoopTimer m_loginTimer{[this] { CloseConnection(); }};
	std::optional<CECPacket> m_passwordReply;
	CLoopTimer m_refusalTimer{[this] { AnswerPassword(); }};
	std::optional<CLogFileReader> m_logReader; // from its first use on
	CObjTagMap m_knownObjects;
	CObjTagMap m_knownUploads;
	CObjTagMap m_knownResults;
	CFileEncoderMap m_fileEncoders;
	bool m_killed = false;
};
