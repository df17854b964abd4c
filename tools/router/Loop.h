#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string_view>
#include <vector>

#include "libs/platform/Poller.h"
#include "router/Client.h"

/// Decides what the bytes of the clients mean.
class ClientHandler {
public:
	virtual ~ClientHandler() = default;
	/// False while the client's bytes have to wait. Ask again with Loop::Schedule.
	[[nodiscard]] virtual bool WantsInput(const Client& client) const = 0;
	virtual void OnInput(Client& client, std::string_view bytes) = 0;
	/// The client sends no more; it may still read.
	virtual void OnInputEnded(Client& client) = 0;
	/// Everything written has left. Comes more often than needed.
	virtual void OnSent(Client& client) = 0;
	virtual void OnClosed(Client& client) = 0;
	/// One came over the port for datagrams, from whomever.
	virtual void OnDatagram(std::string_view bytes) = 0;
};

/// Serves the connections of one port, and takes datagrams on the port before it. Everything runs on the
/// thread that calls Run, except for Call and Stop.
class Loop {
public:
	using Action = std::function<void()>;

	/// Port 0 takes a free one. Throws std::system_error when one of them is taken.
	explicit Loop(uint16_t port);

	[[nodiscard]] uint16_t GetPort() const;

	void Run(ClientHandler& handler);
	void Stop();
	/// Runs the action on the loop's thread, and returns when it is done.
	void Call(const Action& action);

	/// Serves the client again soon: something that it waited for has changed.
	void Schedule(Client& client);
	void After(std::chrono::milliseconds delay, Action action);
	void Write(Client& client, std::string_view bytes);
	void EndWriting(Client& client);
	void Close(Client& client);
	[[nodiscard]] std::vector<std::shared_ptr<Client>> GetClients() const;
	void SetPace(const Pace& pace) { m_pace = pace; }

private:
	void AcceptAll();
	void ReceiveDatagrams();
	void Serve(Client& client);
	void Flush(Client& client);
	void RunTimers();
	void RunCalls();
	[[nodiscard]] std::optional<std::chrono::milliseconds> GetWaitTime() const;

	platform::Descriptor m_listener;
	platform::Descriptor m_datagrams;
	platform::Poller m_poller;
	ClientHandler* m_handler = nullptr;
	Pace m_pace;
	std::map<const Client*, std::shared_ptr<Client>> m_clients;
	std::vector<std::shared_ptr<Client>> m_scheduled;
	std::multimap<std::chrono::milliseconds, Action> m_timers;
	std::vector<char> m_buffer;
	bool m_isStopped = false;

	std::mutex m_mutex; // guards the calls
	std::vector<Action> m_calls;
};
