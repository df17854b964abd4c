#pragma once

#include <chrono>
#include <deque>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "router/Command.h"
#include "router/Keys.h"
#include "router/Loop.h"
#include "router/Router.h"

/// A destination that is open for streams or datagrams, for as long as the connection that asked for it.
struct Session {
	std::string id;
	std::string style;
	KeyPair keys;
	Client* owner = nullptr;
	std::deque<Client*> accepters = {}; ///< wait for a caller
	std::deque<Client*> callers = {};   ///< wait for an accepter
	std::set<std::string> peers = {};   ///< a datagram was sent to them
	unsigned number = 0;                ///< tells sessions apart that have the same key
	struct Way {
		unsigned session = 0; ///< its number
		std::chrono::milliseconds since{};
	};
	std::map<std::string, Way> ways = {}; ///< by destination
	bool isDead = false;                  ///< nobody reaches it, and its owner isn't told
};

/// The server's side of SAM 3.0: sessions, names, streams between two clients, datagrams.
class Bridge : public ClientHandler {
public:
	explicit Bridge(Loop& loop, const RouterManners& manners = {}) : m_loop(loop), m_manners(manners) {}

	[[nodiscard]] bool WantsInput(const Client& client) const override;
	void OnInput(Client& client, std::string_view bytes) override;
	void OnInputEnded(Client& client) override;
	void OnSent(Client& client) override;
	void OnClosed(Client& client) override;
	void OnDatagram(std::string_view bytes) override;

	void SetFaults(const RouterFaults& faults) { m_faults = faults; }
	void AddName(const std::string& name, const std::string& destination) { m_names[name] = destination; }
	[[nodiscard]] std::vector<RouterSession> GetSessions() const;
	void DropSession(const std::string& id);
	void Restart();
	[[nodiscard]] std::vector<std::string> TakeCommands();

private:
	void HandleCommands(Client& client);
	/// Takes the next whole command off the client's input.
	[[nodiscard]] std::optional<Command> TakeCommand(Client& client);
	void Obey(Client& client, const Command& command);
	void Execute(Client& client, const Command& command);
	void Answer(Client& client, const std::string& line);
	/// The answer, and the end of the connection.
	void Refuse(Client& client, const std::string& answer);
	void Leave(Client& client);
	void TellEnd(Client& peer, unsigned session);

	void OnHello(Client& client, const Command& command);
	void OnDestGenerate(Client& client, const Command& command);
	void OnSessionCreate(Client& client, const Command& command);
	void OnNamingLookup(Client& client, const Command& command);
	void OnStreamConnect(Client& client, const Command& command);
	void OnStreamAccept(Client& client, const Command& command);
	void OnDatagramSend(Client& client, const Command& command);

	[[nodiscard]] Session* FindSession(const std::string& id) const;
	[[nodiscard]] bool IsInUse(const std::string& destination) const;
	[[nodiscard]] Session* FindDestination(const std::string& destination, const std::string& style) const;
	[[nodiscard]] Session* FindPeer(Session& from, const std::string& destination);
	static void Learn(Session& session, const Session& peer);
	void SendDatagram(Session& from, const std::string& to, std::string_view payload);
	void Drop(Session& session);
	void EndDestinationLater(const std::string& destination);
	void Join(Session& session);
	void Join(Client& caller, Client& accepter);

	Loop& m_loop;
	RouterManners m_manners;
	RouterFaults m_faults;
	std::map<std::string, std::string> m_names;
	std::vector<std::unique_ptr<Session>> m_sessions;
	std::set<std::string> m_destinations; ///< all that there ever were
	unsigned m_starts = 0;
	unsigned m_sessionCount = 0;
	std::deque<std::string> m_commands;
};
