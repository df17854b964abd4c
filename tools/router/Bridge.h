#pragma once

#include <deque>
#include <map>
#include <memory>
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
	std::deque<Client*> accepters; ///< wait for a caller
	std::deque<Client*> callers;   ///< wait for an accepter
};

/// The server's side of SAM 3.0: sessions, names, streams between two clients, datagrams.
class Bridge : public ClientHandler {
public:
	explicit Bridge(Loop& loop) : m_loop(loop) {}

	[[nodiscard]] bool WantsInput(const Client& client) const override;
	void OnInput(Client& client, std::string_view bytes) override;
	void OnInputEnded(Client& client) override;
	void OnSent(Client& client) override;
	void OnClosed(Client& client) override;

	void SetAnswers(const std::map<std::string, RouterAnswer>& answers) { m_answers = answers; }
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
	void RefuseStream(Client& client, const std::string& result);
	void Leave(Client& client);

	void OnHello(Client& client, const Command& command);
	void OnDestGenerate(Client& client, const Command& command);
	void OnSessionCreate(Client& client, const Command& command);
	void OnNamingLookup(Client& client, const Command& command);
	void OnStreamConnect(Client& client, const Command& command);
	void OnStreamAccept(Client& client, const Command& command);
	void OnDatagramSend(Client& client, const Command& command);

	[[nodiscard]] Session* FindSession(const std::string& id) const;
	[[nodiscard]] Session* FindDestination(const std::string& destination) const;
	void Drop(Session& session);
	void Join(Session& session);
	void Join(Client& caller, Client& accepter);

	Loop& m_loop;
	std::map<std::string, RouterAnswer> m_answers;
	std::map<std::string, std::string> m_names;
	std::vector<std::unique_ptr<Session>> m_sessions;
	std::deque<std::string> m_commands;
};
