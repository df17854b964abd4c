#include "router/Bridge.h"

#include <algorithm>
#include <utility>

using std::chrono::milliseconds;
using Role = Client::Role;

namespace {

constexpr std::size_t MAX_LINE = 8192;
constexpr std::size_t MAX_DATAGRAM = 65535;
constexpr std::size_t MAX_UNREAD = MAX_LINE + MAX_DATAGRAM;
constexpr std::size_t MAX_UNSENT = 1024UL * 1024; // datagrams beyond that are lost, as on any network
constexpr std::size_t MAX_CALLERS = 128;
constexpr milliseconds MAX_CALL_TIME{15'000};
constexpr std::size_t MAX_COMMANDS = 1000;

bool TakesCommands(const Client& client)
{
	return client.role == Role::Greeting || client.role == Role::Commands;
}

} // namespace

bool Bridge::WantsInput(const Client& client) const
{
	if (client.role == Role::Stream) {
		return client.peer->GetUnsent() == 0;
	}
	return client.input.Size() < MAX_UNREAD;
}

void Bridge::OnInput(Client& client, std::string_view bytes)
{
	if (client.role == Role::Stream) {
		m_loop.Write(*client.peer, bytes);
	} else if (client.role != Role::Leaving) {
		client.input.Add(bytes);
		HandleCommands(client);
	}
}

void Bridge::OnInputEnded(Client& client)
{
	if (client.role == Role::Stream) {
		m_loop.EndWriting(*client.peer);
	} else {
		Leave(client);
	}
}

void Bridge::OnSent(Client& client)
{
	if (client.peer && client.peer->CanRead()) {
		m_loop.Schedule(*client.peer);
	}
	HandleCommands(client); // some may have waited for their answers to have room
}

void Bridge::OnClosed(Client& client)
{
	Client* peer = client.peer;
	Leave(client);
	if (peer) {
		Leave(*peer);
	}
}

/// Whatever the client was part of goes on without it. It still gets what was written to it.
void Bridge::Leave(Client& client)
{
	client.role = Role::Leaving;
	client.peer = nullptr;
	for (const std::unique_ptr<Session>& session : m_sessions) {
		std::erase(session->callers, &client);
		std::erase(session->accepters, &client);
	}
	if (Session* session = std::exchange(client.session, nullptr); session && session->owner == &client) {
		Drop(*session);
	}
	m_loop.EndWriting(client);
}

void Bridge::HandleCommands(Client& client)
{
	while (TakesCommands(client) && !client.isBusy && client.GetUnsent() < MAX_UNSENT) {
		const std::optional<Command> command = TakeCommand(client);
		if (!command) {
			return;
		}
		Obey(client, *command);
	}
}

std::optional<Command> Bridge::TakeCommand(Client& client)
{
	const std::string_view bytes = client.input.View();
	const std::size_t lineEnd = bytes.find('\n');
	if (std::min(lineEnd, bytes.size()) > MAX_LINE) {
		m_loop.Close(client);
		return std::nullopt;
	}
	if (lineEnd == bytes.npos) {
		return std::nullopt;
	}
	const std::string line(bytes.substr(0, lineEnd));
	Command command = ReadCommand(line);
	if (command.name == "DATAGRAM SEND") {
		const std::optional<std::size_t> size = command.GetNumber("SIZE");
		if (!size || *size > MAX_DATAGRAM) { // where the next command begins is anybody's guess
			m_loop.Close(client);
			return std::nullopt;
		}
		command.payload = bytes.substr(lineEnd + 1, *size);
		if (command.payload.size() < *size) {
			return std::nullopt;
		}
	}
	client.input.Drop(lineEnd + 1 + command.payload.size());
	m_commands.push_back(line);
	if (m_commands.size() > MAX_COMMANDS) {
		m_commands.pop_front();
	}
	return command;
}

void Bridge::Obey(Client& client, const Command& command)
{
	const auto fault = m_answers.find(command.name);
	if (fault == m_answers.end() || fault->second.delay == milliseconds(0)) {
		Execute(client, command);
		return;
	}
	client.isBusy = true;
	m_loop.After(fault->second.delay, [this, command, waiting = client.weak_from_this()] {
		const std::shared_ptr<Client> found = waiting.lock();
		if (found && TakesCommands(*found)) {
			found->isBusy = false;
			Execute(*found, command);
			HandleCommands(*found);
		}
	});
}

void Bridge::Execute(Client& client, const Command& command)
{
	using Handler = void (Bridge::*)(Client&, const Command&);
	static const std::map<std::string, Handler> HANDLERS = {
	    {"HELLO VERSION", &Bridge::OnHello},
	    {"DEST GENERATE", &Bridge::OnDestGenerate},
	    {"SESSION CREATE", &Bridge::OnSessionCreate},
	    {"NAMING LOOKUP", &Bridge::OnNamingLookup},
	    {"STREAM CONNECT", &Bridge::OnStreamConnect},
	    {"STREAM ACCEPT", &Bridge::OnStreamAccept},
	    {"DATAGRAM SEND", &Bridge::OnDatagramSend},
	};
	const auto handler = HANDLERS.find(command.name);
	const bool isGreeting = command.name == "HELLO VERSION";
	if (handler == HANDLERS.end() || isGreeting != (client.role == Role::Greeting)) {
		m_loop.Close(client);
		return;
	}
	client.role = Role::Commands;

	const auto fault = m_answers.find(command.name);
	client.isAnswerHeld = fault != m_answers.end() && fault->second.withNext;
	if (fault == m_answers.end() || !fault->second.line) {
		(this->*handler->second)(client, command);
	} else if (!fault->second.line->empty()) {
		Answer(client, *fault->second.line);
		if (command.name.starts_with("STREAM")) {
			Leave(client);
		}
	}
}

void Bridge::Answer(Client& client, const std::string& line)
{
	if (std::exchange(client.isAnswerHeld, false)) {
		client.WriteWithNext(line + "\n");
	} else {
		m_loop.Write(client, line + "\n");
	}
}

void Bridge::RefuseStream(Client& client, const std::string& result)
{
	Answer(client, "STREAM STATUS RESULT=" + result);
	Leave(client);
}

void Bridge::OnHello(Client& client, const Command& command)
{
	const std::string highest = command.Get("MAX");
	const bool canTalk = command.Get("MIN") <= "3.0" && (highest.empty() || highest >= "3.0");
	Answer(client, canTalk ? "HELLO REPLY RESULT=OK VERSION=3.0" : "HELLO REPLY RESULT=NOVERSION");
	if (!canTalk) {
		Leave(client);
	}
}

void Bridge::OnDestGenerate(Client& client, const Command&)
{
	const KeyPair keys = MakeKeys();
	Answer(client, "DEST REPLY PUB=" + keys.destination + " PRIV=" + keys.privateKey);
}

void Bridge::OnSessionCreate(Client& client, const Command& command)
{
	const std::string id = command.Get("ID");
	const std::string style = command.Get("STYLE");
	const std::string key = command.Get("DESTINATION");
	const std::optional<KeyPair> keys = key == "TRANSIENT" ? MakeKeys() : ReadKeys(key);
	if (client.session || id.empty() || (style != "STREAM" && style != "DATAGRAM")) {
		Answer(client, "SESSION STATUS RESULT=I2P_ERROR MESSAGE=\"bad session request\"");
	} else if (!keys) {
		Answer(client, "SESSION STATUS RESULT=INVALID_KEY");
	} else if (FindSession(id)) {
		Answer(client, "SESSION STATUS RESULT=DUPLICATED_ID");
	} else if (FindDestination(keys->destination)) {
		Answer(client, "SESSION STATUS RESULT=DUPLICATED_DEST");
	} else {
		m_sessions.push_back(std::make_unique<Session>(Session{id, style, *keys, &client, {}, {}}));
		client.session = m_sessions.back().get();
		Answer(client, "SESSION STATUS RESULT=OK DESTINATION=" + keys->privateKey);
	}
}

void Bridge::OnNamingLookup(Client& client, const Command& command)
{
	const std::string name = command.Get("NAME");
	std::string destination;
	if (name == "ME") {
		destination = client.session ? client.session->keys.destination : "";
	} else if (const auto known = m_names.find(name); known != m_names.end()) {
		destination = known->second;
	} else if (IsDestination(name)) {
		destination = name;
	}
	Answer(client, destination.empty() ? "NAMING REPLY RESULT=KEY_NOT_FOUND NAME=" + name
	                                   : "NAMING REPLY RESULT=OK NAME=" + name + " VALUE=" + destination);
}

void Bridge::OnStreamConnect(Client& client, const Command& command)
{
	Session* own = FindSession(command.Get("ID"));
	Session* target = FindDestination(command.Get("DESTINATION"));
	if (!own || own->style != "STREAM" || client.session) {
		RefuseStream(client, "INVALID_ID");
	} else if (!IsDestination(command.Get("DESTINATION"))) {
		RefuseStream(client, "INVALID_KEY");
	} else if (!target || target->style != "STREAM" || target->callers.size() >= MAX_CALLERS) {
		RefuseStream(client, "CANT_REACH_PEER");
	} else {
		client.role = Role::Caller;
		client.session = own;
		target->callers.push_back(&client);
		Join(*target);
		m_loop.After(MAX_CALL_TIME, [this, waiting = client.weak_from_this()] {
			const std::shared_ptr<Client> found = waiting.lock();
			if (found && found->role == Role::Caller) {
				RefuseStream(*found, "TIMEOUT");
			}
		});
	}
}

void Bridge::OnStreamAccept(Client& client, const Command& command)
{
	Session* session = FindSession(command.Get("ID"));
	if (!session || session->style != "STREAM" || client.session) {
		RefuseStream(client, "INVALID_ID");
		return;
	}
	client.role = Role::Accepter;
	client.session = session;
	Answer(client, "STREAM STATUS RESULT=OK");
	session->accepters.push_back(&client);
	Join(*session);
}

void Bridge::Join(Session& session)
{
	while (!session.callers.empty() && !session.accepters.empty()) {
		Client& caller = *session.callers.front();
		Client& accepter = *session.accepters.front();
		session.callers.pop_front();
		session.accepters.pop_front();
		Join(caller, accepter);
	}
}

void Bridge::Join(Client& caller, Client& accepter)
{
	m_loop.Write(accepter, caller.session->keys.destination + "\n");
	Answer(caller, "STREAM STATUS RESULT=OK");
	for (const auto& [from, to] : {std::pair(&caller, &accepter), std::pair(&accepter, &caller)}) {
		from->role = Role::Stream;
		from->peer = to;
		m_loop.Schedule(*from);
		if (!from->input.IsEmpty()) { // sent before it was asked to
			m_loop.Write(*to, from->input.View());
			from->input = {};
		}
	}
}

void Bridge::OnDatagramSend(Client& client, const Command& command)
{
	const Session* target = FindDestination(command.Get("DESTINATION"));
	const bool canArrive = client.session && client.session->style == "DATAGRAM" && target &&
	                       target->style == "DATAGRAM" && target->owner->GetUnsent() < MAX_UNSENT;
	if (canArrive && !command.payload.empty()) {
		m_loop.Write(*target->owner, "DATAGRAM RECEIVED DESTINATION=" + client.session->keys.destination +
		                                 " SIZE=" + std::to_string(command.payload.size()) + "\n" +
		                                 command.payload);
	}
}

Session* Bridge::FindSession(const std::string& id) const
{
	const auto found = std::ranges::find_if(
	    m_sessions, [&](const std::unique_ptr<Session>& session) { return session->id == id; });
	return found == m_sessions.end() ? nullptr : found->get();
}

Session* Bridge::FindDestination(const std::string& destination) const
{
	const auto found = std::ranges::find_if(m_sessions,
	    [&](const std::unique_ptr<Session>& session) { return session->keys.destination == destination; });
	return found == m_sessions.end() ? nullptr : found->get();
}

/// Every connection that belongs to the session is cut.
void Bridge::Drop(Session& session)
{
	const auto found = std::ranges::find_if(
	    m_sessions, [&](const std::unique_ptr<Session>& candidate) { return candidate.get() == &session; });
	const std::unique_ptr<Session> dropped = std::move(*found);
	m_sessions.erase(found);
	for (Client* caller : dropped->callers) {
		if (caller->session != &session) {
			RefuseStream(*caller, "CANT_REACH_PEER");
		}
	}
	for (const std::shared_ptr<Client>& client : m_loop.GetClients()) {
		if (client->session == &session) {
			client->session = nullptr;
			m_loop.Close(*client);
		}
	}
}

std::vector<RouterSession> Bridge::GetSessions() const
{
	std::vector<RouterSession> sessions;
	for (const std::unique_ptr<Session>& session : m_sessions) {
		sessions.push_back({session->id, session->style, session->keys.destination});
	}
	return sessions;
}

void Bridge::DropSession(const std::string& id)
{
	if (Session* session = FindSession(id)) {
		Drop(*session);
	}
}

void Bridge::Restart()
{
	for (const std::shared_ptr<Client>& client : m_loop.GetClients()) {
		m_loop.Close(*client);
	}
}

std::vector<std::string> Bridge::TakeCommands()
{
	const std::deque<std::string> commands = std::exchange(m_commands, {});
	return {commands.begin(), commands.end()};
}
