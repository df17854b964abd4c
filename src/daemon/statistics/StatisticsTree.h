/*
 * Declares a tree of statistics lines together with direct pointers to those that are updated from
 * outside. The constructor builds the fixed part and sets the pointers; the Add and Remove methods
 * handle lines whose number depends on what peers report. Values are changed through the pointers
 * or these methods, and Sort comes before showing root.
 */
#pragma once

#include <map>

#include "daemon/statistics/DynamicCounters.h"

struct ClientProgram;

/// Builds the statistics tree and names the lines in it that somebody counts on.
class CStatisticsTree {
public:
	using AllTimeTotal = std::function<uint64_t()>;
	// The two functions supply the totals of all times for the data lines. The time given is the
	// start of the uptime and is passed to the rate lines as well, so it must come from the clock
	// used for later updates.
	CStatisticsTree(AllTimeTotal uploaded, AllTimeTotal downloaded, std::chrono::milliseconds now);

	void AddUploadToSoft(uint8_t software, uint32_t bytes);
	void AddDownloadFromSoft(uint8_t software, uint32_t bytes);
	void AddSourceOrigin(uint8_t origin);
	void RemoveSourceOrigin(uint8_t origin);
	void AddKnownClient(const ClientProgram& client);
	void RemoveKnownClient(const ClientProgram& client);

	/// Brings what peers report into the order of its counts.
	void Sort();

	// Owns the lines below it. The raw pointers in this class refer into it, are set by the
	// constructor and must not be deleted.
	CStatTreeItemBase root{"Statistics"};
	CStatTreeItemTimer* uptimeTimer = nullptr;

	struct Traffic {
		CStatTreeItemUlDlCounter* data = nullptr;
		// The total line, which includes the four that follow but not crypt.
		CStatTreeItemPacketTotals* other = nullptr;
		CStatTreeItemPackets* fileRequests = nullptr;
		CStatTreeItemPackets* sourceExchange = nullptr;
		CStatTreeItemPackets* server = nullptr;
		CStatTreeItemPackets* kad = nullptr;
		CStatTreeItemCounter* crypt = nullptr;
	};
	Traffic up;
	Traffic down;

	CStatTreeItemCounter* activeUploads = nullptr;
	CStatTreeItemCounter* waitingUploads = nullptr;
	CStatTreeItemCounter* successfulUploadSessions = nullptr;
	CStatTreeItemCounter* failedUploadSessions = nullptr;
	std::unique_ptr<CStatTreeItemCounter> totalUploadTime; ///< of successful uploads; only for their average
	CStatTreeItemCounter* foundSources = nullptr;
	CStatTreeItemCounter* activeDownloads = nullptr;

	CStatTreeItemRateCounter* downloadSpeed = nullptr;
	CStatTreeItemRateCounter* uploadSpeed = nullptr;
	CStatTreeItemReconnects* reconnects = nullptr;
	CStatTreeItemTimer* firstTransferTimer = nullptr;
	CStatTreeItemTimer* serverConnectTimer = nullptr;
	CStatTreeItemCounterMax* activeConnections = nullptr;
	CStatTreeItemMaxConnLimitReached* connLimitReached = nullptr;
	CStatTreeItemSimple* averageConnections = nullptr;

	// Parent of the three lines below and of each program's line.
	CStatTreeItemHiddenCounter* knownClients = nullptr;
	CStatTreeItemCounter* unknownClients = nullptr;
	CStatTreeItemCounter* filteredClients = nullptr;
	CStatTreeItemCounter* bannedClients = nullptr;

	CStatTreeItemSimple* workingServers = nullptr;
	CStatTreeItemSimple* failedServers = nullptr;
	CStatTreeItemCounter* totalServers = nullptr;
	CStatTreeItemCounter* deletedServers = nullptr;
	CStatTreeItemCounter* filteredServers = nullptr;
	CStatTreeItemSimple* usersOnWorkingServers = nullptr;
	CStatTreeItemSimple* filesOnWorkingServers = nullptr;
	CStatTreeItemSimple* totalUsers = nullptr;
	CStatTreeItemSimple* totalFiles = nullptr;
	CStatTreeItemSimple* serverOccupation = nullptr;

	CStatTreeItemCounter* sharedFileCount = nullptr;
	CStatTreeItemCounter* sharedFileBytes = nullptr;

private:
	/// The clients of one program, by version and, where peers tell it, by operating system.
	struct Program {
		// Owned by the tree, like the lines behind the two groups of counters.
		CStatTreeItemCounter* clients;
		CDynamicCounters versions;
		// Empty for programs that TellsSystem denies; check it before use.
		std::optional<CDynamicCounters> systems;
	};

	void AddTransfer(AllTimeTotal uploaded, AllTimeTotal downloaded);
	void AddTraffic(CStatTreeItemBase& parent, Traffic& traffic);
	// Needs the data lines of both directions, so AddTransfer goes first.
	void AddConnection(std::chrono::milliseconds now);
	void AddClients();
	void AddServers();
	void AddSharedFiles();
	Program& AddProgram(uint8_t software);

	// These three have values from the constructor on, so they are used without a check.
	std::optional<CDynamicCounters> m_uploadedBySoftware;
	std::optional<CDynamicCounters> m_downloadedBySoftware;
	std::optional<CDynamicCounters> m_sourcesByOrigin;
	// The key is the node id, not the software code: codes 40 and 68 share one entry.
	std::map<uint32_t, Program> m_programs;
};
