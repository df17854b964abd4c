#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "data/Packet.h"
#include "libs/i2p/SocketPointer.h"

class CI2PAddress;
class CServer;
class CServerSocket;
struct Servers;

/// Our connection to one server: finds one that takes us, and goes to the next when it is lost. Main thread
/// only.
class CServerConnect {
public:
	/// A server that has not taken us by then is dead.
	static constexpr std::chrono::seconds PATIENCE{90};
	/// A second server is tried beside one that takes so long.
	static constexpr std::chrono::seconds HEAD_START{10};
	/// A server that drops us earlier has failed. Each time it must keep us so much longer.
	static constexpr std::chrono::minutes SHORTEST_STAY{1};
	/// After all have failed; longer when they are many.
	static constexpr std::chrono::seconds RETRY_DELAY{30};
	static constexpr std::chrono::seconds LONGEST_RETRY_DELAY{120};

	explicit CServerConnect(Servers& servers);
	~CServerConnect();
	CServerConnect(const CServerConnect&) = delete;
	CServerConnect& operator=(const CServerConnect&) = delete;

	/// Call it with every tick of the core timer.
	void Process();

	// Until there is an I2P network and the IP filter is ready, both wait for them.
	/// Leaves the present server, and tries all servers until one takes us.
	void ConnectToAnyServer();
	/// Only this one.
	void ConnectToServer(CServer& server);
	/// The network or the filter has become ready.
	void GoOn();
	/// The network is lost, or left for a moment: all goes on where it was once it is back.
	void ComeBackLater();
	/// Whoever tries to reach it gives up, or goes on with the next one at the next Process.
	void OnServerRemoved(const CServer& server);
	/// Also ends the attempts to connect. False when there was no connection.
	bool Disconnect();

	[[nodiscard]] bool IsConnected() const { return m_current != nullptr; }
	/// Also before and between attempts.
	[[nodiscard]] bool IsConnecting() const { return !m_attempts.empty() || m_nextTry || m_whenReady; }
	/// Null while there is no connection.
	[[nodiscard]] CServer* GetCurrentServer() const;
	/// Under which others know it; not valid while there is no connection.
	[[nodiscard]] const CI2PAddress& GetServerDest() const;
	[[nodiscard]] bool IsConnectedObfuscated() const;

	/// To the server that we are connected to; dropped while there is none.
	void SendPacket(const CPacket& packet);
	/// It hasn't answered a question for too long. When it has said nothing else either it has forgotten us,
	/// as happens while this machine sleeps: the router would need many minutes to notice. Returns whether we
	/// have left it for that.
	bool OnAnswerOverdue(std::chrono::milliseconds askedAt);

	// What the sockets tell.
	/// The stream stands: time to log in.
	void OnStreamOpen(CServerSocket& socket);
	/// The server has answered our login, or gives us another id.
	/// @param clientId 0 when it has not made up its mind
	void OnLoginAnswer(CServerSocket& socket, uint32_t clientId);
	/// The stream is lost, or never came about.
	void ConnectionFailed(CServerSocket& socket);

private:
	struct Attempt {
		SocketPointer<CServerSocket> socket;
		std::chrono::milliseconds startedAt;
	};
	/// Where the user was, or wants to be.
	struct Place {
		std::shared_ptr<CServer> server; ///< null for nowhere
		bool mayTryOthers = false;       ///< when it doesn't take us
		std::chrono::milliseconds lostAt{0};
	};

	[[nodiscard]] bool MustWait(std::function<void()> connect);
	void GoTo(const Place& place);
	[[nodiscard]] Place GetPlace() const;
	void TryAnotherConnectionRequest();
	[[nodiscard]] CServer* GetNextServer(bool obfuscatedOnly);
	void OnPassEnd();
	void BeginAnewAfter(std::chrono::seconds pause);
	void StartAttempt(CServer& server, bool mayHide);
	void OnNoNetwork();
	[[nodiscard]] SocketPointer<CServerSocket> TakeAttempt(const CServerSocket& socket);
	void StopConnectionTry();
	void ConnectionEstablished(CServerSocket& socket);
	void ConnectionLost();
	void TellState();
	/// @param hasSlept the machine, until now
	void KeepConnectionAlive(bool hasSlept);
	[[nodiscard]] bool HasLeftPing() const;

	Servers& m_servers;
	std::function<void()> m_whenReady; ///< what the user wants; empty for nothing
	Place m_goal;                      ///< no server while any will do
	bool m_tryObfuscated = false;      ///< the pass over the list is for servers that take hidden streams
	std::vector<Attempt> m_attempts;
	std::optional<std::chrono::milliseconds> m_nextTry; ///< only while there is no attempt
	SocketPointer<CServerSocket> m_current;
	std::chrono::milliseconds m_connectedAt{0};
	std::chrono::milliseconds m_lastProcess{0};
	Place m_lostPlace; ///< the latest, until the user wants something else
};
