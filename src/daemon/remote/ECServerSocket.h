#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <vector>

#include <wx/timer.h>

#include "daemon/remote/ECLogin.h"
#include "daemon/remote/RemoteServices.h"
#include "daemon/runtime/LogFileReader.h"
#include "libs/ec/cpp/ECVarkSocket.h"

class CECServerSocket;

/// What all connections share. It lives as long as the last one.
struct RemoteConnections {
	RemoteServices services;
	std::chrono::milliseconds loginTime;
	std::vector<CECServerSocket*> sockets = {}; ///< those that live, the oldest first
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

	[[nodiscard]] bool IsAuthorized() override { return m_login.GetState() == CECLogin::CONN_ESTABLISHED; }
	/// Closes the connection without a line in the log.
	void Kill();

private:
	class LoginTimer : public wxTimer {
	public:
		explicit LoginTimer(CECServerSocket& socket) : m_socket(socket) {}
		void Notify() override { m_socket.CloseConnection(); }

	private:
		CECServerSocket& m_socket;
	};

	std::optional<CECPacket> OnPacketReceived(const CECPacket& request, uint32_t frameLength) override;
	void OnError() override { CloseConnection(); }
	void OnLost() override;
	void OnOutputDone() override {}

	CECPacket Authenticate(const CECPacket& request);

	std::shared_ptr<RemoteConnections> m_connections;
	CECLogin m_login;
	LoginTimer m_loginTimer;
	std::optional<CLogFileReader> m_logReader; // from its first use on
	bool m_killed = false;
};
