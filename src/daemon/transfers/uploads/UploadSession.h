#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <memory>
#include <set>
#include <span>

#include <wx/string.h>

#include "app/LateResults.h"
#include "data/GapList.h"
#include "data/MD4Hash.h"

class CClientCredits;
class CKnownFile;
class CPacket;
class CUpDownClient;
struct BlockRequest;
struct ReadBlock;

/// One upload slot, from the moment when a peer gets it to its end: the blocks that he asks for, and what has
/// gone out to him.
class UploadSession {
public:
	/// A peer who asks for more at once gets the first ones.
	static constexpr std::size_t MAX_WAITING_BLOCKS = 1'000;
	static constexpr uint64_t MAX_BLOCK_SIZE = 552'960;

	UploadSession(CUpDownClient& client, std::chrono::milliseconds now);
	~UploadSession();
	UploadSession(const UploadSession&) = delete;
	UploadSession& operator=(const UploadSession&) = delete;

	/// He is told that he has the slot.
	void Open(std::chrono::milliseconds now);
	[[nodiscard]] bool IsOpen() const { return m_isOpen; }
	/// He has the slot no more. What he hasn't got yet stays here.
	void Close();
	/// Queues blocks for him, unless he has asked for them before.
	void AddBlocks(const BlockRequest& request, std::chrono::milliseconds now);
	/// Gives the socket the next block when it needs some file data, and has the one after that read. He
	/// loses the slot when he can't have it.
	void SendBlocks();
	/// Every tick: takes in what went out to him.
	void CountSentBytes(std::chrono::milliseconds now);

	[[nodiscard]] std::chrono::milliseconds GetStart() const { return m_start; }
	/// When something last went out; the start before that.
	[[nodiscard]] std::chrono::milliseconds GetLastSent() const { return m_lastSent; }
	/// Headers included.
	[[nodiscard]] uint64_t GetSentBytes() const { return m_sent; }
	/// Bytes per second over the last ten seconds.
	[[nodiscard]] uint32_t GetRate() const { return m_rate; }
	/// False when he should have asked for something by now, or takes next to nothing: others can use the
	/// line beside him.
	[[nodiscard]] bool IsInUse(std::chrono::milliseconds now) const;
	/// Since the start he has got so much, or could have if our limit were higher.
	/// @param rate bytes in a millisecond
	[[nodiscard]] bool Takes(double rate, std::chrono::milliseconds now) const;
	/// He asks for nothing, and others may need the slot more.
	[[nodiscard]] bool IsIdle(std::chrono::milliseconds now) const;
	/// A block is read for him that he hasn't got yet.
	[[nodiscard]] bool HasReadAhead() const { return m_isReading || m_next != nullptr; }
	/// He has the slot for a file of release priority.
	[[nodiscard]] bool IsForRelease() const { return m_isForRelease; }

private:
	struct Block {
		CMD4Hash file;
		uint64_t start = 0;
		uint64_t end = 0; ///< the last byte

		[[nodiscard]] uint64_t GetLength() const { return end - start + 1; }
		[[nodiscard]] auto operator<=>(const Block&) const = default;
	};
	struct Sample {
		std::chrono::milliseconds time{0};
		uint64_t bytes = 0;
	};

	void AddBlock(const Block& block, std::chrono::milliseconds now);
	[[nodiscard]] bool IsHeldUpByLimit() const;
	[[nodiscard]] wxString FindObstacle(const CKnownFile* file, const Block& block) const;
	[[nodiscard]] bool HasJumpedQueue(const CKnownFile& file);
	[[nodiscard]] bool IsWorthPacking(const CKnownFile& file) const;
	[[nodiscard]] bool MayRead(const Block& block) const;
	void ReadNext(CKnownFile& file);
	void OnFailure(CKnownFile& file, const ReadBlock& read);
	void Refuse(const wxString& reason);
	void TellNoFile(const CMD4Hash& file);
	void SendBlock(CKnownFile& file, const ReadBlock& read);
	void SendPacked(const Block& block, const ReadBlock& read, bool isFromPartFile);
	void SendPlain(const Block& block, std::span<const uint8_t> bytes, bool isFromPartFile);
	void SendPiece(CPacket packet, std::size_t bytes, uint64_t share, uint32_t header);
	[[nodiscard]] bool CanAsk() const;
	void CalculateRate(uint64_t bytes, std::chrono::milliseconds now);

	CUpDownClient& m_client;
	const std::chrono::milliseconds m_start;
	std::chrono::milliseconds m_lastActivity;
	std::chrono::milliseconds m_lastSent;
	std::deque<Block> m_waiting;
	bool m_isReading = false;                ///< the first block that waits
	std::shared_ptr<const ReadBlock> m_next; ///< that block, once it is read
	std::set<Block> m_known;                 ///< blocks that wait, and those that were sent
	bool m_isOpen = false;
	bool m_hasAsked = false;
	bool m_isForRelease;
	CMD4Hash m_incompressible;                 ///< file whose last packed block was hardly shorter
	unsigned m_unpackedBlocks = 0;             ///< since the last one that was tried
	bool m_wasLastShort = false;               ///< the last block, as it went out
	std::shared_ptr<CClientCredits> m_credits; ///< pay for the slot, also when he uses them elsewhere by now
	uint64_t m_sent = 0;
	std::deque<Sample> m_samples;
	uint32_t m_rate = 0;
	CLateResults m_lateResults;
};
