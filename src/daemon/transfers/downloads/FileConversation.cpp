// Our questions to a source about the file that we want from him, and what follows from his answers.

#include <algorithm>
#include <utility>

#include "daemon/files/FileHashing.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/messages/FileRequest.h"
#include "daemon/transfers/peers/ClientTCPSocket.h"
#include "daemon/transfers/peers/ListenSocket.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/RequestedFile.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

using std::chrono::milliseconds;

// --- Questions

bool DownloadSide::AskForDownload()
{
	// Only a new connection needs another socket, so the limit doesn't matter to those who are
	// connected. lastAsked stays as it was, since he hasn't been asked.
	if (!m_client.IsConnected() && m_client.GetTransfers().listensocket->TooManySockets()) {
		SetDownloadState(DS_TOOMANYCONNS);
		return true;
	}
	// All of this is set before the attempt, so that whatever TryToConnect sets off finds it in
	// place.
	m_aboutFile.isReaskPending = false;
	m_aboutFile.lastAsked = m_client.GetTransfers().Now();
	SetDownloadState(DS_CONNECTING);
	return m_client.TryToConnect();
}

OwnCopy DownloadSide::DescribeOwnCopy() const
{
	return {.parts = ::GetPartStatus(*m_reqfile), .completeSources = m_reqfile->GetCompleteSources()};
}

void DownloadSide::SendFileRequest()
{
	LOG_DEBUG(LogCategory::Client, "Sending file request to " + m_client.GetUserName());
	const PeerInfo& info = m_client.GetInfo();
	// With a single part no status is wanted: ProcessFileInfo takes the name as a sign that he has
	// the whole file.
	FileRequest request{.file = m_reqfile->GetFileHash(),
	    .size = m_reqfile->GetFileSize(),
	    .name = DescribeOwnCopy(),
	    .wantsStatus = m_reqfile->GetPartCount() > 1,
	    .sources = std::nullopt,
	    .wantsAICHHash = info.SupportsAICH()};
	if (info.peldaVersion != 0) {
		m_isRemoteQueueFull = true;
		SetRemoteQueueRank(0);
	}
	// The check reads the times that are changed below, so it has to come first. OnQuestion clears
	// the time of the file's last answer, which lets other sources be asked while his answer is
	// out. Version 0 stands for the first form of the question, and SendSeparateRequests chooses
	// the packet by it.
	if (CanAskForSources()) {
		constexpr uint8_t VERSION = 4; ///< of the second form of such questions
		request.sources = SourceQuestion{.version = info.supportsSourceEx2 ? VERSION : uint8_t{0}};
		m_aboutFile.owesSources = true;
		m_reqfile->Sources().OnQuestion();
		m_lastAskedForSources = m_client.GetTransfers().Now();
	}
	if (!info.multiPacket) {
		SendSeparateRequests(request);
		return;
	}
	CMemFile out;
	WriteFileRequest(out, request, info.supportsExtMultiPacket, info.extendedRequestsVer);
	m_client.SendPacket(
	    {out, OP_PELDAPROT, info.supportsExtMultiPacket ? OP_MULTIPACKET_EXT : OP_MULTIPACKET},
	    Overhead::FileRequest);
}

/// For those who take only one question at a time.
void DownloadSide::SendSeparateRequests(const FileRequest& request)
{
	// The description of our own copy must be there: it is read without a check. SendFileRequest
	// always fills it in.
	CMemFile name;
	name.WriteHash(request.file);
	WriteOwnCopy(name, *request.name, m_client.GetInfo().extendedRequestsVer);
	m_client.SendPacket({name, OP_EDONKEYPROT, OP_REQUESTFILENAME}, Overhead::FileRequest);
	if (request.wantsStatus) {
		m_client.SendPacket(AboutFile(request.file, OP_EDONKEYPROT, OP_SETREQFILEID), Overhead::FileRequest);
	}
	if (request.sources && request.sources->version == 0) {
		m_client.SendPacket(
		    AboutFile(request.file, OP_PELDAPROT, OP_REQUESTSOURCES), Overhead::SourceExchange);
	} else if (request.sources) {
		CMemFile sources;
		sources.WriteUInt8(request.sources->version);
		sources.WriteUInt16(request.sources->options);
		sources.WriteHash(request.file);
		m_client.SendPacket({sources, OP_PELDAPROT, OP_REQUESTSOURCES2}, Overhead::SourceExchange);
	}
	if (request.wantsAICHHash) {
		m_client.SendPacket(AboutFile(request.file, OP_PELDAPROT, OP_AICHFILEHASHREQ), Overhead::Other);
	}
}

/// Whether he may be asked for other sources now: the fewer there are, the more often.
bool DownloadSide::CanAskForSources() const
{
	constexpr std::chrono::minutes PAUSE_OF_FILE{5};
	constexpr std::chrono::minutes LONG_PAUSE_OF_FILE{20};
	constexpr std::size_t VERY_FEW = 10;
	constexpr std::size_t FEW_UNKNOWN = 25;
	constexpr std::size_t MOST = 1000;

	const PeerInfo& info = m_client.GetInfo();
	const std::size_t count = m_reqfile->GetSourceCount();
	// Nobody is asked when the download is nearly full. A maximum of 300 sources gives a limit of
	// 270; one of 2000 would give 1800, which is cut to 1000.
	const std::size_t limit = std::min<std::size_t>(CPreferences::MaxSourcesPerFile * 9U / 10U, MOST);
	if (!info.extProtocol || !(info.supportsSourceEx2 || info.sourceExchangeVer > 1) || count >= limit) {
		return false;
	}
	// The clock is put forward a little, so that a pause which is almost over counts as over.
	const milliseconds now = m_client.GetTransfers().Now() + SourceQuestion::TOLERANCE;
	const auto hasPassed = [now](milliseconds pause, const std::optional<milliseconds>& since) {
		return !since || now - *since > pause;
	};
	// His pause runs from his last answer, not from our last question. Whoever was asked and has
	// never answered may thus be asked again.
	const auto mayAskHim = [&](milliseconds pause) {
		return !m_lastAskedForSources || hasPassed(pause, m_lastSourceAnswer);
	};
	const std::optional<milliseconds> lastOfFile = m_reqfile->Sources().GetLastAnswer();
	if (!m_aboutFile.isCompleteSource && mayAskHim(SourceQuestion::PAUSE_OF_RARE_FILES)) {
		// Up to 10 sources, the pause of the file doesn't matter. Above that, few means few in
		// total, or few of whom we don't know that they have the file: of 200 sources with 180
		// valid ones 20 are left, which is within 25, so five minutes after the last answer are
		// enough. A complete source never gets here and has to wait for the longer pauses below.
		const bool areFew = count <= SourceQuestion::FEW_SOURCES ||
		                    count - m_reqfile->Sources().GetValidCount() <= FEW_UNKNOWN;
		if (count <= VERY_FEW || (areFew && hasPassed(PAUSE_OF_FILE, lastOfFile))) {
			return true;
		}
	}
	return mayAskHim(SourceQuestion::PAUSE) && hasPassed(LONG_PAUSE_OF_FILE, lastOfFile);
}

/// Without the hashes of the parts nothing that he sends could be checked, so they come first.
void DownloadSide::AskForSlot()
{
	if (m_downloadState == DS_DOWNLOADING) {
		return; // he has answered twice
	}
	if (!m_reqfile->IsHashSetNeeded()) {
		SendStartUploadRequest();
		return;
	}
	m_client.SendPacket(
	    AboutFile(m_reqfile->GetFileHash(), OP_EDONKEYPROT, OP_HASHSETREQUEST), Overhead::FileRequest);
	SetDownloadState(DS_REQHASHSET);
	m_aboutFile.lastAsked = m_client.GetTransfers().Now(); // he may have told his parts without a question
	// ProcessHashSet ignores hashes for which this isn't set. It goes on to SendStartUploadRequest
	// once they are accepted.
	m_connection.isHashSetPending = true;
	m_reqfile->OnHashSetAsked();
}

void DownloadSide::SendStartUploadRequest()
{
	// The hashes may arrive late, so the connection and the file are checked once more.
	if (m_client.GetSocket() == nullptr || m_reqfile == nullptr) {
		return;
	}
	// The state comes first, because OnSlot may follow at once. A slot that he gave too early is
	// used in place of a request, and the exchange makes sure that it is used only once.
	SetDownloadState(DS_ONQUEUE);
	if (std::exchange(m_connection.hasEarlySlot, false)) {
		OnSlot();
	} else {
		m_client.SendPacket(
		    AboutFile(m_reqfile->GetFileHash(), OP_EDONKEYPROT, OP_STARTUPLOADREQ), Overhead::FileRequest);
	}
}

// --- Answers

bool DownloadSide::IsAboutWantedFile(const CMD4Hash& file, const char* answer) const
{
	const bool isWanted = m_reqfile != nullptr && m_reqfile->GetFileHash() == file;
	if (!isWanted) {
		LOG_DEBUG(LogCategory::Client, CFormat("ERROR: Wrong file ID (%s; %s)") % answer %
		                                   (m_reqfile == nullptr ? "m_reqfile==NULL" : "m_reqfile!=file"));
	}
	return isWanted;
}

// The old parts must be taken from the counts before they are overwritten, and while m_reqfile is
// still the file to which they were added; else the counts would drift. An empty status only
// withdraws him and leaves his losses as they are.
void DownloadSide::SetPartStatus(const BitVector& parts)
{
	if (m_reqfile != nullptr && m_partStatus.size() > 0) {
		m_reqfile->UpdateSourcePartCounts(m_partStatus, false);
	}
	m_partStatus = parts;
	if (m_reqfile != nullptr && m_partStatus.size() > 0) {
		m_reqfile->UpdateSourcePartCounts(m_partStatus, true);
		m_aboutFile.losses = 0;
		m_aboutFile.isCalledAnew = false;
	}
}

bool DownloadSide::HasNeededParts() const
{
	// Only proved parts count as ours. If we have proved the first two of three and he has just
	// the second, the loop finds nothing. A complete source is still worth keeping then, so
	// isCompleteSource must be up to date before this is called.
	const PartStatus ours = m_reqfile->GetParts().GetProved();
	for (unsigned part = 0; part < m_reqfile->GetPartCount(); ++part) {
		if (m_partStatus.get(part) && !ours.get(part)) {
			return true;
		}
	}
	return m_aboutFile.isCompleteSource;
}

void DownloadSide::ProcessFileInfo(const CMD4Hash& file, const wxString& name)
{
	if (!IsAboutWantedFile(file, "ProcessFileInfo")) {
		return;
	}
	// The same name again is no news: CountChanges moves only when something differs.
	if (name != m_aboutFile.name) {
		m_aboutFile.name = name;
		m_reqfile->Sources().OnNews();
	}
	if (m_reqfile->GetPartCount() == 1) { // he has all of it or nothing, so nobody asks for his parts
		SetPartStatus({m_reqfile->GetPartCount(), true});
		m_aboutFile.isCompleteSource = true;
		AskForSlot();
	}
}

void DownloadSide::OnOpinion(FileOpinion opinion)
{
	// GetOpinion builds its record from m_aboutFile, so the opinion has to be stored first. The
	// caller makes sure that there is a requested file.
	m_aboutFile.opinion = std::move(opinion);
	m_reqfile->Sources().TakeOpinion(GetOpinion());
}

SourceOpinion DownloadSide::GetOpinion() const
{
	// hasGiven stays false here, for what he has given is recorded with the file's sources.
	return {.source = m_client.GetUserDest(),
	    .userName = m_client.GetUserName(),
	    .fileName = m_aboutFile.name,
	    .said = m_aboutFile.opinion};
}

void DownloadSide::ProcessFileStatus(const CMD4Hash& file, const PartStatus& status, bool isFromDatagram)
{
	if (!IsAboutWantedFile(file, "ProcessFileStatus")) {
		return;
	}
	// His status is measured by the ED2K count, which may differ from ours; WithPartCount then
	// fits it to ours. An empty status passes, as it stands for a complete file. With any other
	// length his old parts are withdrawn before the error is dealt with.
	const unsigned partCount = m_reqfile->GetED2KPartCount();
	if (status.size() != 0 && status.size() != partCount) {
		SetPartStatus({});
		const wxString fault = CFormat("ProcessFileStatus - wrong part number recv=%u  expected=%u %s") %
		                       status.size() % partCount % file.Encode();
		if (isFromDatagram) {
			throw CInvalidPacket(fault);
		}
		LOG_DEBUG(LogCategory::Client, fault);
		OnOtherSize();
		return;
	}
	// This must precede HasNeededParts, which falls back on it.
	m_aboutFile.isCompleteSource = status.size() == 0;
	SetPartStatus(WithPartCount(status, m_reqfile->GetPartCount()));
	const bool isUseful = HasNeededParts();
	// Over a connection the answer moves the conversation on: to a slot, or to the state of no
	// needed parts, where a slot that came early is given up. A datagram asks for nothing and only
	// switches between the two waiting states.
	if (!isFromDatagram && isUseful) {
		AskForSlot();
	} else if (!isFromDatagram) {
		std::exchange(m_connection.hasEarlySlot, false) ? CancelTransfer(DS_NONEEDEDPARTS)
		                                                : SetDownloadState(DS_NONEEDEDPARTS);
	} else if (m_downloadState == DS_ONQUEUE || m_downloadState == DS_NONEEDEDPARTS) {
		// A late datagram doesn't end what has begun over a connection.
		SetDownloadState(isUseful ? DS_ONQUEUE : DS_NONEEDEDPARTS);
	}
}

void DownloadSide::ProcessHashSet(const HashSet& hashes)
{
	if (!IsAboutWantedFile(hashes.file, "ProcessHashSet")) {
		return;
	}
	// The exchange lets one hash set through for each question; a second one is ignored.
	if (!std::exchange(m_connection.isHashSetPending, false)) {
		LOG_DEBUG(LogCategory::Client, "Received unsolicited hashset, ignoring it.");
		return;
	}
	if (!m_reqfile->TakeHashSet(hashes.parts)) {
		// This comes before both ways out, as one of them is an exception. A list that yields the
		// file's own hash isn't corrupt, so he is treated like somebody with another size and not
		// like a sender of rubbish.
		m_reqfile->OnHashSetOwed();
		if (CreateHashFromHashlist(hashes.parts) == hashes.file) { // they are right, but too many or too few
			OnOtherSize();
			return;
		}
		throw CInvalidPacket("Corrupted or invalid hashset received");
	}
	SendStartUploadRequest();
}
