#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <memory>
#include <set>
#include <span>
#include <vector>

#include <wx/string.h>

#include "data/CFile.h"
#include "data/GapList.h"
#include "data/MD4Hash.h"

class CKnownFile;
class CPacket;
class CUpDownClient;

/// One upload slot, from the moment when a peer gets it to its end: the blocks that he asks for, and what has
/// gone out to him.
class UploadSession {
public:
	/// A peer who asks for more at once gets the first ones.
	static constexpr std::size_t MAX_WAITING_BLOCKS = 1'000;
	static constexpr uint64_t MAX_BLOCK_SIZE = 552'960;

	UploadSession(CUpDownClient& client, std::chrono::milliseconds now);

	/// Queues a block for him, unless he has asked for it before.
	void AddBlock(const CMD4Hash& file, const ByteRange& block, std::chrono::milliseconds now);
	/// Gives the socket more file data when it needs some. Returns why the next block can't be sent, or
	/// nothing. Throws what reading the file throws.
	[[nodiscard]] wxString SendBlocks();
	/// The socket has sent so many bytes, headers included.
	void CountSent(uint64_t bytes, std::chrono::milliseconds now);

	[[nodiscard]] std::chrono::milliseconds GetStart() const { return m_start; }
	[[nodiscard]] uint64_t GetSentBytes() const { return m_sent; }
	/// Bytes per second over the last ten seconds.
	[[nodiscard]] uint32_t GetRate() const { return m_rate; }
	/// He asks for nothing, and others may need the slot more.
	[[nodiscard]] bool IsIdle(std::chrono::milliseconds now) const;

private:
	struct Block {
		CMD4Hash file;
		uint64_t start = 0;
		uint64_t end = 0; ///< the last byte

		[[nodiscard]] uint64_t GetLength() const { return end - start + 1; }
		[[nodiscard]] auto operator<=>(const Block&) const = default;
	};
	/// A block that was read.
	struct FileData {
		Block block;
		bool isFromPartFile = false;
		std::shared_ptr<const std::vector<uint8_t>> bytes;
	};
	struct Sample {
		std::chrono::milliseconds time{0};
		uint64_t bytes = 0;
	};

	[[nodiscard]] wxString FindObstacle(const CKnownFile* file, const Block& block) const;
	[[nodiscard]] wxString SendBlock(const Block& block);
	[[nodiscard]] wxString OpenFile(CKnownFile& file);
	[[nodiscard]] bool IsWorthPacking(const CKnownFile& file);
	[[nodiscard]] bool StartPacking(const FileData& data);
	void OnPacked(const FileData& data, std::span<const uint8_t> packed);
	void SendPacked(const FileData& data, std::span<const uint8_t> packed);
	void SendPlain(const FileData& data);
	void SendPiece(CPacket packet, std::size_t bytes, uint64_t share, uint32_t header);
	void CalculateRate(uint64_t bytes, std::chrono::milliseconds now);

	CUpDownClient& m_client;
	const std::chrono::milliseconds m_start;
	std::chrono::milliseconds m_lastActivity;
	std::deque<Block> m_waiting;
	std::set<Block> m_known;       ///< those that wait, and those that were sent
	CFile m_file;                  ///< that he got the last block of, if it is complete
	bool m_isPacking = false;      ///< the next block waits for the last one
	CMD4Hash m_incompressible;     ///< file whose last packed block was hardly shorter
	unsigned m_unpackedBlocks = 0; ///< that have followed of it
	uint64_t m_sent = 0;
	std::deque<Sample> m_samples;
	uint32_t m_rate = 0;
	std::shared_ptr<UploadSession*> m_self; ///< for work in the background, which may end later than we do
};
