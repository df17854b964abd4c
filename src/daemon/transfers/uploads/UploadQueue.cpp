#include "daemon/transfers/uploads/UploadQueue.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <ranges>

#include <wx/intl.h>

#include "daemon/files/KnownFile.h"
#include "daemon/net/Network.h"
#include "daemon/net/UploadBandwidthThrottler.h"
#include "daemon/statistics/Statistics.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/ClientTCPSocket.h"
#include "daemon/transfers/peers/ListenSocket.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadSession.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

namespace {

using std::chrono::milliseconds;

constexpr std::chrono::hours PATIENCE{1}; ///< with somebody who waits and doesn't ask again
/// Three of the usual intervals: he may be gone.
constexpr std::chrono::minutes LONGEST_SILENCE{15};
constexpr std::chrono::minutes RANKING_INTERVAL{2};
constexpr std::chrono::hours LONGEST_SLOT{1};
/// For somebody who takes much less than a slot is meant for. The line is idle beside him, but without a
/// limit nobody knows how much more it could carry, and so there aren't more slots.
constexpr std::chrono::minutes LONGEST_SLOW_SLOT{10};
constexpr std::chrono::minutes TIME_TO_USE{2}; ///< a slot, or it goes to others
constexpr uint64_t MOST_BYTES = 10'485'760;    ///< through one slot
constexpr std::size_t MIN_SLOTS = 2;
constexpr std::size_t MAX_SLOTS = 250;

std::size_t ClampSlots(double slots)
{
	return static_cast<std::size_t>(std::clamp(slots, 1.0 * MIN_SLOTS, 1.0 * MAX_SLOTS));
}

/// The code of a destination that stands in log lines.
wxString NameOf(const CUpDownClient& client)
{
	return client.GetUserDest().GetHashCodeText();
}

/// However many only take, whoever gives gets his files.
unsigned GetWeight(const CUpDownClient& client)
{
	constexpr unsigned MOST = 10;
	return client.GetFriendSlot() ? MOST : static_cast<unsigned>(std::lround(client.GetScoreRatio()));
}

bool IsReachable(const CUpDownClient& client)
{
	return client.IsConnected() || !(client.HasLowID() || client.Upload().place.isAway);
}

} // namespace

bool CUploadQueue::HasUploadSlot(const CUpDownClient& client) const
{
	return client.Upload().GetSession() != nullptr;
}

bool CUploadQueue::IsOnUploadQueue(const CUpDownClient& client) const
{
	return client.Upload().place.rank != 0;
}

std::vector<CClientRef> CUploadQueue::GetWaitingClientsByDest(const CI2PAddress& udpDest) const
{
	std::vector<CClientRef> clients = m_transfers.clientlist->GetClientsByUDPDest(udpDest);
	std::erase_if(clients, [&](const CClientRef& client) { return !IsOnUploadQueue(*client); });
	return clients;
}

// --- Somebody asks

void CUploadQueue::AddClientToQueue(CUpDownClient& client)
{
	if (client.Upload().IsBanned()) {
		LOG_DEBUG(LogCategory::UploadQueue, CFormat("not adding banned client %s") % NameOf(client));
		return;
	}
	client.Upload().SetLastUpRequest();
	if (IsOnUploadQueue(client)) {
		AnswerWaitingClient(client);
		return;
	}
	if (CKnownFile* file = client.Upload().GetUploadFile()) {
		file->GetStatistic().AddRequest();
	}
	if (HasUploadSlot(client)) {
		SendAccept(client);
	} else {
		GivePlace(client);
	}
}

bool CUploadQueue::IsFull() const
{
	return m_waitinglist.size() >= std::size_t{CPreferences::QueueSizePref} * 100;
}

/// A slot when there is one, or a place among those who wait. Strangers can take all places, but not those of
/// friends and of whoever has given us something.
void CUploadQueue::GivePlace(CUpDownClient& client)
{
	if (IsFull() && !client.IsFriend() && client.GetScoreRatio() <= 1) {
		LOG_DEBUG(LogCategory::UploadQueue,
		    CFormat("client %s rejected because of a huge queue.") % NameOf(client));
		return;
	}
	client.Upload().SetWaitStart(m_transfers.Now());
	if (m_waitinglist.empty() && IsTimeForNextSlot() && CountUsedSlots() < GetMaxSlots() &&
	    MayHaveSlot(client)) {
		LOG_DEBUG(LogCategory::UploadQueue, CFormat("Start uploading to client %s.") % NameOf(client));
		m_lastStartUpload = m_transfers.Now();
		StartUpload(client);
		return;
	}
	LOG_DEBUG(LogCategory::UploadQueue, CFormat("adding client %s to waiting list.") % NameOf(client));
	AddToWaitingList(client);
	client.Upload().SendRankingInfo();
}

void CUploadQueue::AnswerWaitingClient(CUpDownClient& client)
{
	const std::size_t slots = GetMaxSlots() + (m_allowLowIdSlot ? 1 : 0);
	if (client.Upload().place.wasSkipped && CountUsedSlots() < slots && MayHaveSlot(client)) {
		RemoveFromWaitingQueue(client);
		StartUpload(client);
		m_allowLowIdSlot = false;
		LOG_DEBUG(LogCategory::UploadQueue, CFormat("LowID? client %s added") % NameOf(client));
		return;
	}
	LOG_DEBUG(LogCategory::UploadQueue, CFormat("Sending ranking info to client %s") % NameOf(client));
	client.Upload().SendRankingInfo();
}

// --- Those who wait

void CUploadQueue::AddToWaitingList(CUpDownClient& client)
{
	QueuePlace& place = client.Upload().place;
	place.score = CalculateScore(client);
	// All others have the scores of the last ranking, which is never old.
	const auto next = std::ranges::upper_bound(m_waitinglist, place.score, std::greater(),
	    [](const CClientRef& other) { return other->Upload().place.score; });
	const auto rank = static_cast<std::size_t>(next - m_waitinglist.begin());
	m_waitinglist.insert(next, client.GetRef());
	NumberWaitingList(rank);
}

bool CUploadQueue::RemoveFromWaitingQueue(CUpDownClient& client)
{
	const std::size_t rank = client.Upload().place.rank;
	if (rank == 0) {
		return false;
	}
	m_waitinglist.erase(m_waitinglist.begin() + static_cast<std::ptrdiff_t>(rank - 1));
	NumberWaitingList(rank - 1);
	client.Upload().place = {};
	return true;
}

void CUploadQueue::MovePlace(CUpDownClient& from, CUpDownClient& to)
{
	if (!RemoveFromWaitingQueue(from) || HasUploadSlot(to)) {
		return;
	}
	if (IsOnUploadQueue(to)) { // he has asked before we knew who he is
		to.Upload().SetWaitStart(std::min(from.Upload().GetWaitStart(), to.Upload().GetWaitStart()));
		return;
	}
	if (to.Upload().GetUploadFile() == nullptr) {
		to.Upload().SetUploadFileID(from.Upload().GetUploadFile());
	}
	to.Upload().SetWaitStart(from.Upload().GetWaitStart());
	to.Upload().SetLastUpRequest();
	AddToWaitingList(to);
}

void CUploadQueue::NumberWaitingList(std::size_t first)
{
	for (std::size_t i = first; i < m_waitinglist.size(); ++i) {
		m_waitinglist[i]->Upload().place.rank = static_cast<uint16_t>(i + 1);
	}
}

bool CUploadQueue::MayHaveSlot(const CUpDownClient& client) const
{
	const CKnownFile* file = client.Upload().GetUploadFile();
	return file != nullptr && !client.Upload().IsBanned() && !IsSuspended(file->GetFileHash()) &&
	       m_transfers.sharedfiles->GetFileByID(file->GetFileHash()) != nullptr;
}

/// Whoever may be gone comes last.
uint32_t CUploadQueue::CalculateScore(const CUpDownClient& client) const
{
	const bool isSilent = m_transfers.Now() - client.Upload().GetLastUpRequest() > LONGEST_SILENCE;
	return isSilent || !MayHaveSlot(client) ? 0 : client.Upload().CalculateScore();
}

void CUploadQueue::PurgeWaitingList()
{
	const milliseconds now = m_transfers.Now();
	const milliseconds patience = IsFull() ? milliseconds(LONGEST_SILENCE) : PATIENCE;
	const std::vector<CClientRef> clients = m_waitinglist;
	// Whoever goes has those behind him numbered anew, and the silent stand at the end.
	for (const CClientRef& client : clients | std::views::reverse) {
		const CKnownFile* file = client->Upload().GetUploadFile();
		const bool isFileThere = // or may yet be found
		    file != nullptr && m_transfers.sharedfiles->FindOwnFile(file->GetFileHash()) != nullptr;
		if (isFileThere && now - client->Upload().GetLastUpRequest() <= patience) {
			continue;
		}
		RemoveFromWaitingQueue(*client);
		if (client->GetSocket() == nullptr) {
			client->Disconnected("AddUpNextClient - purged");
		}
	}
}

void CUploadQueue::AddUpNextClient()
{
	m_lastRanking = m_transfers.Now();
	PurgeWaitingList();
	for (const CClientRef& client : m_waitinglist) {
		client->Upload().place.score = CalculateScore(*client);
	}
	std::ranges::stable_sort(
	    m_waitinglist, std::greater(), [](const CClientRef& client) { return client->Upload().place.score; });
	NumberWaitingList();
}

CClientRef CUploadQueue::TakeNextClient()
{
	AddUpNextClient();
	for (std::size_t i = 0; i < m_waitinglist.size(); ++i) {
		const CClientRef client = m_waitinglist[i];
		if (!MayHaveSlot(*client)) {
			continue;
		}
		if (IsReachable(*client)) {
			RemoveFromWaitingQueue(*client);
			for (; i < m_waitinglist.size(); ++i) {
				m_waitinglist[i]->Upload().place.wasSkipped = false;
			}
			m_allowLowIdSlot = true;
			return client;
		}
		client->Upload().place.wasSkipped = true;
	}
	return {};
}

/// Others may have taken all slots for an hour. There is one more for the friend, and a tenth more for
/// givers.
CClientRef CUploadQueue::TakeFavouredClient()
{
	const bool hasRoomForGiver = CountUsedSlots() < GetMaxSlots() + 1 + GetMaxSlots() / 10;
	const auto next = std::ranges::find_if(m_waitinglist, [&](const CClientRef& client) {
		const bool isFavoured = client->GetFriendSlot() || (hasRoomForGiver && GetWeight(*client) > 1);
		return isFavoured && IsReachable(*client) && MayHaveSlot(*client);
	});
	const CClientRef client = next == m_waitinglist.end() ? CClientRef() : *next;
	if (client.IsLinked()) {
		RemoveFromWaitingQueue(*client);
	}
	return client;
}

// --- Those who have a slot

std::size_t CUploadQueue::GetMaxSlots() const
{
	const double perSlot = CPreferences::SlotAllocation;
	const uint16_t limit = CPreferences::MaxUpload;
	if (perSlot == 0 || (limit != 0 && limit < 10)) {
		return MIN_SLOTS;
	}
	if (limit != 0) {
		return ClampSlots(limit / perSlot + 0.5);
	}
	const double rate = m_transfers.network.statistics.GetMaxUploadRate() / 1'024;
	const std::size_t slots = ClampSlots(rate / perSlot + 2);
	LOG_DEBUG(LogCategory::UploadSlots,
	    CFormat(
	        "max upload rate: %f kB/s,    client slot: %f kB/s     ==> max slots: %d (actual slots: %d)") %
	        rate % perSlot % slots % m_uploadinglist.size());
	return slots;
}

/// A few don't count: those who ask for nothing may be gone, and who takes next to nothing leaves the line to
/// others.
std::size_t CUploadQueue::CountUsedSlots() const
{
	constexpr std::ptrdiff_t MOST_UNUSED = 3;
	const auto unused = std::ranges::count_if(m_uploadinglist,
	    [&](const CClientRef& client) { return !client->Upload().GetSession()->IsInUse(m_transfers.Now()); });
	return m_uploadinglist.size() - static_cast<std::size_t>(std::min(unused, MOST_UNUSED));
}

bool CUploadQueue::IsTimeForNextSlot() const
{
	constexpr milliseconds PAUSE{999};
	return (!m_lastStartUpload || m_transfers.Now() - *m_lastStartUpload > PAUSE) &&
	       !m_transfers.listensocket->TooManySockets();
}

void CUploadQueue::StartUpload(CUpDownClient& client)
{
	m_uploadinglist.push_back(client.GetRef());
	client.Upload().StartSession();
	client.Upload().GetUploadFile()->GetStatistic().AddAccepted();
	if (client.IsConnected()) {
		SendAccept(client);
	} else {
		client.TryToConnect(true); // see OnConnected
	}
}

void CUploadQueue::SendAccept(CUpDownClient& client)
{
	CClientTCPSocket* socket = client.GetSocket();
	if (socket == nullptr) {
		return;
	}
	const auto slot = std::ranges::find(m_uploadinglist, &client, &CClientRef::Get);
	m_transfers.network.throttler->AddToStandardList(
	    static_cast<std::size_t>(slot - m_uploadinglist.begin()), *socket);
	client.Upload().GetSession()->Open(m_transfers.Now());
	client.SendPacket(CPacket(OP_ACCEPTUPLOADREQ, 0, OP_EDONKEYPROT), Overhead::FileRequest);
}

void CUploadQueue::OnConnected(CUpDownClient& client)
{
	if (client.Upload().GetUploadState() == US_CONNECTING) {
		SendAccept(client);
	}
}

void CUploadQueue::OnVainCall(CUpDownClient& client)
{
	RemoveFromUploadQueue(client);
	AddToWaitingList(client);
	client.Upload().place.wasSkipped = client.Upload().place.isAway = true;
}

bool CUploadQueue::RemoveFromUploadQueue(CUpDownClient& client)
{
	m_transfers.clientlist->TrackClient(client);
	UploadSession* session = client.Upload().GetSession();
	if (session == nullptr) {
		return false;
	}
	if (client.GetSocket() != nullptr) {
		session->CountSentBytes(m_transfers.Now());
	}
	std::erase(m_uploadinglist, client.GetRef());
	constexpr std::chrono::seconds MOMENT{2};
	if (m_transfers.Now() - session->GetStart() <= MOMENT) {
		m_lastStartUpload.reset(); // thousands of small files would take hours, or he has never wanted it
	}
	CStatistics& statistics = m_transfers.network.statistics;
	if (client.Upload().GetTransferredUp() == 0) {
		statistics.AddFailedUpload();
	} else {
		statistics.AddSuccessfulUpload(m_transfers.Now() - session->GetStart());
	}
	client.Upload().EndSession();
	return true;
}

bool CUploadQueue::TakeSlotAway(CUpDownClient& client)
{
	if (!RemoveFromUploadQueue(client)) {
		return false;
	}
	if (client.IsConnected()) {
		client.SendPacket(CPacket(OP_OUTOFPARTREQS, 0, OP_EDONKEYPROT), Overhead::FileRequest);
	}
	return true;
}

/// Files of release priority may take as long as they want, unless that leaves too little for others.
bool CUploadQueue::MayHaveMore(const CUpDownClient& client) const
{
	const auto isFavoured = [](const CUpDownClient& other) {
		return other.GetFriendSlot() || other.Upload().GetSession()->IsForRelease();
	};
	const auto favoured =
	    std::ranges::count_if(m_uploadinglist, [&](const CClientRef& other) { return isFavoured(*other); });
	return isFavoured(client) && static_cast<std::size_t>(favoured) <= GetMaxSlots() / 2;
}

void CUploadQueue::WaitAnew(CUpDownClient& client)
{
	TakeSlotAway(client);
	GivePlace(client);
}

/// Of his slot, when others wait.
bool CUploadQueue::HasHadEnough(const CUpDownClient& client, milliseconds now) const
{
	if (client.GetFriendSlot()) {
		return false;
	}
	constexpr double MUCH = 0.75; // of what the slot is meant for
	const UploadSession& session = *client.Upload().GetSession();
	const milliseconds time = now - session.GetStart();
	const milliseconds longest =
	    session.Takes(MUCH * CPreferences::SlotAllocation, now) ? LONGEST_SLOT : LONGEST_SLOW_SLOT;
	const bool isWasted = time > TIME_TO_USE && !session.IsInUse(now);
	const bool isSpent = time > longest || session.GetSentBytes() > MOST_BYTES;
	return isWasted || (isSpent && !MayHaveMore(client));
}

// --- Periodic work

void CUploadQueue::Process(milliseconds now)
{
	const bool canStart = !m_waitinglist.empty() && IsTimeForNextSlot();
	const bool isSlotWanted = canStart && CountUsedSlots() >= GetMaxSlots();
	if (canStart) {
		const CClientRef next = isSlotWanted ? TakeFavouredClient() : TakeNextClient();
		if (next.IsLinked() || !isSlotWanted) {
			m_lastStartUpload = now;
		}
		if (next.IsLinked()) {
			StartUpload(*next);
		}
	}
	FeedSlots(now, isSlotWanted);
	const uint64_t sent = m_transfers.network.throttler->TakeSentBytes();
	m_transfers.network.statistics.AddUploadedBytes(static_cast<uint32_t>(sent));
	if (now - m_lastRanking > RANKING_INTERVAL) {
		AddUpNextClient();
	}
}

/// @param isSlotWanted somebody else should get one of them
void CUploadQueue::FeedSlots(milliseconds now, bool isSlotWanted)
{
	const std::vector<CClientRef> clients = m_uploadinglist;
	for (const CClientRef& client : clients) {
		UploadSession* session = client->Upload().GetSession();
		if (session == nullptr) {
			continue; // somebody before him has taken him along
		}
		if (client->GetSocket() == nullptr) {
			RemoveFromUploadQueue(*client);
			client->Disconnected("CUploadQueue::Process");
			continue;
		}
		session->CountSentBytes(now);
		client->GetSocket()->SetWeight(GetWeight(*client));
		if (session->IsIdle(now)) {
			TakeSlotAway(*client); // until he asks again: else he gets it back at once, and doesn't use it
		} else if (isSlotWanted && HasHadEnough(*client, now)) {
			isSlotWanted = false;
			WaitAnew(*client);
		} else {
			session->SendBlocks();
		}
	}
}

// --- Files that are being moved

void CUploadQueue::SuspendUpload(const CMD4Hash& file)
{
	LOG_DEBUG(LogCategory::UploadQueue, "Suspending upload of file: " + file.Encode());
	m_suspendedlist.insert(file);
	const std::vector<CClientRef> clients = m_uploadinglist;
	for (const CClientRef& client : clients) {
		const CKnownFile* wanted = client->Upload().GetUploadFile();
		if (wanted != nullptr && wanted->GetFileHash() == file && TakeSlotAway(*client)) {
			AddToWaitingList(*client);
			client->Upload().SendRankingInfo();
		}
	}
}

void CUploadQueue::ResumeUpload(const CMD4Hash& file)
{
	m_suspendedlist.erase(file);
	LOG_DEBUG(LogCategory::UploadQueue, "Resuming uploads of file: " + file.Encode());
}
