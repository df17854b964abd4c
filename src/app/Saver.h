#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <stop_token>

#include "app/VarkThread.h"

/// Writes its owner's changes to the disk on another thread, so that a slow disk holds up nobody for long.
/// What its works use is theirs while it runs, also after a vain Wait. Its end waits for them.
class CSaver {
public:
	using Work = std::function<bool()>; ///< false when it has failed

	/// Has it done soon. One that still waits gives way to it, since the newer one knows more.
	void Start(Work work);
	/// Whether the last work has succeeded. True also when it takes longer: what becomes of it is told by
	/// HasFailed, and by the work itself. Once it was too long, nobody waits again until the disk has
	/// answered.
	[[nodiscard]] bool Wait(std::chrono::milliseconds longest = patience);
	[[nodiscard]] bool Save(Work work);
	/// The last one that has ended. Its changes are still to be saved.
	[[nodiscard]] bool HasFailed();
	[[nodiscard]] bool IsRunning();

	/// Of whoever waits for a save. While a program starts and ends there is time for all of them; in between
	/// others want something from its main thread.
	static constexpr std::chrono::milliseconds ENDLESS = std::chrono::hours(24);
	static constexpr std::chrono::milliseconds A_MOMENT{200};
	static inline std::chrono::milliseconds patience = ENDLESS;

private:
	void Run(const std::stop_token& stop);
	void DoAll(std::unique_lock<std::mutex>& lock);

	std::mutex m_mutex; ///< for all that follows
	Work m_next;
	bool m_isRunning = false;
	bool m_isLate = false; ///< somebody has waited for it in vain
	bool m_hasFailed = false;
	bool m_hasThread = false; ///< which takes further works
	std::condition_variable_any m_wake;
	std::condition_variable m_end; ///< of running
	CVarkThread m_thread;
};
