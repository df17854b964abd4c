#include "router/Bridge.h"

#include <algorithm>
#include <sstream>
#include <utility>

#include "libs/platform/Clock.h"

using std::chrono::milliseconds;
using Role = Client::Role;

namespace {

constexpr std::size_t MAX_LINE = 8192;
constexpr std::size_t MAX_DATAGRAM = 65535;
constexpr std::size_t MAX_UNREAD = MAX_LINE + MAX_DATAGRAM;
constexpr std::size_t MAX_UNSENT = 1024UL * 1024; // datagrams beyond that are lost, as on any network
constexpr milliseconds MAX_CALL_TIME{10'000};     // of a caller whom nobody accepts
constexpr milliseconds MOMENT{300};
// Where datagrams are lost:
constexpr std::size_t MAX_COMMAND = 8192; // a line with its datagram
constexpr std::size_t MAX_ARRIVING = 7634;
constexpr std::size_t MAX_COMMANDS = 1000;

/// What a client without a session is told of itself. It is longer than the destinations of sessions.
const std::string OWN_DESTINATION(524, 'R');

bool TakesCommands(const Client& client)
{
	return (client.role == Role::Greeting || client.role == Role::Commands) && !client.isDeaf;
}

} // namespace

bool Bridge::WantsInput(const Client& client) const
{
	if (client.role == Role::Stream) {
		return client.peer != nullptr ? client.peer->GetUnsent() == 0 : client.input.Size() < MAX_UNREAD;
	}
	return client.input.Size() < MAX_UNREAD;
}

void Bridge::OnInput(Client& client, std::string_view bytes)
{
	if (client.role == Role::Stream && client.peer != nullptr) {
		m_loop.Write(*client.peer, bytes);
	} else if (client.role == Role::Stream) {
		client.input.Add(bytes); // on its way to nowhere
	} else if (client.role != Role::Leaving && !client.isDeaf) {
		client.input.Add(bytes);
		client.hasNewInput = true;
		HandleCommands(client);
	}
}

/// A client that sends no more gets no more either.
void Bridge::OnInputEnded(Client& client)
{
	OnClosed(client);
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
	const unsigned session = client.session != nullptr ? client.session->number : 0;
	Leave(client);
	if (peer && m_manners.silence == milliseconds(0)) {
		Leave(*peer);
	} else if (peer) {
		peer->peer = nullptr;
		TellEnd(*peer, session);
	}
}

/// Whoever loses his session at the same moment tells nobody.
void Bridge::TellEnd(Client& peer, unsigned session)
{
	const auto leave = [this, waiting = peer.weak_from_this()] {
		if (const std::shared_ptr<Client> found = waiting.lock(); found && found->role == Role::Stream) {
			Leave(*found);
		}
	};
	m_loop.After(MOMENT, [this, session, leave] {
		const bool isThere = std::ranges::any_of(m_sessions,
		    [&](const std::unique_ptr<Session>& candidate) { return candidate->number == session; });
		m_loop.After(isThere ? milliseconds(0) : m_manners.silence, leave);
	});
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
		if (m_manners.losesDatagrams && !std::exchange(client.hasNewInput, false)) {
			return std::nullopt;
		}
		command.payload = bytes.substr(lineEnd + 1, *size);
		const bool isWhole = command.payload.size() == *size;
		client.isDeaf = m_manners.losesDatagrams && (!isWhole || lineEnd + 1 + *size > MAX_COMMAND);
		if (!isWhole || client.isDeaf) {
			return std::nullopt;
		}
	}
	const bool forgetsRest =
	    m_manners.losesDatagrams && client.session != nullptr && command.name != "DATAGRAM SEND";
	client.input.Drop(forgetsRest ? client.input.Size() : lineEnd + 1 + command.payload.size());
	m_commands.push_back(line);
	if (m_commands.size() > MAX_COMMANDS) {
		m_commands.pop_front();
	}
	return command;
}

void Bridge::Obey(Client& client, const Command& command)
{
	const auto fault = m_faults.answers.find(command.name);
	if (fault == m_faults.answers.end() || fault->second.delay == milliseconds(0)) {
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

	const auto fault = m_faults.answers.find(command.name);
	client.isAnswerHeld = fault != m_faults.answers.end() && fault->second.withNext;
	if (fault == m_faults.answers.end() || !fault->second.line) {
		(this->*handler->second)(client, command);
	} else if (!fault->second.line->empty()) {
		Answer(client, *fault->second.line);
		if (command.name.starts_with("STREAM") && !fault->second.staysOpen) {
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

void Bridge::Refuse(Client& client, const std::string& answer)
{
	Answer(client, answer);
	Leave(client);
}

/// The lowest version that the client speaks too.
void Bridge::OnHello(Client& client, const Command& command)
{
	const std::string lowest = std::max<std::string>(command.Get("MIN"), "3.0");
	const std::string highest = command.Get("MAX");
	if (lowest > "3.3" || (!highest.empty() && highest < lowest)) {
		Refuse(client, "HELLO REPLY RESULT=NOVERSION");
	} else {
		Answer(client, "HELLO REPLY RESULT=OK VERSION=" + lowest);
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
		Refuse(client, "SESSION STATUS RESULT=I2P_ERROR MESSAGE=\"bad session request\"");
	} else if (!keys) {
		Refuse(client, "SESSION STATUS RESULT=INVALID_KEY");
	} else if (FindSession(id)) {
		Refuse(client, "SESSION STATUS RESULT=DUPLICATED_ID");
	} else if (m_manners.refusesUsedKeys && IsInUse(keys->destination)) {
		Refuse(client, "SESSION STATUS RESULT=DUPLICATED_DEST");
	} else {
		m_sessions.push_back(std::make_unique<Session>(Session{id, style, *keys, &client}));
		m_destinations.insert(keys->destination);
		client.session = m_sessions.back().get();
		client.session->number = ++m_sessionCount;
		Answer(client, "SESSION STATUS RESULT=OK DESTINATION=" + keys->privateKey);
	}
}

void Bridge::OnNamingLookup(Client& client, const Command& command)
{
	const std::string name = command.Get("NAME");
	std::string destination;
	if (name == "ME") {
		destination = client.session ? client.session->keys.destination : OWN_DESTINATION;
	} else if (const auto known = m_names.find(name); known != m_names.end()) {
		destination = known->second;
	} else if (IsDestination(name)) {
		destination = name;
	}
	Answer(client, destination.empty() ? "NAMING REPLY RESULT=INVALID_KEY NAME=" + name
	                                   : "NAMING REPLY RESULT=OK NAME=" + name + " VALUE=" + destination);
}

/// The answer doesn't tell whether anybody is there.
void Bridge::OnStreamConnect(Client& client, const Command& command)
{
	const std::string destination = command.Get("DESTINATION");
	Session* own = FindSession(command.Get("ID"));
	if (!own || own->style != "STREAM" || own->isDead || client.session) {
		Refuse(client, "STREAM STATUS RESULT=INVALID_ID");
	} else if (!IsDestination(destination)) {
		Refuse(client, "STREAM STATUS RESULT=INVALID_KEY");
	} else if (!m_destinations.contains(destination)) {
		Refuse(client, "STREAM STATUS RESULT=CANT_REACH_PEER");
	} else {
		client.role = Role::Caller;
		client.session = own;
		Answer(client, "STREAM STATUS RESULT=OK");
		Session* target = FindPeer(*own, destination);
		if (target) {
			target->callers.push_back(&client);
			Join(*target);
		}
		m_loop.After(target ? MAX_CALL_TIME : m_manners.callEnd, [this, waiting = client.weak_from_this()] {
			const std::shared_ptr<Client> found = waiting.lock();
			if (found && found->role == Role::Caller) {
				Leave(*found);
			}
		});
	}
}

void Bridge::OnStreamAccept(Client& client, const Command& command)
{
	Session* session = FindSession(command.Get("ID"));
	if (!session || session->style != "STREAM" || client.session) {
		Refuse(client, "STREAM STATUS RESULT=INVALID_ID");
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
	Learn(*accepter.session, *caller.session);
	m_loop.Write(accepter, caller.session->keys.destination + "\n");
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
	if (client.session) {
		SendDatagram(*client.session, command.Get("DESTINATION"), command.payload);
	}
}

/// A line "3.0 ID DESTINATION", then the payload.
void Bridge::OnDatagram(std::string_view bytes)
{
	const std::size_t lineEnd = std::min(bytes.find('\n'), bytes.size());
	std::istringstream line{std::string(bytes.substr(0, lineEnd))};
	std::string version;
	std::string id;
	std::string destination;
	line >> version >> id >> destination;
	Session* from = FindSession(id);
	if (from && version.starts_with("3.") && lineEnd < bytes.size() && !m_faults.hasNoDatagramPort) {
		SendDatagram(*from, destination, bytes.substr(lineEnd + 1));
	}
}

void Bridge::SendDatagram(Session& from, const std::string& to, std::string_view payload)
{
	const bool isFirst = from.peers.insert(to).second;
	const bool isLost = m_manners.losesDatagrams && (isFirst || payload.size() > MAX_ARRIVING);
	Session* const target = FindPeer(from, to);
	const bool canArrive = from.style == "DATAGRAM" && !(m_manners.refusesLoopback && target == &from) &&
	                       !from.isDead && target && !payload.empty() &&
	                       target->owner->GetUnsent() < MAX_UNSENT;
	if (canArrive && !isLost) {
		target->peers.insert(from.keys.destination); // it brings the way back along
		Learn(*target, from);
		m_loop.Write(*target->owner, "DATAGRAM RECEIVED DESTINATION=" + from.keys.destination + " SIZE=" +
		                                 std::to_string(payload.size()) + "\n" + std::string(payload));
	}
}

/// Null when the session can't reach anybody there.
Session* Bridge::FindPeer(Session& from, const std::string& destination)
{
	Session* const peer = FindDestination(destination, from.style);
	if (peer == nullptr) {
		return nullptr;
	}
	const auto way = from.ways.find(destination);
	if (way == from.ways.end() || platform::MonotonicNow() - way->second.since >= m_manners.wayEnd) {
		Learn(from, *peer);
		return peer;
	}
	return way->second.session == peer->number ? peer : nullptr;
}

/// What the peer sends shows the way to him.
void Bridge::Learn(Session& session, const Session& peer)
{
	session.ways[peer.keys.destination] = {peer.number, platform::MonotonicNow()};
}

Session* Bridge::FindSession(const std::string& id) const
{
	const auto found = std::ranges::find_if(
	    m_sessions, [&](const std::unique_ptr<Session>& session) { return session->id == id; });
	return found == m_sessions.end() ? nullptr : found->get();
}

bool Bridge::IsInUse(const std::string& destination) const
{
	return std::ranges::any_of(m_sessions,
	    [&](const std::unique_ptr<Session>& session) { return session->keys.destination == destination; });
}

Session* Bridge::FindDestination(const std::string& destination, const std::string& style) const
{
	const auto found = std::ranges::find_if(m_sessions, [&](const std::unique_ptr<Session>& session) {
		return session->keys.destination == destination && session->style == style && !session->isDead;
	});
	return found == m_sessions.end() ? nullptr : found->get();
}

/// Every connection that belongs to the session is cut.
void Bridge::Drop(Session& session)
{
	const auto found = std::ranges::find_if(
	    m_sessions, [&](const std::unique_ptr<Session>& candidate) { return candidate.get() == &session; });
	const std::unique_ptr<Session> dropped = std::move(*found);
	m_sessions.erase(found);
	EndDestinationLater(dropped->keys.destination);
	for (const std::shared_ptr<Client>& client : m_loop.GetClients()) {
		if (client->session == &session) {
			client->session = nullptr;
			m_loop.Close(*client);
		}
	}
}

/// Sessions that have come or will come to it meanwhile die with it.
void Bridge::EndDestinationLater(const std::string& destination)
{
	if (m_manners.keyEnd == milliseconds(0)) {
		return;
	}
	m_loop.After(m_manners.keyEnd, [this, destination, start = m_starts] {
		for (const std::unique_ptr<Session>& session : m_sessions) {
			if (session->keys.destination == destination && start == m_starts) {
				session->isDead = true;
			}
		}
	});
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
	++m_starts;
	m_destinations.clear();
	for (const std::shared_ptr<Client>& client : m_loop.GetClients()) {
		m_loop.Close(*client);
	}
}

std::vector<std::string> Bridge::TakeCommands()
{
	const std::deque<std::string> commands = std::exchange(m_commands, {});
	return {commands.begin(), commands.end()};
}
