#include "daemon/transfers/uploads/UploadSession.h"

#include <utility>
#include <vector>

#include <wx/intl.h>

#include "daemon/files/PartMetFiles.h"
#include "daemon/net/Accounts.h"
#include "daemon/net/Network.h"
#include "daemon/net/UploadBandwidthThrottler.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "daemon/statistics/Statistics.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/messages/BlockMessages.h"
#include "daemon/transfers/messages/FileRequest.h"
#include "daemon/transfers/peers/ClientCredits.h"
#include "daemon/transfers/peers/ClientTCPSocket.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/BlockReadingTask.h"
#include "daemon/transfers/uploads/RequestedFile.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadQueue.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "data/FileTypes.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/Clock.h"

namespace {

using std::chrono::milliseconds;

constexpr std::size_t PACKET_SIZE = 10'240;      ///< lets control packets through between two of them
constexpr std::size_t MAX_KNOWN_BLOCKS = 10'000; ///< that are remembered
constexpr std::size_t LONG_BLOCK = 10'000;       ///< takes time to go out
constexpr std::chrono::minutes MAX_IDLE_TIME{3};
constexpr std::chrono::minutes MAX_STALL{10};  ///< until the router takes more for a slow peer
constexpr std::chrono::minutes MAX_SILENCE{2}; ///< of somebody who doesn't answer at all
/// Films, music and pictures don't get shorter. Now and then a block shows whether that is still so.
constexpr unsigned BLOCKS_BETWEEN_TRIES = 15;

/// Packets of about the same size.
std::vector<std::span<const uint8_t>> CutIntoPieces(std::span<const uint8_t> bytes)
{
	const std::size_t size =
	    bytes.size() > PACKET_SIZE ? bytes.size() / (bytes.size() / PACKET_SIZE) : bytes.size();
	std::vector<std::span<const uint8_t>> pieces;
	while (!bytes.empty()) {
		pieces.push_back(bytes.first(2 * size > bytes.size() ? bytes.size() : size));
		bytes = bytes.subspan(pieces.back().size());
	}
	return pieces;
}

bool HasReleasePriority(const CKnownFile* file)
{
	return file != nullptr && file->GetUpPriority() == PRIORITY_RELEASE;
}

FileOnDisk FindOnDisk(const CKnownFile& file)
{
	if (const CPartFile* download = AsDownload(file)) {
		return {.path = PartDataPath(download->GetPartMetPath()), .version = {}};
	}
	return {.path = file.GetFilePath().JoinPaths(file.GetFileName()),
	    .version = FileOnDisk::Version{.date = file.GetFileDate(), .size = file.GetFileSize()}};
}

/// Programs that change titles may leave size and date as they are.
bool IsDoubtful(const CKnownFile& file, const ReadBlock& read)
{
	const bool wasRenamed = read.file != FindOnDisk(file); // since it was read
	return read.changed != 0 && !wasRenamed && file.GetOrigin().IsKnown() &&
	       read.changed != file.GetOrigin().changed;
}

} // namespace

UploadSession::UploadSession(CUpDownClient& client, milliseconds now)
    : m_client(client), m_start(now), m_lastActivity(now), m_lastSent(now),
      m_isForRelease(HasReleasePriority(client.Upload().GetUploadFile())), m_credits(client.GetCredits())
{
	if (CClientTCPSocket* socket = m_client.GetSocket()) {
		(void)socket->TakeSentBytes(); // through an earlier slot
	}
}

UploadSession::~UploadSession() = default;

void UploadSession::Close()
{
	m_waiting.clear();
	if (CClientTCPSocket* socket = m_client.GetSocket()) {
		m_client.GetTransfers().network.throttler->RemoveFromStandardList(*socket);
		socket->ClearStandardQueue();
	}
}

void UploadSession::Open(milliseconds now)
{
	if (!m_isOpen) { // he may ask again and again
		m_isOpen = true;
		m_lastActivity = now;
	}
}

void UploadSession::AddBlocks(const BlockRequest& request, milliseconds now)
{
	for (const ByteRange& block : request.blocks) {
		LOG_DEBUG(LogCategory::Client, CFormat("Client requests File block %u-%u (%d bytes): %s") %
		                                   block.start % block.end % block.GetLength() %
		                                   m_client.GetUserDest().GetHashCodeText());
		AddBlock({.file = request.file, .start = block.start, .end = block.end}, now);
	}
	SendBlocks();
}

void UploadSession::AddBlock(const Block& block, milliseconds now)
{
	if (m_waiting.size() >= MAX_WAITING_BLOCKS) {
		LOG_DEBUG(LogCategory::RemoteClientProtocol,
		    CFormat("UploadClient: Client %s asks for too many blocks at once") %
		        m_client.GetUserDest().GetHashCodeText());
		return;
	}
	if (m_known.size() >= MAX_KNOWN_BLOCKS) {
		m_known = {m_waiting.begin(), m_waiting.end()};
	}
	if (m_known.insert(block).second) {
		m_waiting.push_back(block);
		m_hasAsked = true;
		m_lastActivity = now;
	}
}

bool UploadSession::IsInUse(milliseconds now) const
{
	constexpr std::chrono::seconds TIME_TO_ASK{10};
	constexpr std::chrono::minutes TIME_TO_BEGIN{1};
	constexpr double LEAST_RATE = 1;
	const milliseconds age = now - m_start;
	return age <= TIME_TO_BEGIN ? m_hasAsked || age <= TIME_TO_ASK : Takes(LEAST_RATE, now);
}

bool UploadSession::Takes(double rate, milliseconds now) const
{
	return static_cast<double>(m_sent) >= rate * static_cast<double>((now - m_start).count()) ||
	       IsHeldUpByLimit();
}

/// He wants more, and would take it. Whoever waits because of MayRead wants next to nothing.
bool UploadSession::IsHeldUpByLimit() const
{
	constexpr std::size_t LITTLE = 1'000; // bytes, which go out at once when it is his turn
	CClientTCPSocket* const socket = m_client.GetSocket();
	return socket != nullptr && socket->FlushOutput() &&
	       (HasReadAhead() || socket->GetWaitingFileData() > LITTLE);
}

bool UploadSession::IsIdle(milliseconds now) const
{
	return now - m_lastActivity > (m_hasAsked ? MAX_IDLE_TIME : MAX_SILENCE);
}

void UploadSession::SendBlocks()
{
	while (!m_waiting.empty() && !m_isReading && m_client.GetSocket() != nullptr) {
		const bool isNeeded = m_client.GetSocket()->NeedsFileData();
		CKnownFile* file = m_client.GetTransfers().sharedfiles->GetFileByID(m_waiting.front().file);
		if (const wxString obstacle = FindObstacle(file, m_waiting.front()); !obstacle.empty()) {
			m_next.reset();
			if (isNeeded) { // else he still takes what he has asked for before
				Refuse(obstacle);
			}
			return;
		}
		if (m_next == nullptr) {
			if (MayRead(m_waiting.front())) { // else the next tick tries again
				ReadNext(*file);
			}
			return;
		}
		if (!isNeeded) {
			return;
		}
		if (HasJumpedQueue(*file)) {
			m_client.GetTransfers().uploadqueue->WaitAnew(m_client);
			return;
		}
		const std::shared_ptr<const ReadBlock> next = std::move(m_next);
		if (next->result == ReadBlock::Result::Good) {
			if (IsDoubtful(*file, *next)) {
				m_client.GetTransfers().sharedfiles->HashAgain(*file);
			}
			SendBlock(*file, *next);
		} else if (next->file == FindOnDisk(*file)) { // else it has moved meanwhile, and is read again
			OnFailure(*file, *next);
			return;
		}
	}
}

/// To read a block takes us much the same, however short it is. Long ones take time to go out to him; of
/// single bytes, or of what packs to next to nothing, he could have thousands read in a second, so those are
/// on his account.
bool UploadSession::MayRead(const Block& block) const
{
	constexpr milliseconds WORK{1};
	if (block.GetLength() >= LONG_BLOCK && !m_wasLastShort) {
		return true;
	}
	CAccounts& accounts = *m_client.GetTransfers().network.accounts;
	const CClientTCPSocket& socket = *m_client.GetSocket();
	const milliseconds now = platform::MonotonicNow();
	if (accounts.GetPause(socket.GetKind(), socket.GetPeer(), now) > milliseconds(0)) {
		return false;
	}
	accounts.AddWork(socket.GetKind(), socket.GetPeer(), WORK, now);
	return true;
}

void UploadSession::ReadNext(CKnownFile& file)
{
	const Block& block = m_waiting.front();
	m_client.Upload().SetUploadFileID(&file);
	const auto onEnd = [this](std::shared_ptr<const ReadBlock> read) {
		m_isReading = false;
		m_next = std::move(read);
		SendBlocks();
	};
	// What an earlier slot of his has asked for may still be on its way. Then the next tick tries again.
	m_isReading = CThreadScheduler::AddTask(std::make_unique<CBlockReadingTask>(
	    wxString() << m_client.GetECID() << " " << block.file.Encode(), FindOnDisk(file),
	    ByteRange{.start = block.start, .end = block.end}, IsWorthPacking(file), m_lateResults.Guard(onEnd)));
}

wxString UploadSession::FindObstacle(const CKnownFile* file, const Block& block) const
{
	if (file == nullptr) {
		return "requested file not found";
	}
	if (m_client.GetTransfers().uploadqueue->IsSuspended(block.file)) {
		return "requested file is being moved";
	}
	if (block.end >= file->GetFileSize()) {
		return CFormat("Asked for data up to %d beyond end of file (%d)") % (block.end + 1) %
		       file->GetFileSize();
	}
	if (block.start > block.end) {
		return CFormat("Asked for invalid block (start %d > end %d)") % block.start % (block.end + 1);
	}
	if (block.GetLength() > MAX_BLOCK_SIZE) {
		return CFormat("Client requested too large block (%d > %d)") % block.GetLength() % MAX_BLOCK_SIZE;
	}
	const CPartFile* download = AsDownload(*file);
	if (download != nullptr && !download->GetParts().IsProved({.start = block.start, .end = block.end})) {
		return CFormat("Asked for incomplete block (%d - %d)") % block.start % block.end;
	}
	return {};
}

/// A file of release priority has brought him here before others, and now he wants another one.
bool UploadSession::HasJumpedQueue(const CKnownFile& file)
{
	const bool wasForRelease = std::exchange(m_isForRelease, m_isForRelease && HasReleasePriority(&file));
	return wasForRelease && !m_isForRelease && !m_client.GetFriendSlot() &&
	       m_client.GetTransfers().uploadqueue->GetWaitingCount() > 0;
}

bool UploadSession::IsWorthPacking(const CKnownFile& file) const
{
	return m_client.GetInfo().dataCompVer == 1 && GetFileType(file.GetFileName()) != FILETYPE_ARCHIVE &&
	       (file.GetFileHash() != m_incompressible || m_unpackedBlocks >= BLOCKS_BETWEEN_TRIES);
}

void UploadSession::OnFailure(CKnownFile& file, const ReadBlock& read)
{
	CTransfers& transfers = m_client.GetTransfers();
	if (read.result == ReadBlock::Result::Failed) {
		if (transfers.shownLines.Take(transfers.Now())) {
			const wxString kind = file.IsPartFile() ? "Failed to read from requested partfile: " : "";
			AddLogLine(LogCategory::Client,
			    CFormat("IO failure while reading requested file: %s%s (%s)") % kind %
			        file.GetFileName().GetPrintable() % read.failure,
			    LOG_CRITICAL);
		}
		transfers.uploadqueue->TakeSlotAway(m_client);
		TellNoFile(file.GetFileHash());
		return;
	}
	AddLogLine(CFormat(read.result == ReadBlock::Result::Changed
	                       ? _("A shared file has changed and is hashed again: %s")
	                       : _("Failed to open file (%s), removing from list of shared files.")) %
	           file.GetFileName().GetPrintable());
	transfers.sharedfiles->RemoveFile(file);
	transfers.sharedfiles->Reload();
	Refuse("Failed to open requested file: Removing from list of shared files!");
}

void UploadSession::Refuse(const wxString& reason)
{
	LOG_DEBUG(LogCategory::Client,
	    CFormat("Client '%s' (%s) caused error while creating packet (%s) - disconnecting client") %
	        m_client.GetUserName() % m_client.GetUserDest().GetHashCodeText() % reason);
	const CMD4Hash file = m_waiting.front().file;
	m_client.GetTransfers().uploadqueue->TakeSlotAway(m_client);
	if (m_client.GetTransfers().sharedfiles->GetFileByID(file) == nullptr) {
		TellNoFile(file);
	}
}

/// Then he asks for the next one at once. Otherwise he would wait for this one, and then ask again.
void UploadSession::TellNoFile(const CMD4Hash& file)
{
	if (m_client.IsConnected()) {
		m_client.SendPacket(AboutFile(file, OP_EDONKEYPROT, OP_FILEREQANSNOFIL), Overhead::FileRequest);
	}
}

void UploadSession::SendBlock(CKnownFile& file, const ReadBlock& read)
{
	constexpr std::size_t LEAST_GAIN = 32; // a part of the block
	const Block block = m_waiting.front();
	m_waiting.pop_front();
	const std::size_t size = read.bytes.size();
	file.GetStatistic().AddTransferred(size);
	if (read.packed.empty()) {
		++m_unpackedBlocks;
	} else {
		m_unpackedBlocks = 0;
		m_incompressible = read.packed.size() > size - size / LEAST_GAIN ? block.file : CMD4Hash();
	}
	const bool isPacked = !read.packed.empty() && read.packed.size() < size;
	m_wasLastShort = (isPacked ? read.packed.size() : size) < LONG_BLOCK;
	if (isPacked) {
		SendPacked(block, read, file.IsPartFile());
	} else {
		SendPlain(block, read.bytes, file.IsPartFile());
	}
}

void UploadSession::SendPacked(const Block& block, const ReadBlock& read, bool isFromPartFile)
{
	constexpr uint32_t HEADER = 24;
	const std::vector<uint8_t>& packed = read.packed;
	uint64_t left = read.bytes.size();
	std::size_t packedLeft = packed.size();
	for (const std::span<const uint8_t> piece : CutIntoPieces(packed)) {
		packedLeft -= piece.size();
		const uint64_t share = packedLeft == 0 ? left : piece.size() * read.bytes.size() / packed.size();
		left -= share;
		SendPiece(WritePackedData({.file = block.file,
		                              .blockStart = block.start,
		                              .packedSize = static_cast<uint32_t>(packed.size()),
		                              .bytes = piece},
		              isFromPartFile),
		    piece.size(), share, HEADER);
	}
}

void UploadSession::SendPlain(const Block& block, std::span<const uint8_t> bytes, bool isFromPartFile)
{
	constexpr uint32_t HEADER = 32;
	uint64_t start = block.start;
	for (const std::span<const uint8_t> piece : CutIntoPieces(bytes)) {
		SendPiece(WritePlainData({.file = block.file, .start = start, .bytes = piece}, isFromPartFile),
		    piece.size(), piece.size(), HEADER);
		start += piece.size();
	}
}

/// @param bytes on their way
/// @param share of the file that they stand for
void UploadSession::SendPiece(CPacket packet, std::size_t bytes, uint64_t share, uint32_t header)
{
	CStatistics& statistics = m_client.GetTransfers().network.statistics;
	statistics.AddUpOverhead(Overhead::FileRequest, header);
	statistics.AddUploadToSoft(m_client.GetProgram().software, static_cast<uint32_t>(bytes));
	m_client.GetSocket()->SendPacket(std::move(packet), static_cast<uint32_t>(share));
}

void UploadSession::CountSentBytes(milliseconds now)
{
	const SentBytes sent = m_client.GetSocket()->TakeSentBytes();
	const uint64_t bytes = sent.completeFiles + sent.partFiles;
	m_sent += bytes;
	const std::shared_ptr<CClientCredits>& present = m_client.GetCredits();
	if (m_credits == nullptr) {
		m_credits = present;
	}
	if (m_credits != nullptr) {
		m_credits->AddUploaded(bytes);
	}
	if (present != nullptr && present != m_credits) { // his share of the line follows these
		present->AddUploaded(bytes);
	}
	if (bytes != 0) {
		m_lastSent = m_lastActivity = now;
	} else if (now - m_lastSent <= MAX_STALL && !CanAsk()) {
		m_lastActivity = now;
	}
	CalculateRate(bytes, now);
}

/// He asks for more when he has got the last, and his question waits behind the file data that he sends: our
/// download limit may let it in minutes later.
bool UploadSession::CanAsk() const
{
	CClientTCPSocket& socket = *m_client.GetSocket();
	return socket.GetDownloadLimit() != 0U && (!m_hasAsked || socket.FlushOutput());
}

void UploadSession::CalculateRate(uint64_t bytes, milliseconds now)
{
	constexpr std::chrono::seconds WINDOW{10};
	constexpr std::chrono::seconds WARM_UP{2};
	constexpr std::chrono::seconds LONGEST_SAMPLE{1};
	if (bytes != 0 || m_samples.empty() || now - m_samples.back().time > LONGEST_SAMPLE) {
		m_samples.push_back({.time = now, .bytes = bytes});
	}
	while (now - m_samples.front().time > WINDOW) {
		m_samples.pop_front();
	}
	uint64_t sum = 0;
	for (const Sample& sample : m_samples) {
		sum += sample.bytes;
	}
	const auto span = static_cast<uint64_t>((now - m_samples.front().time).count());
	m_rate = span == 0 || now - m_start <= WARM_UP ? 0 : static_cast<uint32_t>(sum * 1'000 / span);
}
