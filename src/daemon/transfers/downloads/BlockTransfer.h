#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <vector>

#include "daemon/transfers/downloads/TransferRate.h"
#include "data/GapList.h"

class CBlockUnpacker;
class CPartFile;
class CUpDownClient;
struct PackedData;
struct PlainData;

/// For each part how long a block of it may take before others are asked, who have it and nothing else to do;
/// 0 when there is nobody.
using PartPatience = std::vector<std::chrono::seconds>;

/// The file data of one source: asks him for blocks while we have a slot there, and takes what comes.
class CBlockTransfer {
public:
	explicit CBlockTransfer(CUpDownClient& client);
	~CBlockTransfer();

	/// We have a slot.
	void Start(std::chrono::milliseconds now);
	/// We have none any more. Gives all blocks back to the download.
	void Stop();
	/// Others may be asked, too, for the blocks that he won't have sent soon. False when he holds up a
	/// corrupt part, which comes from one source at a time.
	[[nodiscard]] bool ShareSlowBlocks(const PartPatience& patience, std::chrono::milliseconds now);
	/// He has had his chance: the corrupt parts that he was asked for are left to others.
	void LeaveCorruptParts(std::chrono::milliseconds now) const;
	/// Asks for as many blocks as he should have before him. Without a free one, the transfer ends.
	void SendBlockRequests();

	void OnFileData(const PlainData& data);
	void OnFileData(const PackedData& data);

	/// He has sent nothing of use for longer than this.
	[[nodiscard]] bool HasPaused(std::chrono::milliseconds pause, std::chrono::milliseconds now) const;
	/// Something of use has come in this slot.
	[[nodiscard]] bool HasSent() const { return m_lastReceived.has_value(); }
	[[nodiscard]] CTransferRate& GetRate() { return m_rate; }
	[[nodiscard]] const CTransferRate& GetRate() const { return m_rate; }
	/// Bytes that were of use.
	[[nodiscard]] uint64_t GetTransferred() const { return m_transferred; }
	/// The part that comes after the last one, or still that; nothing while no block was asked for.
	[[nodiscard]] std::optional<uint16_t> GetDownloadingPart() const;
	[[nodiscard]] uint16_t GetLastDownloadingPart() const { return m_lastPart; }

private:
	struct PendingBlock {
		ByteRange range;
		uint64_t next;                            ///< where his data goes on
		std::chrono::milliseconds start{0};       ///< when its first bytes came
		std::unique_ptr<CBlockUnpacker> unpacker; ///< none for plain data
		bool isShared = false;                    ///< others may be asked for it, too
	};

	[[nodiscard]] CPartFile* GetFile() const;
	void Share(PendingBlock& block) const;
	void AdaptWindow(std::chrono::milliseconds now);
	bool ReserveBlocks(CPartFile& file);
	[[nodiscard]] bool JoinOthers(const CPartFile& file);
	[[nodiscard]] bool TakeOverBlocks(CPartFile& file);
	void SendRequest(const CPartFile& file);

	[[nodiscard]] PendingBlock* TakeBytes(uint64_t start, std::size_t count);
	[[nodiscard]] std::optional<std::vector<uint8_t>> Unpack(
	    PendingBlock& block, std::span<const uint8_t> piece) const;
	void Store(PendingBlock& block, std::span<const uint8_t> bytes, std::size_t travelled);
	void FinishBlock(PendingBlock& block);
	void RejectBlock(PendingBlock& block);

	CUpDownClient& m_client;
	std::vector<PendingBlock> m_pendingBlocks; ///< he was asked for them
	std::set<uint64_t> m_askedBlocks;          ///< by their start: nobody sends one twice in the same slot
	std::size_t m_maxBlocks;                   ///< that are pending at once
	unsigned m_damagedBlocks = 0;              ///< since the last good one
	/// When enough of use had come in this slot.
	std::optional<std::chrono::milliseconds> m_lastReceived;
	uint64_t m_progress = 0;      ///< bytes of use since then
	uint64_t m_lastBlockRate = 0; ///< bytes per second
	CTransferRate m_rate;         ///< of what we have asked for, as it travels
	CTransferRate m_fileRate;     ///< of what he was asked for, unpacked
	uint64_t m_transferred = 0;
	uint16_t m_lastPart = 0; ///< of which data came
};
