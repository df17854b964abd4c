#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>

#include "daemon/statistics/Overhead.h"
#include "daemon/statistics/PreciseRateCounter.h"
#include "daemon/statistics/StatisticsFile.h"
#include "daemon/statistics/StatisticsHistory.h"

class CECTag;
class CStatisticsTree;
struct ClientProgram;

/// What there is at the moment, for the parts of the tree that nobody counts.
struct NetworkStatus {
	uint64_t waitingUploads = 0;
	uint64_t activeUploads = 0;
	uint64_t activeDownloads = 0;
	double averageConnections = 0; ///< 0 while the network is down
	uint64_t bannedClients = 0;
	uint64_t sharedFiles = 0;
	uint64_t sharedBytes = 0;
	uint64_t servers = 0;
	uint64_t failedServers = 0;
	uint64_t usersOnWorkingServers = 0;
	uint64_t filesOnWorkingServers = 0;
	uint64_t totalUsers = 0;
	uint64_t totalFiles = 0;
	double serverOccupation = 0; ///< in percent
};

/// Counts what the daemon transfers and sees, and shows it to remote controls as a tree, as graphs and as
/// single numbers. Only the two totals of all times survive a restart.
///
/// Main thread only, except for the rates.
class CStatistics {
public:
	using Clock = std::function<std::chrono::milliseconds()>;

	/// @param now a clock that never jumps
	CStatistics(std::unique_ptr<CStatisticsFile> file, Clock now);
	~CStatistics();
	CStatistics(const CStatistics&) = delete;
	CStatistics& operator=(const CStatistics&) = delete;

	/// Asked before the tree is shown. Without it, these values stay 0.
	void SetNetworkStatus(std::function<NetworkStatus()> status) { m_networkStatus = std::move(status); }

	// --- File data. The two by software are called for each packet, AddUploadedBytes for each tick.
	void AddUploadedBytes(uint32_t bytes);
	void AddUploadToSoft(uint8_t software, uint32_t bytes);
	void AddDownloadFromSoft(uint8_t software, uint32_t bytes);

	// --- Everything else that is sent and received, a packet a call.
	void AddUpOverhead(Overhead kind, uint32_t bytes);
	void AddDownOverhead(Overhead kind, uint32_t bytes);
	/// What hiding the protocol has added to a datagram.
	void AddUpCryptOverhead(uint32_t bytes);
	void AddDownCryptOverhead(uint32_t bytes);

	// --- Uploads
	/// A slot has ended, and file data went through it.
	void AddSuccessfulUpload(std::chrono::milliseconds duration);
	void AddFailedUpload();

	// --- Downloads
	/// A file has found, or lost, a source. The origin says how we learned of it, as OriginToText names it.
	void AddSourceOrigin(uint8_t origin);
	void RemoveSourceOrigin(uint8_t origin);

	// --- Connections
	void AddConnectionLimitReached();
	void OnServerConnected();
	void OnServerDisconnected();

	// --- Clients. Remove one with the very values that it was added with.
	void AddKnownClient(const ClientProgram& client);
	void RemoveKnownClient(const ClientProgram& client);
	void AddFilteredClient();

	// --- Servers
	void AddDeletedServer();
	void AddFilteredServer();

	// --- Periodic work
	void CalculateRates(); ///< every 300 ms
	/// Every second.
	void RecordHistory(std::size_t connections, std::size_t kadNodes);
	/// Every minute. A failure is logged and tried again by the next call.
	void SaveInBackground() { m_file->SaveInBackground(); }
	/// At the end.
	void Save() { m_file->Save(); }

	// --- Rates in bytes per second, for any thread
	[[nodiscard]] double GetUploadRate() const;
	[[nodiscard]] double GetMaxUploadRate() const;
	[[nodiscard]] double GetDownloadRate() const;
	[[nodiscard]] double GetUpOverheadRate() const { return m_upOverheadRate.GetRate(); }
	[[nodiscard]] double GetDownOverheadRate() const { return m_downOverheadRate.GetRate(); }

	[[nodiscard]] std::chrono::milliseconds GetUptime() const { return m_now() - m_start; }
	[[nodiscard]] uint64_t GetAllTimeUploaded() const { return m_file->GetTotals().uploaded; }
	[[nodiscard]] uint64_t GetAllTimeDownloaded() const { return m_file->GetTotals().downloaded; }
	[[nodiscard]] uint64_t GetSessionUploaded() const;
	[[nodiscard]] uint64_t GetSessionDownloaded() const;
	[[nodiscard]] uint32_t GetFoundSourceCount() const;

	/// The points of the remote graphs.
	[[nodiscard]] const CStatisticsHistory& GetHistory() const { return m_history; }

	/// The whole tree with its present values, as an EC_TAG_STATTREE_NODE.
	/// @param limit how many versions of each program it lists; 0 for all
	[[nodiscard]] CECTag CreateTreeTag(uint8_t limit);

private:
	void OnFileData();
	void RefreshTree();

	Clock m_now;
	std::chrono::milliseconds m_start;
	const std::unique_ptr<CStatisticsFile> m_file;
	CStatisticsHistory m_history;
	CPreciseRateCounter m_upOverheadRate;
	CPreciseRateCounter m_downOverheadRate;
	std::unique_ptr<CStatisticsTree> m_tree;
	std::function<NetworkStatus()> m_networkStatus;
};
