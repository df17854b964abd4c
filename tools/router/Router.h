#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

/// How the router treats one command.
struct RouterAnswer {
	std::optional<std::string> line = {}; ///< said instead of doing what was asked; "" says nothing at all
	std::chrono::milliseconds delay = {}; ///< before the answer
	/// The answer waits for the next bytes to that client and leaves in one segment with them.
	bool withNext = false;
	bool staysOpen = false; ///< behind the line for a stream the connection ends, unless this is set
};

/// What the router does badly on purpose. The default is a router without faults.
struct RouterFaults {
	std::map<std::string, RouterAnswer> answers = {}; ///< by the command's first two words: "STREAM CONNECT"
	std::size_t pieceSize = 0;      ///< clients get at most so many bytes at once, then a pause; 0: no limit
	uint64_t bytesPerSecond = 0;    ///< to each client; 0: no limit
	bool hasNoDatagramPort = false; ///< what comes there is lost
};

/// How routers treat their clients, as i2pd was seen to do it.
struct RouterManners {
	/// A destination dies so long after one of its sessions was closed. A session that has been opened with
	/// the same key meanwhile looks alive and reaches nobody any more. 0: closed sessions do no harm.
	std::chrono::milliseconds keyEnd = std::chrono::seconds(5);
	/// A stream to a peer who has gone opens all the same, and ends after so long without a word.
	std::chrono::milliseconds callEnd = std::chrono::seconds(99);
	/// When a session ends, the other ends of its streams stay open and silent for so long. Real routers take
	/// eight to ten minutes. 0: they end at once.
	std::chrono::milliseconds silence{0};
	/// So long a session looks for a peer where he was, although he has opened a new session with the same
	/// key since. It finds him sooner when he calls, or sends a datagram.
	std::chrono::milliseconds wayEnd = std::chrono::minutes(10);
	/// The first datagram to each peer is lost, unless he has sent one himself. Over a session's connection
	/// the router takes one command at each read. A datagram must be whole there, or else none is taken any
	/// more.
	bool losesDatagrams = true;
	/// Nobody gets what he sends to himself.
	bool refusesLoopback = false;
	/// A key serves one session at a time.
	bool refusesUsedKeys = false;
};

/// Forgives what real routers punish.
inline constexpr RouterManners KIND_MANNERS{.keyEnd = {}, .wayEnd = {}, .losesDatagrams = false};

/// As the other common router treats its clients, the one in Java.
inline constexpr RouterManners JAVA_MANNERS{
    .keyEnd = {}, .wayEnd = {}, .losesDatagrams = false, .refusesLoopback = true, .refusesUsedKeys = true};

struct RouterSession {
	std::string id;
	std::string style;       ///< "STREAM" or "DATAGRAM"
	std::string destination; ///< the public one, 516 characters
};

/// A stand-in for an I2P router with its SAM v3 bridge: its clients on this machine reach each other and
/// nobody else. It works on a thread of its own and may be called from any thread; a call returns when it is
/// done.
class Router {
public:
	/// Port 0 takes a free one. Datagrams are taken on the port before it. Throws std::system_error when one
	/// of them is taken.
	explicit Router(uint16_t port = 0, const RouterManners& manners = {});
	~Router();
	Router(const Router&) = delete;
	Router& operator=(const Router&) = delete;

	[[nodiscard]] uint16_t GetPort() const;

	/// Holds for commands and bytes that come from now on.
	void SetFaults(const RouterFaults& faults);
	/// From now on clients can look the name up; other names are not known.
	void AddName(const std::string& name, const std::string& destination);
	[[nodiscard]] std::vector<RouterSession> GetSessions() const;
	/// Cuts the session's connection and its streams.
	void DropSession(const std::string& id);
	/// Cuts every connection and forgets everything, as a router does that starts anew. Listens all the time.
	void Restart();
	/// The lines that clients sent since the last call, without their payloads; at most the newest 1000.
	[[nodiscard]] std::vector<std::string> TakeCommands();

private:
	struct Machine;
	std::unique_ptr<Machine> m_machine;
};
