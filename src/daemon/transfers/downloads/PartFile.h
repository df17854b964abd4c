#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <vector>

#include "daemon/files/KnownFile.h"
#include "daemon/transfers/downloads/DeadSourceList.h"
#include "daemon/transfers/messages/BlockMessages.h"
#include "daemon/transfers/messages/PartStatus.h"
#include "daemon/transfers/peers/ClientRef.h"
#include "daemon/transfers/peers/UpDownClient.h"

class CPartData;
class CTransfers;
struct ServerSource;
struct SourceQuestion;

/// How a download stands. Stored and shown by these numbers.
enum class PartFileStatus : uint8_t {
	Ready = 0,
	Empty = 1,
	WaitingForHash = 2,
	Hashing = 3,
	Error = 4,
	Insufficient = 5,
	Unset = 6,
	Paused = 7,
	Completing = 8,
	Complete = 9,
	Allocating = 10,
};

/// One download. The queue owns it until it is complete, the known files from then on.
class CPartFile : public CKnownFile {
public:
	explicit CPartFile(CTransfers& transfers);
	~CPartFile() override;

	[[nodiscard]] bool IsPartFile() const override;
	/// @param storedOnly as if it weren't paused
	[[nodiscard]] PartFileStatus GetStatus(bool storedOnly = false) const;
	[[nodiscard]] bool IsStopped() const;
	/// It exists, isn't stopped and takes file data now.
	[[nodiscard]] bool IsReadyForData() const;

	// --- What the user wants
	void PauseFile();
	void StopFile();
	void ResumeFile();
	/// Removes the download and its data. The object is gone afterwards.
	void Delete();

	/// Every tick. Returns the rate in bytes per second.
	/// @param rateFactor percent of its present rate that it may use; 0 for no limit
	uint32_t Process(uint32_t rateFactor, std::chrono::milliseconds now);

	// --- What it has
	/// As peers want to hear it.
	[[nodiscard]] PartStatus GetPartStatus() const;
	/// For an upload. False when some of the range is missing.
	[[nodiscard]] bool ReadData(uint64_t start, std::span<uint8_t> bytes);

	// --- Its sources
	[[nodiscard]] std::size_t GetSourceCount() const;
	/// False when he is one already.
	bool AddSource(CUpDownClient& source);
	bool RemoveFromSourceSet(CUpDownClient& source);
	/// Takes sources that a server, a link or a search has named.
	/// @param server not valid for a link
	void AddServerSources(
	    std::span<const ServerSource> sources, const CI2PAddress& server, SourceOrigin origin);
	/// Takes the sources that another client knows.
	/// @param in at their count
	/// @param version of the records; nothing when it follows from their size
	void AddClientSources(
	    CMemFile& in, SourceOrigin origin, std::optional<uint8_t> version, uint8_t announcedVersion);
	/// The answer to a peer who asks for other sources, or nothing.
	[[nodiscard]] std::optional<CPacket> CreateSrcInfoPacket(
	    const CUpDownClient& forClient, const SourceQuestion& question) const;
	void StampSourceAnswerTime();
	void AddDeadSource(const CUpDownClient& source);
	[[nodiscard]] bool IsDeadSource(const CUpDownClient& source) const;
	/// A source has told its opinion, or has gone.
	void UpdateFileRatingCommentAvail();

	// --- Blocks
	/// Blocks that nobody else was asked for. They are the client's until he gives them back.
	[[nodiscard]] std::vector<ByteRange> GetNextRequestedBlock(const CUpDownClient& client, unsigned count);
	void RemoveRequestedBlock(const ByteRange& block);
	/// Returns how many of the bytes were of use.
	uint32_t BufferReceivedData(uint64_t start, std::span<const uint8_t> bytes, const CUpDownClient& sender);
	/// The hash tree can now tell which blocks of a corrupt part are good.
	void AICHRecoveryDataAvailable(uint16_t part);
	/// Somebody whom we asked for the hash tree didn't help: asks another one.
	void RequestAICHRecovery(uint16_t part);

private:
	CTransfers& m_transfers;
	std::unique_ptr<CPartData> m_data;
	std::set<CClientRef> m_SrcList;
	CDeadSourceList m_deadSourceList{CDeadSourceList::FILE_TIME};
};
