/*
 * Runs the download from one source through a slot: picks blocks, requests them, checks what comes
 * and passes it to the file. Start opens a slot and Stop returns its blocks. Between them, data
 * goes through TakeBytes and Store, and each finished or rejected block leads through FinishBlock
 * back to SendBlockRequests, which refills m_pendingBlocks. A pending block that isn't shared is
 * reserved for him in the file and has to be released once. Blocks that he was asked for stay in
 * m_askedBlocks until Stop, so that none is requested anew in the same slot.
 */
#include "daemon/transfers/downloads/BlockTransfer.h"

#include <algorithm>
#include <utility>

#include "daemon/net/Network.h"
#include "daemon/statistics/Statistics.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/BlockUnpacker.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/messages/BlockMessages.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "data/PartSize.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

using std::chrono::milliseconds;

namespace {

uint16_t PartOf(uint64_t position)
{
	return static_cast<uint16_t>(position / PARTSIZE);
}

// Where the window starts, the least it shrinks to, and its fixed size for sources without tagged
// requests.
constexpr std::size_t FEWEST_BLOCKS = BlockRequest::MAX_CLASSIC_BLOCKS;

void LogCancel(const char* reason, const CUpDownClient& client)
{
	LOG_DEBUG(LogCategory::LocalClientProtocol, CFormat("Local Client: OP_CANCELTRANSFER (%s) to %s") %
	                                                reason % client.GetUserDest().GetHashCodeText());
}

} // namespace

CBlockTransfer::CBlockTransfer(CUpDownClient& client) : m_client(client), m_maxBlocks(FEWEST_BLOCKS) {}

CBlockTransfer::~CBlockTransfer() = default;

CPartFile* CBlockTransfer::GetFile() const
{
	return m_client.Download().GetRequestFile();
}

void CBlockTransfer::Start(milliseconds now)
{
	constexpr std::chrono::seconds PAUSE{10};
	// Stop restarts m_rate, so its start is the end of the last slot. Whoever returns after 5
	// seconds keeps his old m_fileRate and gets no new grace period in ShareSlowBlocks.
	if (now - m_rate.GetStart() > PAUSE) { // since the last slot: else he may have short ones to seem new
		m_fileRate.Start(now);
	}
	m_rate.Start(now);
	// HasSent is false again until enough of use has come in this slot.
	m_lastReceived.reset();
	m_progress = 0;
}

void CBlockTransfer::Stop()
{
	// Without a file there is nobody to give the blocks back to, and they are just forgotten.
	if (GetFile() != nullptr) {
		for (PendingBlock& block : m_pendingBlocks) {
			Share(block);
		}
	}
	m_pendingBlocks.clear();
	m_askedBlocks.clear();
	// Marks the end of the slot, from which Start measures the pause.
	m_rate.Start(m_client.GetTransfers().Now());
}

bool CBlockTransfer::ShareSlowBlocks(const PartPatience& patience, milliseconds now)
{
	constexpr std::chrono::seconds SILENCE{20};
	if (now - m_fileRate.GetStart() <= SILENCE) {
		return true; // nobody is fast from the first moment on
	}
	m_fileRate.Update(now);
	// In bytes per second. After a silence it is 0, so that any rest is too much for a part that
	// others wait for.
	const double rate = HasPaused(SILENCE, now) ? 0 : m_fileRate.GetKBps() * 1024;
	double missing = 0;
	for (PendingBlock& block : m_pendingBlocks) {
		const auto rest = static_cast<double>(block.range.end + 1 - block.next);
		// Blocks are taken to come one after the other, so each waits for those before it. At
		// 1,000 bytes per second and a patience of 60 seconds, two blocks that lack 40,000 bytes
		// each add up to 80,000: the first stays his, the second is shared. Blocks without
		// patience count as well, since they take time, too.
		missing += rest;
		const uint16_t part = PartOf(block.range.start);
		if (patience[part].count() == 0) {
			continue;
		}
		const double soon = rate * std::chrono::duration<double>(patience[part]).count();
		if (GetFile()->GetParts().IsCorrupt(part)) {
			if (rest > soon) {
				return false;
			}
		} else if (missing > soon) {
			// It remains pending, and what he sends of it is still taken.
			Share(block);
		}
	}
	return true;
}

void CBlockTransfer::LeaveCorruptParts(milliseconds now) const
{
	std::set<uint16_t> parts;
	for (const PendingBlock& block : m_pendingBlocks) {
		const uint16_t part = PartOf(block.range.start);
		// Several of his blocks can lie in the same part; the set makes sure that he is distrusted
		// once for each part.
		if (GetFile()->GetParts().IsCorrupt(part) && parts.insert(part).second) {
			GetFile()->Distrust(part, m_client, now);
		}
	}
}

void CBlockTransfer::Share(PendingBlock& block) const
{
	// The flag lets a block go back only once, although ShareSlowBlocks, FinishBlock and Stop may
	// all get here.
	if (!std::exchange(block.isShared, true)) {
		GetFile()->ReleaseBlock(block.range, HasSent());
	}
}

bool CBlockTransfer::HasPaused(milliseconds pause, milliseconds now) const
{
	// Before anything of use has come, the silence counts from the start of the slot.
	return now - m_lastReceived.value_or(m_rate.GetStart()) > pause;
}

// --- Asking for blocks

void CBlockTransfer::SendBlockRequests()
{
	if (m_client.GetInfo().valueBasedTypeTags && !m_pendingBlocks.empty()) {
		return; // he gets the next request when all of the last one has come
	}
	AdaptWindow(m_client.GetTransfers().Now());
	CPartFile* file = GetFile();
	if (file == nullptr) {
		return;
	}
	// Free blocks come first. Only if there were none at all is he asked for overdue ones, and
	// only without those is a slower source dropped.
	const bool wereAsked = ReserveBlocks(*file);
	if (!m_pendingBlocks.empty() || (!wereAsked && (JoinOthers(*file) || TakeOverBlocks(*file)))) {
		SendRequest(*file);
	} else if (wereAsked) {
		// What is left came damaged, and he sends no block twice in a slot.
		m_client.Download().CancelTransfer(DS_ONQUEUE);
		// The next slot starts with an empty m_askedBlocks, so he can be asked for those blocks
		// again.
		m_client.Download().SendStartUploadRequest();
	} else {
		LogCancel("no free blocks", m_client);
		m_client.Download().CancelTransfer(DS_NONEEDEDPARTS);
	}
}

/// Fast sources get more blocks at once, if they understand such requests.
void CBlockTransfer::AdaptWindow(milliseconds now)
{
	constexpr std::chrono::seconds SOON{5};
	if (!m_client.GetInfo().valueBasedTypeTags) {
		m_maxBlocks = FEWEST_BLOCKS;
	} else if (m_lastReceived && now - *m_lastReceived < SOON) {
		// Each request after recent progress doubles the window up to MAX_BLOCKS; otherwise it is
		// halved, down to FEWEST_BLOCKS.
		m_maxBlocks = std::min(m_maxBlocks * 2, BlockRequest::MAX_BLOCKS);
	} else {
		m_maxBlocks = std::max(m_maxBlocks / 2, FEWEST_BLOCKS);
	}
}

/// Returns whether there were blocks that he was asked for before: somebody else has to send those.
bool CBlockTransfer::ReserveBlocks(CPartFile& file)
{
	std::vector<ByteRange> askedBefore;
	while (m_pendingBlocks.size() < m_maxBlocks) {
		const std::vector<ByteRange> blocks =
		    file.ReserveBlocks(m_client, static_cast<unsigned>(m_maxBlocks - m_pendingBlocks.size()));
		if (blocks.empty()) {
			break;
		}
		for (const ByteRange& block : blocks) {
			if (m_askedBlocks.insert(block.start).second) {
				m_pendingBlocks.push_back({.range = block, .next = block.start, .unpacker = nullptr});
			} else {
				// Kept reserved until the loop is over. If they were released at once, the file
				// could offer the same ones again and the loop might never end.
				askedBefore.push_back(block);
			}
		}
	}
	for (const ByteRange& block : askedBefore) {
		file.ReleaseBlock(block, HasSent());
	}
	return !askedBefore.empty();
}

/// He is asked for what others still owe.
bool CBlockTransfer::JoinOthers(const CPartFile& file)
{
	for (const ByteRange& block : file.FindOverdueBlocks(m_client, m_maxBlocks)) {
		if (m_askedBlocks.insert(block.start).second) {
			// The block is still reserved for somebody else. As it starts out shared, neither
			// FinishBlock nor Stop releases a reservation that isn't his.
			m_pendingBlocks.push_back(
			    {.range = block, .next = block.start, .unpacker = nullptr, .isShared = true});
		}
	}
	return !m_pendingBlocks.empty();
}

/// Takes the blocks of a slower source, when the user wants that.
bool CBlockTransfer::TakeOverBlocks(CPartFile& file)
{
	// The speed of his last finished block, capped because it is passed on in 32 bits.
	const auto speed = static_cast<uint32_t>(std::min<uint64_t>(m_lastBlockRate, UINT32_MAX));
	CUpDownClient* slower =
	    CPreferences::DropSlowSources ? file.Sources().FindSlower(speed, m_client) : nullptr;
	if (slower == nullptr) {
		return false;
	}
	LogCancel("faster source eager to transfer", *slower);
	slower->Download().CancelTransfer(DS_NONEEDEDPARTS);
	// What counts is whether anything is pending now; the slower one may have had nothing that
	// this source can send.
	ReserveBlocks(file);
	return !m_pendingBlocks.empty();
}

void CBlockTransfer::SendRequest(const CPartFile& file)
{
	BlockRequest request{.file = file.GetFileHash(), .blocks = {}};
	// Includes blocks from earlier requests that are still under way. A source without tagged
	// requests who finishes one of three gets the other two again with a new one, and relies on
	// sending none twice.
	for (const PendingBlock& block : m_pendingBlocks) {
		request.blocks.push_back(block.range);
	}
	const PeerInfo& info = m_client.GetInfo();
	m_client.SendPacket(info.valueBasedTypeTags ? WriteTaggedBlockRequest(request)
	                                            : WriteBlockRequest(request, info.supportsLargeFiles),
	    Overhead::FileRequest);
}

// --- What he sends

void CBlockTransfer::OnFileData(const PlainData& data)
{
	PendingBlock* block = TakeBytes(data.start, data.bytes.size());
	// Plain data has to continue exactly where the block stands, so repeated pieces and pieces
	// after a hole are dropped. A block that began packed takes no plain data.
	if (block == nullptr || block->unpacker != nullptr || data.start != block->next) {
		return; // some may still be on its way that we have asked for earlier
	}
	// With an inclusive end of 999 and data from 900 on, 100 bytes fit and 101 are refused.
	if (data.bytes.size() > block->range.end - data.start + 1) {
		LOG_DEBUG(LogCategory::RemoteClientProtocol,
		    CFormat("Received Blockpacket exceeds requested boundaries (requested end: %u), file: %s remote "
		            "IP: %s") %
		        block->range.end % GetFile()->GetFileName().GetPrintable() %
		        m_client.GetUserDest().GetHashCodeText());
		RejectBlock(*block);
		return;
	}
	Store(*block, data.bytes, data.bytes.size());
}

void CBlockTransfer::OnFileData(const PackedData& data)
{
	PendingBlock* block = TakeBytes(data.blockStart, data.bytes.size());
	// Without an unpacker but past its start, the block has begun as plain data, and packed pieces
	// can't continue it.
	const bool isPlain = block != nullptr && block->unpacker == nullptr && block->next != block->range.start;
	if (block == nullptr || isPlain) {
		return;
	}
	const std::optional<std::vector<uint8_t>> bytes = Unpack(*block, data.bytes);
	// An empty result is no error: the piece has given no output yet, and the unpacker keeps its
	// state for the next.
	if (!bytes) {
		RejectBlock(*block);
	} else if (!bytes->empty()) {
		m_client.GetTransfers().downloadqueue->GetBudget().AddUnpacked(bytes->size());
		Store(*block, *bytes, data.bytes.size());
	}
}

/// Nothing when the block is damaged.
std::optional<std::vector<uint8_t>> CBlockTransfer::Unpack(
    PendingBlock& block, std::span<const uint8_t> piece) const
{
	try {
		// Made for the first piece and kept, since the pieces of a block form one stream. Its
		// constructor can throw as well and is therefore inside the try.
		if (block.unpacker == nullptr) {
			block.unpacker = std::make_unique<CBlockUnpacker>(block.range.GetLength());
		}
		return block.unpacker->Unpack(piece);
	} catch (const CInvalidPacket& e) {
		LOG_DEBUG(LogCategory::ZLib, CFormat("Corrupted compressed packet for '%s' received (%s)") %
		                                 GetFile()->GetFileName().GetPrintable() % e.what());
		return std::nullopt;
	}
}

/// Counts what came. Returns the block that it belongs to, or null when nobody has asked for it.
CBlockTransfer::PendingBlock* CBlockTransfer::TakeBytes(uint64_t start, std::size_t count)
{
	const auto bytes = static_cast<uint32_t>(count);
	CTransfers& transfers = m_client.GetTransfers();
	// Counted before the search, so that unrequested data shows in the statistics, too.
	transfers.network.statistics.AddDownloadFromSoft(m_client.GetProgram().software, bytes);
	const auto block = std::ranges::find_if(m_pendingBlocks, [&](const PendingBlock& pending) {
		return pending.range.start <= start && start <= pending.range.end;
	});
	if (block == m_pendingBlocks.end()) {
		return nullptr;
	}
	// Each packed piece names the start of its block. Without the check for the unpacker, every
	// one of them would restart the clock and the rate would come out too high.
	if (start == block->range.start && block->unpacker == nullptr) {
		block->start = transfers.Now();
	}
	// Points into the vector and is valid only until m_pendingBlocks changes.
	return &*block;
}

void CBlockTransfer::Store(PendingBlock& block, std::span<const uint8_t> bytes, std::size_t travelled)
{
	constexpr uint64_t LEAST_PROGRESS = 10'000; // whoever sends less is as good as silent
	// The block moves on even if the file can use nothing of these bytes; otherwise the next piece
	// would not fit.
	const uint64_t start = std::exchange(block.next, block.next + bytes.size());
	m_rate.Add(std::min(travelled, bytes.size())); // some pack little into much
	m_fileRate.Add(bytes.size());
	const uint32_t used =
	    GetFile()->BufferReceivedData(start, bytes, m_client, static_cast<uint32_t>(travelled));
	if (used > 0) {
		m_progress += used;
		// Small pieces add up: 6,000 and another 6,000 bytes of use renew m_lastReceived with the
		// second, and the count begins at 0 again.
		if (m_progress >= LEAST_PROGRESS) {
			m_progress = 0;
			m_lastReceived = m_client.GetTransfers().Now();
		}
		m_transferred += used;
		m_lastPart = PartOf(start);
	}
	// The end is inclusive, so the block is whole once next lies behind it. FinishBlock erases it,
	// and nothing may touch it afterwards.
	if (block.next > block.range.end) {
		m_damagedBlocks = 0;
		FinishBlock(block);
	}
}

std::optional<uint16_t> CBlockTransfer::GetDownloadingPart() const
{
	if (m_pendingBlocks.empty()) {
		return std::nullopt;
	}
	// With data last from part 4 and blocks pending in 4, 4 and 5, the answer is 5; with blocks
	// only in 4 it stays 4.
	const auto next = std::ranges::find_if(m_pendingBlocks,
	    [this](const PendingBlock& block) { return PartOf(block.range.start) != m_lastPart; });
	return next == m_pendingBlocks.end() ? m_lastPart : PartOf(next->range.start);
}

/// No more of it will come. Whatever is missing can be asked for again, and he gets something else to do.
void CBlockTransfer::FinishBlock(PendingBlock& block)
{
	// At least 1 ms, so that a block that comes at once doesn't divide by zero. A difference of
	// 100,000 bytes in 500 ms gives 200,000 bytes per second.
	const auto elapsed = std::max<int64_t>((m_client.GetTransfers().Now() - block.start).count(), 1);
	m_lastBlockRate = (block.range.end - block.range.start) * 1000 / static_cast<uint64_t>(elapsed);
	// Has to come before the erasure, which ends the life of the block. The index follows from its
	// address in the vector.
	Share(block);
	m_pendingBlocks.erase(m_pendingBlocks.begin() + (&block - m_pendingBlocks.data()));
	SendBlockRequests();
}

/// What he sends is damaged: somebody else is asked for it, if there is anybody.
void CBlockTransfer::RejectBlock(PendingBlock& block)
{
	constexpr unsigned MAX_DAMAGED = 3;
	// Reads the block while it still exists, as FinishBlock erases it.
	GetFile()->Distrust(PartOf(block.range.start), m_client, m_client.GetTransfers().Now());
	// Only a block that came whole resets the count. The first two damaged ones are replaced by
	// other work; with the third in a row he leaves the file.
	if (++m_damagedBlocks >= MAX_DAMAGED) {
		m_client.Download().Leave(*GetFile());
	} else {
		FinishBlock(block);
	}
}
