#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <vector>

#include <wx/string.h>

class CECPacket;
class CECTag;
class CMirror;

/// The daemon's numbers, as it last told them. 0 before, and for what it leaves out. Rates are in bytes a
/// second.
struct StatisticsValues {
	uint64_t uploadRate = 0;
	uint64_t downloadRate = 0;
	uint64_t upOverheadRate = 0;
	uint64_t downOverheadRate = 0;
	uint64_t waitingUserCount = 0; ///< in the upload queue
	uint64_t totalSentBytes = 0;   ///< of all times
	uint64_t totalReceivedBytes = 0;
	uint64_t sharedFileCount = 0;

	// Estimates of the networks.
	uint64_t ed2kUsers = 0;
	uint64_t ed2kFiles = 0;
	uint64_t kadUsers = 0;
	uint64_t kadFiles = 0;

	// What the daemon keeps for others in Kad. 0 while it isn't connected.
	uint64_t kadIndexedSources = 0;
	uint64_t kadIndexedKeywords = 0;
	uint64_t kadIndexedNotes = 0;
	uint64_t kadIndexedLoad = 0;
};

/// One line of the statistics tree, and those below it.
struct CStatTreeItemBase {
	wxString label;  ///< in the user's language, with its values
	uint32_t id = 0; ///< the same in the next tree
	std::vector<CStatTreeItemBase> children;

	[[nodiscard]] bool HasChildren() const { return !children.empty(); }
};

/// How the transfers went: a point for each interval of the graphs.
struct StatisticsHistory {
	struct Point {
		uint32_t downloadRate = 0; ///< bytes a second
		uint32_t uploadRate = 0;
		uint32_t connections = 0;
		uint32_t kadNodes = 0;
	};
	static constexpr std::size_t MAX_POINTS = 2000;

	std::deque<Point> points;    ///< the oldest first
	uint64_t total = 0;          ///< points that there were, also those that had to go
	std::chrono::seconds step{}; ///< between two points; all go when the setting changes
};

/// The statistics of the daemon.
class CStatistics {
public:
	explicit CStatistics(CMirror& mirror);

	[[nodiscard]] const StatisticsValues& GetValues() const { return m_values; }
	/// A lone "Statistics" before the first answer.
	[[nodiscard]] const CStatTreeItemBase& GetTree() const { return m_tree; }
	[[nodiscard]] const StatisticsHistory& GetHistory() const { return m_history; }
	/// Since this program has logged in.
	[[nodiscard]] std::chrono::seconds GetUptime() const;

	void RequestTree();
	/// Asks for the points since the last ones.
	/// @param step between two points
	void RequestHistory(std::chrono::seconds step);

	void TakeValues(const CECTag& answer);
	/// It counts its time anew.
	void OnOtherDaemon() { m_lastPoint = 0; }

private:
	void OnHistory(const CECPacket& answer);

	CMirror& m_mirror;
	const std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
	StatisticsValues m_values;
	CStatTreeItemBase m_tree;
	StatisticsHistory m_history;
	double m_lastPoint = 0;      ///< the daemon's time of it, in whole steps
	bool m_isHistoryDue = false; ///< asked for, and not yet here
};
