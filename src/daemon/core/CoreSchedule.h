#pragma once

#include <chrono>

/// Tells at every tick of the core timer which of the slower work is due.
/// All times count from the start of the daemon.
class CCoreSchedule {
public:
	struct DueWork {
		bool historySample = false;   ///< one for each second; after a pause the next ticks catch up
		bool idleConnections = false; ///< time to look for them
		bool statisticsFile = false;
		bool unsavedChanges = false; ///< of the settings
		bool onlineSignature = false;
		bool knownFiles = false;
	};

	[[nodiscard]] DueWork Tick(std::chrono::milliseconds now, std::chrono::seconds onlineSignatureInterval);

private:
	std::chrono::milliseconds m_history{0};
	std::chrono::milliseconds m_idleConnections{0};
	std::chrono::milliseconds m_statisticsFile{0};
	std::chrono::milliseconds m_unsavedChanges{0};
	std::chrono::milliseconds m_onlineSignature{0};
	std::chrono::milliseconds m_knownFiles{0};
};
