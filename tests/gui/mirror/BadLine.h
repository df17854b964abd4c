#pragma once

#include <array>
#include <atomic>
#include <list>
#include <string>
#include <system_error>
#include <thread>

#include "libs/platform/Poller.h"
#include "libs/platform/Socket.h"

/// Stands between a window and its daemon, as a tunnel does, and treats them as real lines do.
class BadLine {
public:
	enum State {
		GOOD,
		FROZEN, ///< takes connections, but nothing passes
		CUT,    ///< closes those that there are, and new ones at once
	};

	explicit BadLine(uint16_t daemonPort) : m_daemonPort(daemonPort)
	{
		(void)m_poller.Add(m_listener, nullptr);
	}
	~BadLine()
	{
		m_isEnding = true;
		m_poller.Wake();
	}
	BadLine(const BadLine&) = delete;
	BadLine& operator=(const BadLine&) = delete;

	[[nodiscard]] uint16_t GetPort() const { return platform::GetLocalPort(m_listener); }
	void Set(State state)
	{
		m_state = state;
		m_poller.Wake();
	}
	/// As a router does with quiet connections: nobody hears of it, and new ones work.
	void ForgetConnections()
	{
		m_isForgetting = true;
		m_poller.Wake();
	}

private:
	struct Connection {
		std::array<platform::Descriptor, 2> ends;
		std::array<std::string, 2> waiting; ///< for that end
		bool isForgotten = false;
	};

	void Run()
	{
		while (!m_isEnding) {
			(void)m_poller.Wait(std::nullopt);
			if (m_isForgetting.exchange(false)) {
				for (Connection& connection : m_connections) {
					connection.isForgotten = true;
				}
			}
			Accept();
			if (m_state == CUT) {
				m_connections.clear();
			}
			if (m_state == GOOD) {
				m_connections.remove_if(
				    [](Connection& connection) { return !connection.isForgotten && !Move(connection); });
			}
		}
	}

	void Accept()
	{
		std::error_code error;
		for (;;) {
			platform::Descriptor window = platform::Accept(m_listener, error);
			if (error) {
				return;
			}
			platform::Descriptor daemon = platform::ConnectToLoopback(m_daemonPort, error);
			if (!error) {
				(void)m_poller.Add(window, nullptr);
				(void)m_poller.Add(daemon, nullptr);
				m_connections.push_back({.ends = {std::move(window), std::move(daemon)}, .waiting = {}});
			}
		}
	}

	/// False when one end has closed.
	static bool Move(Connection& connection)
	{
		for (const std::size_t from : {0U, 1U}) {
			const std::size_t to = 1 - from;
			std::array<char, 65536> block{};
			std::size_t count = 0;
			std::error_code error;
			while (!(error = platform::Receive(connection.ends[from], block.data(), block.size(), count)) &&
			       count > 0) {
				connection.waiting[to].append(block.data(), count);
			}
			const bool isClosed = error != std::errc::operation_would_block;
			std::string& waiting = connection.waiting[to];
			while (!waiting.empty() &&
			       !platform::Send(connection.ends[to], waiting.data(), waiting.size(), count)) {
				waiting.erase(0, count);
			}
			if (isClosed) {
				return false;
			}
		}
		return true;
	}

	const uint16_t m_daemonPort;
	std::error_code m_error;
	platform::Descriptor m_listener = platform::ListenOnLoopback(0, m_error);
	platform::Poller m_poller;
	std::atomic<State> m_state = GOOD;
	std::atomic<bool> m_isForgetting = false;
	std::atomic<bool> m_isEnding = false;
	std::list<Connection> m_connections;
	std::jthread m_thread{[this] { Run(); }};
};
