/*
 * Keeps the upload side of one peer: the file he wants, his claim to a slot, and the totals of
 * what he got. No state is stored; it is worked out from the session, the ban list and his rank,
 * so whatever changes one of these changes the state too. StartSession and EndSession enclose a
 * slot, and block requests reach the session only while it is open. Bytes and time of the running
 * session are added to the stored totals when they are asked for, and stored when it ends.
 */
#include "daemon/transfers/uploads/UploadSide.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "daemon/files/KnownFile.h"
#include "daemon/net/Accounts.h"
#include "daemon/net/BanList.h"
#include "daemon/net/Network.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/ClientTCPSocket.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadQueue.h"
#include "daemon/transfers/uploads/UploadSession.h"
#include "libs/common/Log.h"
#include "libs/platform/Clock.h"

namespace {

/// How much sooner than others somebody gets a file of that priority.
double FactorOf(FilePriority priority)
{
	// The factor multiplies the waiting time: at 0.2 somebody waits 3.5 times as long as at the
	// default 0.7 for the same score.
	switch (priority) {
	case PRIORITY_VERY_LOW:
		return 0.2;
	case PRIORITY_LOW:
		return 0.6;
	case PRIORITY_HIGH:
		return 0.9;
	case PRIORITY_VERY_HIGH:
		return 1.8;
	case PRIORITY_RELEASE:
		return 250;
	default:
		return 0.7;
	}
}

/// Those wait twice as long.
bool IsOldProgram(const CUpDownClient& client)
{
	constexpr uint8_t LAST_OLD_VERSION = 0x19;
	constexpr uint8_t FIRST_OTHER_SOFTWARE = 10;
	const uint8_t version = client.GetInfo().peldaVersion;
	// Without a version number the kind of software decides, and kinds below 10 count as old.
	return version == 0 ? client.GetProgram().software < FIRST_OTHER_SOFTWARE : version <= LAST_OLD_VERSION;
}

} // namespace

UploadSide::UploadSide(CUpDownClient& client) : m_client(client) {}

UploadSide::~UploadSide() = default;

void UploadSide::OnConnected()
{
	m_client.GetTransfers().uploadqueue->OnConnected(m_client);
}

void UploadSide::OnReconnected()
{
	if (GetUploadState() == US_UPLOADING) {
		m_client.GetTransfers().uploadqueue->RemoveFromUploadQueue(m_client);
	}
}

void UploadSide::OnDisconnected()
{
	if (GetUploadState() == US_CONNECTING && m_client.GetSocket() != nullptr) { // else he is blocked
		m_client.GetTransfers().uploadqueue->OnVainCall(m_client);
	} else {
		OnReconnected();
	}
}

void UploadSide::OnDeleted()
{
	m_client.GetTransfers().uploadqueue->RemoveFromUploadQueue(m_client);
	m_client.GetTransfers().uploadqueue->RemoveFromWaitingQueue(m_client);
	// Takes him off the file's list of uploading clients and out of its part counts, which would
	// otherwise outlive him.
	SetUploadFileID(nullptr);
}

UploadState UploadSide::GetUploadState() const
{
	// The session comes before the ban: a banned peer counts as uploading or connecting until his
	// session has ended.
	if (m_session != nullptr) {
		return m_session->IsOpen() ? US_UPLOADING : US_CONNECTING;
	}
	if (IsBanned()) {
		return US_BANNED;
	}
	return place.rank != 0 ? US_ONUPLOADQUEUE : US_NONE;
}

void UploadSide::SetUploadFileID(CKnownFile* file)
{
	if (file == m_uploadFile) {
		return;
	}
	// Another object may stand for the same content. What he told of his parts then still holds
	// and is carried over. This has to be compared before the exchange below.
	const bool isSameContent =
	    file != nullptr && m_uploadFile != nullptr && file->GetFileHash() == m_uploadFile->GetFileHash();
	if (!isSameContent && m_uploadFile != nullptr && m_uploadFile->GetUpPriority() == PRIORITY_RELEASE) {
		place.wasSkipped = false; // it was his turn for that one only
	}
	CSharedFileList& files = *m_client.GetTransfers().sharedfiles;
	CKnownFile* old = std::exchange(m_uploadFile, file);
	if (old != nullptr) {
		// Needs his part bits as they were counted for the old file, so it must run before they
		// are resized below.
		old->UpdateUploadPartCounts(m_upPartStatus, false);
		files.RemoveUploadingClient(*old, m_client);
		files.UpdateAutoUploadPriority(*old);
	}
	if (file != nullptr) {
		files.AddUploadingClient(*file, m_client);
		files.UpdateAutoUploadPriority(*file);
	}
	if (isSameContent) {
		file->UpdateUploadPartCounts(m_upPartStatus, true);
	} else {
		m_upPartStatus.setsize(file == nullptr ? 0 : file->GetPartCount(), false);
		m_upCompleteSourcesCount = 0;
	}
}

uint32_t UploadSide::CalculateScore() const
{
	constexpr uint32_t FRIEND_SCORE = 0x0FFFFFFF;
	if (m_client.GetUserName().empty() || m_client.GetUserHash().IsEmpty() || m_uploadFile == nullptr) {
		return 0;
	}
	// Stands before the check for an open slot, so a friend keeps this score while he is being
	// served. With a low ID he is ranked like anybody else.
	if (m_client.GetFriendSlot() && !m_client.HasLowID()) {
		return FRIEND_SCORE;
	}
	if (m_session != nullptr && m_session->IsOpen()) {
		return 0;
	}
	// The duration turns milliseconds into seconds. After 600 s at ratio 1 and the default
	// priority the score is 600 * 0.7 = 420, or 210 for an old program.
	const std::chrono::duration<double> waited = m_client.GetTransfers().Now() - m_waitStart;
	const double score = m_client.GetScoreRatio() * waited.count() * FactorOf(m_uploadFile->GetUpPriority()) *
	                     (IsOldProgram(m_client) ? 0.5 : 1);
	// Capped first, since converting a double that doesn't fit into the integer is undefined.
	return static_cast<uint32_t>(std::min<double>(score, std::numeric_limits<uint32_t>::max()));
}

void UploadSide::Ban()
{
	const CTransfers& transfers = m_client.GetTransfers();
	transfers.uploadqueue->RemoveFromUploadQueue(m_client);
	transfers.clientlist->TrackClient(m_client);
	transfers.network.bans->AddBannedClient(m_client.GetDest());
	LOG_DEBUG(
	    LogCategory::Client, "Client '" + m_client.GetUserName() +
	                             "' seems to be an aggressive client and is banned from the uploadqueue");
}

bool UploadSide::IsBanned() const
{
	// The ban stays on the list during a download, and can count again once that ends.
	return m_client.Download().GetDownloadState() != DS_DOWNLOADING &&
	       m_client.GetTransfers().network.bans->IsBannedClient(m_client.GetDest());
}

bool UploadSide::TakeSourceRequest(std::chrono::milliseconds now, bool isRare)
{
	const auto pause = isRare ? SourceQuestion::PAUSE_OF_RARE_FILES : SourceQuestion::PAUSE;
	// A refused question leaves the stored time alone, so asking too early doesn't prolong the
	// pause. The first question passes.
	if (m_lastSourceRequest && now - *m_lastSourceRequest + SourceQuestion::TOLERANCE <= pause) {
		return false;
	}
	m_lastSourceRequest = now;
	return true;
}

void UploadSide::AddReqBlocks(const BlockRequest& request)
{
	if (GetUploadState() != US_UPLOADING) {
		LOG_DEBUG(LogCategory::RemoteClientProtocol,
		    "UploadClient: Client tried to add requested block when not in upload slot! Prevented requested "
		    "blocks from being added.");
		return;
	}
	SetLastUpRequest();
	// May cost him the slot when a block can't be had, so don't use m_session after this call.
	m_session->AddBlocks(request, m_client.GetTransfers().Now());
}

// --- His slot

void UploadSide::StartSession()
{
	// Set his upload file before this: the session's constructor reads its priority to see whether
	// the slot is for a release.
	m_session = std::make_unique<UploadSession>(m_client, m_client.GetTransfers().Now());
}

/// To read and compress a block takes much longer than to ask for it. Whoever takes it pays with the time in
/// which it goes out to him; others could ask again and again, and give the slot back each time.
void UploadSide::EndSession()
{
	constexpr std::chrono::milliseconds WORK{20};
	// Has to be asked while the session is still here. The work is charged below only if he still
	// has a socket.
	const bool isWasted = m_session->HasReadAhead();
	m_uploadTime += m_client.GetTransfers().Now() - m_session->GetStart();
	m_transferredUp += m_session->GetSentBytes();
	m_session->Close();
	// Handed over instead of destroyed, because the slot can be taken away from within one of the
	// session's own methods, which still uses its members afterwards.
	m_client.GetTransfers().ended.Take(std::move(m_session));
	if (const CClientTCPSocket* socket = m_client.GetSocket(); isWasted && socket != nullptr) {
		m_client.GetTransfers().network.accounts->AddWork(
		    socket->GetKind(), m_client.GetUserDest(), WORK, platform::MonotonicNow());
	}
}

uint64_t UploadSide::GetTransferredUp() const
{
	return m_transferredUp + (m_session ? m_session->GetSentBytes() : 0);
}

uint32_t UploadSide::GetUploadDatarate() const
{
	return m_session ? m_session->GetRate() : 0;
}

float UploadSide::GetAverageUploadRate() const
{
	std::chrono::milliseconds time = m_uploadTime;
	if (m_session) {
		time += m_client.GetTransfers().Now() - m_session->GetStart();
	}
	// Bytes per millisecond equal kB/s: 3,000,000 bytes in 60,000 ms give 50. Zero time gives 0
	// instead of a division by zero.
	return time.count() == 0 ? 0 : static_cast<float>(GetTransferredUp()) / static_cast<float>(time.count());
}
