/*
 * Drives all clients from one thread in rounds: wait for the poller, note what its events say, run
 * the timers that are due, serve the scheduled clients, then run the calls of other threads.
 * Socket events only mark and schedule a client; reading, flushing and the closing of finished
 * connections happen in Serve. Clients and timers belong to the loop's thread and need no lock,
 * while m_calls is shared and guarded by the mutex.
 */
#include "router/Loop.h"

#include <future>
#include <utility>

#include "libs/platform/Clock.h"
#include "libs/platform/Socket.h"

using std::chrono::milliseconds;

namespace {

constexpr std::size_t BUFFER_SIZE = 256UL * 1024;
constexpr int READS_IN_A_ROW = 4; // then it is another client's turn

void ThrowIf(const std::error_code& error, const std::string& what)
{
	if (error) {
		throw std::system_error(error, what);
	}
}

platform::Descriptor Listen(uint16_t port)
{
	std::error_code error;
	platform::Descriptor listener = platform::ListenOnLoopback(port, error);
	ThrowIf(error, "cannot listen on port " + std::to_string(port));
	return listener;
}

} // namespace

Loop::Loop(uint16_t port) : m_listener(Listen(port)), m_buffer(BUFFER_SIZE)
{
	// Asks for the port anew each time, since the retry below replaces the listener. Only port 0
	// is retried; a port that was asked for fails at once.
	const auto takeDatagrams = [this] {
		std::error_code error;
		m_datagrams = platform::ReceiveDatagrams(static_cast<uint16_t>(GetPort() - 1), error);
		return error;
	};
	std::error_code error = takeDatagrams();
	while (error == std::errc::address_in_use && port == 0) {
		m_listener = Listen(port); // another free one
		error = takeDatagrams();
	}
	ThrowIf(error, "cannot take datagrams on port " + std::to_string(GetPort() - 1));
	ThrowIf(m_poller.Add(m_listener, &m_listener), "cannot wait for connections");
	ThrowIf(m_poller.Add(m_datagrams, &m_datagrams), "cannot wait for datagrams");
}

uint16_t Loop::GetPort() const
{
	return platform::GetLocalPort(m_listener);
}

void Loop::Run(ClientHandler& handler)
{
	m_handler = &handler;
	while (!m_isStopped) {
		for (const platform::Poller::Event& event : m_poller.Wait(GetWaitTime())) {
			if (event.owner == &m_listener) {
				AcceptAll();
			} else if (event.owner == &m_datagrams) {
				ReceiveDatagrams();
			} else {
				Client& client = *static_cast<Client*>(event.owner);
				client.OnSocketEvent(event.canRead, event.canWrite);
				Schedule(client);
			}
		}
		RunTimers();
		// The list is taken out first, so a client that is scheduled again while being served
		// waits for the next round. The shared pointers keep clients alive that get closed
		// meanwhile.
		for (const std::shared_ptr<Client>& client : std::exchange(m_scheduled, {})) {
			client->isScheduled = false;
			if (!client->isClosed) {
				Serve(*client);
			}
		}
		RunCalls();
	}
}

void Loop::Stop()
{
	Call([this] { m_isStopped = true; });
}

// Blocks until RunCalls has run the action, so the action may refer to the caller's locals. On the
// loop's own thread it would wait for itself forever.
void Loop::Call(const Action& action)
{
	std::promise<void> done;
	{
		const std::scoped_lock lock(m_mutex);
		m_calls.emplace_back([&] {
			action();
			done.set_value();
		});
	}
	m_poller.Wake();
	done.get_future().wait();
}

void Loop::RunCalls()
{
	std::vector<Action> calls;
	{
		const std::scoped_lock lock(m_mutex);
		// The actions run without the lock, so other threads can queue more meanwhile; those wait
		// for the next round.
		calls.swap(m_calls);
	}
	for (const Action& call : calls) {
		call();
	}
}

void Loop::After(milliseconds delay, Action action)
{
	m_timers.emplace(platform::MonotonicNow() + delay, std::move(action));
}

void Loop::RunTimers()
{
	const milliseconds now = platform::MonotonicNow();
	while (!m_timers.empty() && m_timers.begin()->first <= now) {
		// The timer leaves the map before its action runs, so the action is free to add timers.
		m_timers.extract(m_timers.begin()).mapped()();
	}
}

std::optional<milliseconds> Loop::GetWaitTime() const
{
	// Scheduled clients must not wait for an event. Otherwise the earliest timer sets the limit:
	// due at 1500 with the clock at 1200, it gives 300 ms.
	if (!m_scheduled.empty()) {
		return milliseconds(0);
	}
	return m_timers.empty() ? std::nullopt
	                        : std::optional(m_timers.begin()->first - platform::MonotonicNow());
}

void Loop::AcceptAll()
{
	std::error_code error;
	for (;;) {
		platform::Descriptor socket = platform::Accept(m_listener, error);
		if (!socket.IsOpen()) {
			break;
		}
		const auto client = std::make_shared<Client>(std::move(socket), m_pace);
		if (!m_poller.Add(client->GetSocket(), client.get())) {
			m_clients.emplace(client.get(), client);
		}
	}
	if (error != std::errc::operation_would_block) {
		After(milliseconds(100), [this] { AcceptAll(); }); // out of descriptors: some will come free
	}
}

void Loop::ReceiveDatagrams()
{
	std::size_t count = 0;
	while (!platform::Receive(m_datagrams, m_buffer.data(), m_buffer.size(), count)) {
		// The view points into the buffer that the next datagram and the clients' reads overwrite,
		// so the handler has to copy what it keeps.
		m_handler->OnDatagram({m_buffer.data(), count});
	}
}

void Loop::Schedule(Client& client)
{
	if (!client.isScheduled && !client.isClosed) {
		client.isScheduled = true;
		m_scheduled.push_back(client.shared_from_this());
	}
}

void Loop::Serve(Client& client)
{
	Flush(client);
	// One turn reads at most 4 * 256 KiB = 1 MiB. The conditions are checked before each read,
	// because the handler may close the client or stop wanting input.
	for (int i = 0;
	     i < READS_IN_A_ROW && !client.isClosed && client.CanRead() && m_handler->WantsInput(client); ++i) {
		const std::string_view bytes = client.Read(m_buffer);
		if (!bytes.empty()) {
			m_handler->OnInput(client, bytes);
		} else if (client.HasInputEnded()) {
			m_handler->OnInputEnded(client);
		}
	}
	if (client.IsOver()) {
		Close(client);
	} else if (client.CanRead() && m_handler->WantsInput(client)) {
		Schedule(client);
	}
}

void Loop::Flush(Client& client)
{
	client.Flush();
	if (client.GetUnsent() == 0) {
		m_handler->OnSent(client);
	}
	// isPaused allows one timer per client at a time. The timer holds only a weak pointer, so it
	// neither keeps a closed client alive nor touches one that is gone.
	if (client.IsHeldBack() && !client.isPaused) {
		client.isPaused = true;
		After(client.GetPauseEnd() - platform::MonotonicNow(), [this, waiting = client.weak_from_this()] {
			if (const std::shared_ptr<Client> found = waiting.lock()) {
				found->isPaused = false;
				Schedule(*found);
			}
		});
	}
}

void Loop::Write(Client& client, std::string_view bytes)
{
	client.Write(bytes);
	// A failed connection is not closed here but left to Serve, so the caller can go on using the
	// client.
	if (client.GetUnsent() != 0 || client.IsOver()) {
		Schedule(client);
	}
}

void Loop::EndWriting(Client& client)
{
	client.EndWriting();
	Schedule(client);
}

void Loop::Close(Client& client)
{
	if (!client.isClosed) {
		// Set first, so that a Close or Schedule from within OnClosed does nothing. The pointer
		// below keeps the client alive once the map has let go of it.
		client.isClosed = true;
		const std::shared_ptr<Client> last = client.shared_from_this();
		m_clients.erase(&client);
		m_handler->OnClosed(client);
		m_poller.Remove(client.GetSocket());
		client.Close();
	}
}

std::vector<std::shared_ptr<Client>> Loop::GetClients() const
{
	std::vector<std::shared_ptr<Client>> clients;
	for (const auto& [key, client] : m_clients) {
		clients.push_back(client);
	}
	return clients;
}
