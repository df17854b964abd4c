#pragma once

#include <atomic>
#include <functional>
#include <stop_token>
#include <system_error>
#include <thread>

/// A thread that ends when it is asked to. Its body looks at the stop token often; what it throws is logged.
class CVarkThread {
public:
	using Body = std::function<void(const std::stop_token& stop)>;

	CVarkThread() = default;
	~CVarkThread() { Stop(); }
	CVarkThread(const CVarkThread&) = delete;
	CVarkThread& operator=(const CVarkThread&) = delete;

	/// Ends an earlier run first. Fails when the system gives no thread.
	[[nodiscard]] std::error_code Start(Body body);
	/// Asks the body to return and doesn't wait for it.
	void RequestStop() { m_thread.request_stop(); }
	/// Asks the body to return and waits until it has. Never from the thread itself.
	void Stop();
	/// False as soon as the body has returned.
	[[nodiscard]] bool IsRunning() const { return m_running; }

private:
	std::atomic<bool> m_running{false};
	std::jthread m_thread;
};
