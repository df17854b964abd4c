#include "daemon/transfers/downloads/DownloadSide.h"

#include <algorithm>
#include <array>
#include <utility>

#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/ClientTCPSocket.h"
#include "daemon/transfers/peers/ListenSocket.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/UploadSession.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "data/DataToText.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

namespace {

/// With a source who has a slot for us and doesn't send.
constexpr std::chrono::seconds PATIENCE{100};
constexpr std::chrono::seconds SHORT_PATIENCE{10};
/// With somebody who takes file data from us. His download limit may hold it up, and our question behind it.
constexpr std::chrono::seconds LONG_PATIENCE{300};

constexpr std::chrono::seconds ASK_PAUSE{300};
/// After vain calls to somebody whom we have met: he may just have been restarted, or our router.
constexpr std::array PAUSES_AFTER_CALLS{
    std::chrono::seconds(30), std::chrono::seconds(60), std::chrono::seconds(120), ASK_PAUSE};
constexpr std::size_t MAX_CALLS_TO_STRANGERS = 3;
constexpr std::chrono::minutes PAUSE_AFTER_FIRST_CALL{1}; ///< to a stranger, who may have been restarted, too

} // namespace

DownloadSide::DownloadSide(CUpDownClient& client) : m_client(client), m_transfer(client) {}

DownloadSide::~DownloadSide() = default;

// --- His connection

void DownloadSide::OnConnected()
{
	m_vainCalls = 0;
	if (m_downloadState == DS_CONNECTING && m_reqfile != nullptr) {
		SetDownloadState(DS_ASKING);
		m_aboutFile.lastAsked = m_client.GetTransfers().Now(); // the call may have taken a minute
		SendFileRequest();
	} else if (m_downloadState == DS_TOOMANYCONNS && m_aboutFile.losses == 0) {
		m_aboutFile.lastAsked.reset(); // the call that we owe him isn't needed any more
	}
}

void DownloadSide::OnReconnected()
{
	if (m_downloadState == DS_DOWNLOADING) {
		SetDownloadState(DS_ONQUEUE);
		m_aboutFile.lastAsked.reset(); // he has forgotten us with the connection
	} else if (m_downloadState == DS_ASKING || m_downloadState == DS_REQHASHSET) {
		SetDownloadState(DS_CONNECTING);
	}
	m_connection = {};
	OnAICHRequestFailed();
}

void DownloadSide::OnDisconnected()
{
	const CTransfers& transfers = m_client.GetTransfers();
	if (m_downloadState == DS_DOWNLOADING) {
		const bool hasSent = m_transfer.HasSent();
		if (!hasSent) {
			m_transfer.LeaveCorruptParts(transfers.Now());
		}
		SetDownloadState(DS_ONQUEUE);
		if (hasSent) { // else every call might end like this one
			m_aboutFile.lastAsked.reset();
		}
	} else if (m_downloadState == DS_CONNECTING && CountVainCall()) {
		SetPartStatus({m_partStatus.size(), false}); // else nobody would look for others until he is given up
		AskLater(transfers.Now());
	} else if (m_downloadState == DS_ASKING ||
	           (m_downloadState == DS_CONNECTING && m_client.GetSocket() != nullptr)) {
		transfers.clientlist->AddDeadSource(m_client); // but he may wait in our queue
		transfers.downloadqueue->RemoveSource(m_client);
	} else if (m_downloadState == DS_REQHASHSET) {
		SetDownloadState(DS_NONE); // he may stay because he waits in our queue, and is asked again then
	}
	m_connection = {};
	OnAICHRequestFailed();
}

/// A stream that ends without a word tells little: it may be our own router, or anybody's tunnels. Even the
/// router's word that he can't be reached is too little against somebody whom we have met. Returns whether he
/// is worth another call.
bool DownloadSide::CountVainCall()
{
	const CClientTCPSocket* call = m_client.GetSocket();
	if (call == nullptr) {
		return false; // he is blocked
	}
	const bool isAbsent = call->GetErrorCode() == I2PError::CantReachPeer;
	const bool isRefused = isAbsent || call->GetErrorCode() == I2PError::InvalidKey;
	if (isAbsent) {
		m_client.GetTransfers().downloadqueue->linkSources.OnAbsent(m_client.GetConnectDest());
	}
	const bool haveMet = m_client.GetUserDest().IsValid();
	++m_vainCalls;
	return haveMet ? m_vainCalls <= PAUSES_AFTER_CALLS.size()
	               : !isRefused && m_vainCalls < MAX_CALLS_TO_STRANGERS;
}

/// He stays a source, also without a connection, and is asked again after GetAskPause.
/// @param since when that pause began
void DownloadSide::AskLater(std::chrono::milliseconds since)
{
	SetDownloadState(DS_TOOMANYCONNS);
	m_aboutFile.lastAsked = since;
}

bool DownloadSide::LeaveSilentStream()
{
	if (m_client.HasLowID() || m_client.Upload().GetSession() != nullptr || m_client.OwesSharedFiles() ||
	    std::exchange(m_aboutFile.isCalledAnew, true)) {
		return false;
	}
	SetDownloadState(DS_TOOMANYCONNS);
	m_aboutFile.lastAsked.reset();
	m_client.Disconnected("Doesn't answer");
	return true;
}

std::chrono::seconds DownloadSide::GetAskPause() const
{
	if (m_vainCalls == 0) {
		return m_aboutFile.losses == 0 ? ASK_PAUSE : PAUSES_AFTER_LOSS.at(m_aboutFile.losses - 1);
	}
	if (!m_client.GetUserDest().IsValid()) {
		return m_vainCalls == 1 ? PAUSE_AFTER_FIRST_CALL : ASK_PAUSE;
	}
	return PAUSES_AFTER_CALLS.at(std::min<std::size_t>(m_vainCalls, PAUSES_AFTER_CALLS.size()) - 1);
}

void DownloadSide::OnDeleted()
{
	m_client.GetTransfers().downloadqueue->RemoveSource(m_client);
	SetRequestFile(nullptr);
	OnAICHRequestFailed();
}

// --- Where we are

void DownloadSide::SetRequestFile(CPartFile* file)
{
	if (file == m_reqfile) {
		return;
	}
	m_aboutFile = {};
	m_connection.hasEarlySlot = m_connection.isHashSetPending = false; // that was about the file before
	if (m_reqfile != nullptr) {
		m_transfer.Stop();
		SetPartStatus({});
		std::exchange(m_reqfile, nullptr)->Sources().OnStateChanged(m_client, m_downloadState, std::nullopt);
	}
	m_reqfile = file;
	if (file != nullptr) {
		file->Sources().OnStateChanged(m_client, std::nullopt, m_downloadState);
	}
}

void DownloadSide::SetDownloadState(DownloadState state)
{
	if (state == m_downloadState) {
		return;
	}
	CTransfers& transfers = m_client.GetTransfers();
	const DownloadState before = std::exchange(m_downloadState, state);
	if (m_connection.isHashSetPending && m_reqfile != nullptr) {
		m_reqfile->OnHashSetOwed(); // he has gone, or tells something else, maybe again and again
	}
	if (before == DS_DOWNLOADING) {
		m_transfer.Stop();
		if (m_client.GetSocket() != nullptr && state != DS_ERROR) {
			m_client.GetSocket()->DisableDownloadLimit();
		}
		if (state == DS_NONE) {
			SetPartStatus({});
		}
	} else if (state == DS_DOWNLOADING) {
		if (m_reqfile != nullptr) {
			transfers.downloadqueue->SetBusy(*m_reqfile);
		}
		if (m_client.GetSocket() != nullptr && CPreferences::GetDownloadLimit() != 0) {
			m_client.GetSocket()->SetDownloadLimit(0); // he gets his share with the next tick
		}
		m_transfer.Start(transfers.Now());
		m_isRemoteQueueFull = false;
		SetRemoteQueueRank(0);
	}
	if (m_reqfile != nullptr) {
		LOG_DEBUG(LogCategory::DownloadQueue,
		    CFormat("Source %s of '%s': %s") % m_client.GetDest().GetHashCodeText() %
		        m_reqfile->GetFileName().GetPrintable() % DownloadStateToStr(state, false));
		m_reqfile->Sources().OnStateChanged(m_client, before, state);
	}
}

DownloadState DownloadSide::GetShownState() const
{
	if (m_downloadState != DS_TOOMANYCONNS) {
		return m_downloadState;
	}
	return m_vainCalls > 0 ? DS_ERROR : m_aboutFile.losses > 0 ? DS_NONEEDEDPARTS : DS_TOOMANYCONNS;
}

void DownloadSide::SetRemoteQueueRank(uint16_t rank)
{
	if (rank != 0) { // whose queue is full names none
		LOG_DEBUG(LogCategory::DownloadQueue, CFormat("Source %s: we are number %u in his queue") %
		                                          m_client.GetDest().GetHashCodeText() % rank);
	}
	m_oldRemoteQueueRank = std::exchange(m_remoteQueueRank, rank);
}

bool DownloadSide::TakeSourceAnswer()
{
	const bool isExpected = std::exchange(m_aboutFile.owesSources, false);
	if (isExpected) {
		m_lastSourceAnswer = m_client.GetTransfers().Now();
	}
	return isExpected;
}

// --- Our slot

void DownloadSide::OnSlot()
{
	m_connection.isCancelSent = false; // that was about an earlier one
	if (m_reqfile == nullptr || !m_reqfile->IsReadyForData()) {
		if (SwapToAnotherFile({.ignoreSuspension = true})) { // the slot is good for all his files
			m_connection.hasEarlySlot = AskForDownload();
			return;
		}
		const bool isWantedLater = m_reqfile != nullptr && !m_reqfile->IsStopped();
		isWantedLater ? SuspendTransfer() : CancelTransfer(DS_NONE); // so somebody else gets the slot
		return;
	}
	switch (m_downloadState) {
	case DS_ONQUEUE:
	case DS_NONEEDEDPARTS: // something may be missing again
		SetDownloadState(DS_DOWNLOADING);
		m_transfer.SendBlockRequests();
		break;
	case DS_TOOMANYCONNS:              // for us to call him, but he has called us
		m_aboutFile.lastAsked.reset(); // or the slot would wait as long as the pause after a loss
		[[fallthrough]];
	case DS_CONNECTING:
	case DS_ASKING:
	case DS_REQHASHSET:
		m_connection.hasEarlySlot = true;
		break;
	case DS_DOWNLOADING:
		break;
	default:
		CancelTransfer(m_downloadState); // or he would wait for us
	}
}

void DownloadSide::OnSlotEnd()
{
	m_connection.hasEarlySlot = false;
	if (m_downloadState == DS_DOWNLOADING) {
		if (!m_transfer.HasSent()) { // and may give us one after the other
			m_transfer.LeaveCorruptParts(m_client.GetTransfers().Now());
		}
		SetDownloadState(DS_ONQUEUE);
	}
}

/// Nobody has a transfer with a download that takes no data. Some is still on its way after one has ended.
bool DownloadSide::AdmitData(const CMD4Hash& file)
{
	if (m_reqfile == nullptr) {
		CancelTransfer(DS_NONE); // he goes on as long as nobody tells him
	}
	return m_downloadState == DS_DOWNLOADING && IsAboutWantedFile(file, "ProcessBlockPacket");
}

void DownloadSide::OnFileData(const PlainData& data)
{
	if (AdmitData(data.file)) {
		m_transfer.OnFileData(data);
	}
}

void DownloadSide::OnFileData(const PackedData& data)
{
	if (AdmitData(data.file)) {
		m_transfer.OnFileData(data);
	}
}

void DownloadSide::CancelTransfer(DownloadState next)
{
	if (!std::exchange(m_connection.isCancelSent, true)) {
		m_client.SendPacket(CPacket(OP_CANCELTRANSFER, 0, OP_EDONKEYPROT), Overhead::FileRequest);
	}
	SetDownloadState(next);
}

void DownloadSide::SuspendTransfer()
{
	CancelTransfer(DS_ONQUEUE);
	m_aboutFile.lastAsked.reset();
}

float DownloadSide::GetAverageDownloadRate() const
{
	const auto time = m_transfer.GetRate().GetDuration().count();
	return time == 0 ? 0 : static_cast<float>(GetTransferredDown()) / static_cast<float>(time);
}

float DownloadSide::GetKBpsDown() const
{
	return m_transfer.GetRate().IsSilent(m_client.GetTransfers().Now()) ? 0 : m_transfer.GetRate().GetKBps();
}

void DownloadSide::WatchTransfer()
{
	const std::chrono::milliseconds now = m_client.GetTransfers().Now();
	m_transfer.GetRate().Update(now);
	// Who calls us anew has lost this stream. Routers can take a minute until they carry his first words, and
	// carry ours sooner.
	const bool hasBegunAnew = m_client.GetTransfers().listensocket->IsCalledBy(m_client.GetDest());
	const UploadSession* upload = m_client.Upload().GetSession();
	const bool isTaking = upload != nullptr && now - upload->GetLastSent() <= PATIENCE;
	const std::chrono::seconds patience = hasBegunAnew ? SHORT_PATIENCE : isTaking ? LONG_PATIENCE : PATIENCE;
	if (m_downloadState == DS_DOWNLOADING && m_transfer.HasPaused(patience, now)) {
		m_transfer.LeaveCorruptParts(now);
		if (isTaking) {
			CancelTransfer(DS_ONQUEUE);
		} else { // the stream may lead to nowhere: he is asked over a new one
			m_client.Disconnected("Sends nothing");
		}
	}
}

void DownloadSide::ShareSlowBlocks(const PartPatience& patience)
{
	const std::chrono::milliseconds now = m_client.GetTransfers().Now();
	if (m_downloadState == DS_DOWNLOADING && !m_transfer.ShareSlowBlocks(patience, now)) {
		m_transfer.LeaveCorruptParts(now);
		CancelTransfer(DS_ONQUEUE);
	}
}
