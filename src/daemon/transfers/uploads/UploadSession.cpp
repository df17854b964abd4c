#include "daemon/transfers/uploads/UploadSession.h"

#include <algorithm>
#include <utility>
#include <vector>

#include <wx/intl.h>

#include "daemon/net/Network.h"
#include "daemon/net/UploadBandwidthThrottler.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/messages/BlockMessages.h"
#include "daemon/transfers/peers/ClientCredits.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/ClientTCPSocket.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/PackingTask.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadQueue.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "data/FileTypes.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

using std::chrono::milliseconds;

constexpr std::size_t PACKET_SIZE = 10'240;      ///< lets control packets through between two of them
constexpr std::size_t MAX_KNOWN_BLOCKS = 10'000; ///< that are remembered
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

/// False when some of it is missing. That its file is damaged is never the peer's fault.
bool ReadDownload(CPartFile& file, uint64_t start, std::span<uint8_t> bytes)
{
	try {
		return file.ReadData(start, bytes);
	} catch (const CSafeIOException& error) {
		throw CIOFailureException("Failed to read from requested partfile: " + error.what());
	}
}

} // namespace

UploadSession::UploadSession(CUpDownClient& client, milliseconds now)
    : m_client(client), m_start(now), m_lastActivity(now), m_lastSent(now)
{
	if (CClientTCPSocket* socket = m_client.GetSocket()) {
		(void)socket->TakeSentBytes(); // through an earlier slot
	}
}

UploadSession::~UploadSession()
{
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
	return m_hasAsked || now - m_start <= TIME_TO_ASK;
}

bool UploadSession::IsIdle(milliseconds now) const
{
	return now - m_lastActivity > (m_hasAsked ? MAX_IDLE_TIME : MAX_SILENCE);
}

void UploadSession::SendBlocks()
{
	wxString failure;
	try {
		const wxString obstacle = SendWaitingBlocks();
		if (obstacle.empty()) {
			return;
		}
		LOG_DEBUG(LogCategory::Client,
		    CFormat("Client '%s' (%s) caused error while creating packet (%s) - disconnecting client") %
		        m_client.GetUserName() % m_client.GetUserDest().GetText() % obstacle);
	} catch (const CEOFException&) {
		failure =
		    m_client.GetClientInfoText() + " requested file-data at an invalid position - disconnecting";
	} catch (const CSafeIOException& error) {
		failure = "IO failure while reading requested file: " + error.what();
	}
	if (!failure.empty() && m_client.GetTransfers().clientlist->MayShowLine()) {
		AddLogLine(LogCategory::Client, failure, LOG_CRITICAL);
	}
	m_client.GetTransfers().uploadqueue->TakeSlotAway(m_client);
}

wxString UploadSession::SendWaitingBlocks()
{
	while (!m_waiting.empty() && !m_isPacking && m_client.GetSocket() != nullptr &&
	       m_client.GetSocket()->NeedsFileData()) {
		if (wxString obstacle = SendBlock(m_waiting.front()); !obstacle.empty()) {
			return obstacle;
		}
		m_waiting.pop_front();
	}
	return {};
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
	return {};
}

wxString UploadSession::SendBlock(const Block& block)
{
	CKnownFile* file = m_client.GetTransfers().sharedfiles->GetFileByID(block.file);
	if (wxString obstacle = FindObstacle(file, block); !obstacle.empty()) {
		return obstacle;
	}
	const auto bytes = std::make_shared<std::vector<uint8_t>>(block.GetLength());
	auto* download = file->IsPartFile() ? dynamic_cast<CPartFile*>(file) : nullptr;
	if (download != nullptr) {
		if (!ReadDownload(*download, block.start, *bytes)) {
			return CFormat("Asked for incomplete block (%d - %d)") % block.start % block.end;
		}
	} else {
		if (wxString obstacle = OpenFile(*file); !obstacle.empty()) {
			return obstacle;
		}
		m_file.Seek(static_cast<int64_t>(block.start));
		m_file.Read(bytes->data(), bytes->size());
	}
	m_client.Upload().SetUploadFileID(file);
	file->GetStatistic().AddTransferred(block.GetLength());
	const FileData data{.block = block, .isFromPartFile = file->IsPartFile(), .bytes = bytes};
	if (IsWorthPacking(*file) && StartPacking(data)) {
		m_unpackedBlocks = 0;
	} else {
		++m_unpackedBlocks;
		SendPlain(data);
	}
	return {};
}

wxString UploadSession::OpenFile(CKnownFile& file)
{
	const CPath path = file.GetFilePath().JoinPaths(file.GetFileName());
	const bool isThere = path.IsFile(CPath::readable);
	if (isThere && static_cast<uint32_t>(path.GetModificationTime()) == file.GetFileDate()) {
		const bool isOpen = m_file.IsOpened() && m_file.GetFilePath().GetRaw() == path.GetRaw();
		return isOpen || m_file.Open(path, CFile::ModeRead) ? "" : "Failed to open requested file";
	}
	AddLogLine(CFormat(isThere ? _("A shared file has changed and is hashed again: %s")
	                           : _("Failed to open file (%s), removing from list of shared files.")) %
	           file.GetFileName().GetPrintable());
	if (m_file.IsOpened()) { // another one may have taken its name
		(void)m_file.Close();
	}
	CSharedFileList& files = *m_client.GetTransfers().sharedfiles;
	files.RemoveFile(file);
	files.Reload();
	return "Failed to open requested file: Removing from list of shared files!";
}

bool UploadSession::IsWorthPacking(const CKnownFile& file) const
{
	return m_client.GetInfo().dataCompVer == 1 && GetFileType(file.GetFileName()) != FILETYPE_ARCHIVE &&
	       (file.GetFileHash() != m_incompressible || m_unpackedBlocks >= BLOCKS_BETWEEN_TRIES);
}

/// False while something is still being packed for an earlier slot of his.
bool UploadSession::StartPacking(const FileData& data)
{
	const auto onEnd = [this, data](std::span<const uint8_t> packed) { OnPacked(data, packed); };
	m_isPacking = CThreadScheduler::AddTask(
	    std::make_unique<CPackingTask>(m_client.GetECID(), data.bytes, m_lateResults.Guard(onEnd)));
	return m_isPacking;
}

void UploadSession::OnPacked(const FileData& data, std::span<const uint8_t> packed)
{
	constexpr std::size_t LEAST_GAIN = 32; // a part of the block
	const std::size_t size = data.bytes->size();
	m_isPacking = false;
	m_incompressible = packed.size() > size - size / LEAST_GAIN ? data.block.file : CMD4Hash();
	if (m_client.GetSocket() == nullptr) {
		return; // the slot ends with the next tick
	}
	if (packed.size() < size) {
		SendPacked(data, packed);
	} else {
		SendPlain(data);
	}
	SendBlocks();
}

void UploadSession::SendPacked(const FileData& data, std::span<const uint8_t> packed)
{
	constexpr uint32_t HEADER = 24;
	uint64_t left = data.bytes->size();
	std::size_t packedLeft = packed.size();
	for (const std::span<const uint8_t> piece : CutIntoPieces(packed)) {
		packedLeft -= piece.size();
		const uint64_t share = packedLeft == 0 ? left : piece.size() * data.bytes->size() / packed.size();
		left -= share;
		SendPiece(WritePackedData({.file = data.block.file,
		                              .blockStart = data.block.start,
		                              .packedSize = static_cast<uint32_t>(packed.size()),
		                              .bytes = piece},
		              data.isFromPartFile),
		    piece.size(), share, HEADER);
	}
}

void UploadSession::SendPlain(const FileData& data)
{
	constexpr uint32_t HEADER = 32;
	uint64_t start = data.block.start;
	for (const std::span<const uint8_t> piece : CutIntoPieces(*data.bytes)) {
		SendPiece(
		    WritePlainData({.file = data.block.file, .start = start, .bytes = piece}, data.isFromPartFile),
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
	if (m_client.GetCredits() != nullptr) {
		m_client.GetCredits()->AddUploaded(bytes);
	}
	if (bytes != 0) {
		m_lastSent = m_lastActivity = now;
	} else if (m_hasAsked && m_client.GetSocket()->HasOutput() && now - m_lastSent <= MAX_STALL) {
		m_lastActivity = now; // he can't ask for more before he has got it
	}
	CalculateRate(bytes, now);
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
