/*
 * Runs the search of the user on servers or in Kad and passes what is found to the results.
 * StartNewSearch builds the request, ends the search before it and either starts Kad's searches or
 * asks the connected server. A global search goes on from a timer, which sends datagrams to the
 * other servers one by one, in two rounds. Answers from all three ways meet in AddResult. Late
 * answers are told apart by the queue of requests, by the round and by Kad's ids, all of which
 * EndSearch makes invalid for the old search.
 */
#include "daemon/servers/SearchList.h"

#include <algorithm>
#include <utility>

#include <wx/intl.h>

#include "daemon/servers/SearchFile.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerConnect.h"
#include "daemon/servers/ServerList.h"
#include "daemon/servers/ServerUDPSocket.h"
#include "daemon/servers/Servers.h"
#include "data/DataToText.h"
#include "data/Keywords.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/Kademlia.h"
#include "kademlia/kademlia/SearchManager.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

constexpr std::chrono::milliseconds PAUSE{750}; ///< between two servers
constexpr unsigned MAX_RECORDS = 1000;          ///< of one server in datagrams: others need room, too

} // namespace

CSearchList::CSearchList(Servers& servers) : results(servers), m_servers(servers) {}

CSearchList::~CSearchList()
{
	EndSearch();
}

wxString CSearchList::StartNewSearch(uint32_t searchId, SearchPlace place, const CSearchParams& params)
{
	if (place == KadSearch && !m_servers.kademlia.IsRunning()) {
		return _("Kad search can't be done if Kad is not running");
	}
	if (place != KadSearch && !m_servers.serverconnect->IsConnected()) {
		return _("eD2k search can't be done if eD2k is not connected");
	}
	SearchRequest request =
	    CreateSearchData(params, place == KadSearch ? SearchReader::Kad : SearchReader::Server);
	if (!request.errors.empty()) {
		wxString text;
		for (std::size_t i = 0; i < request.errors.size(); ++i) {
			AddLogLine(CFormat(_("Error %u: %s\n")) % i % request.errors[i], LOG_CONSOLE);
			text += request.errors[i] + "\n";
		}
		return text;
	}

	// A refusal up to here leaves the running search as it is. Kad may still refuse afterwards,
	// and then no search runs.
	EndSearch();
	m_currentSearchId = searchId;
	m_searchPlace = place;
	// Arc and Iso are requested as Pro, so this filter has to narrow the answers to them. Pro
	// itself needs none.
	m_typeFilter =
	    params.fileType == "Pro" || params.fileType.IsSameAs("Any", false) ? wxString() : params.fileType;
	const wxString extension = ReadExtension(params.fileExtension);
	// The dot belongs to the ending: with "*.mp3" typed this is ".mp3", which a file named
	// "songmp3" doesn't have.
	m_ending = extension.empty() ? wxString() : ToComparableForm("." + extension);
	if (place == KadSearch) {
		return StartKadSearch(params, request);
	}
	m_request = std::move(request.bytes);
	AskOwnServer();
	return {};
}

void CSearchList::AskOwnServer()
{
	// Flag and queue entry are set together: Process relies on the last entry being that of this
	// search while an answer is due.
	m_isAnswerDue = true;
	m_requests.push_back({m_searchNumber, m_servers.now()});
	CMemFile body(m_request);
	m_servers.serverconnect->SendPacket(CPacket(body, OP_EDONKEYPROT, OP_SEARCHREQUEST));
}

wxString CSearchList::StartKadSearch(const CSearchParams& params, const SearchRequest& request)
{
	auto [ids, refusal] =
	    m_servers.kademlia.GetSearches().PrepareFindKeywords(params.text, request.bytes, *this);
	if (!refusal.empty()) {
		AddLogLine(refusal, LOG_CRITICAL);
		return _("Unexpected error while attempting Kad search: ") + refusal;
	}
	m_kadSearches = std::move(ids);
	m_servers.kademlia.WarnIfAlone();
	return {};
}

void CSearchList::StopSearch()
{
	if (m_searchPlace != LocalSearch) {
		EndSearch();
	}
}

void CSearchList::OnServerLost()
{
	// No answers can come over the old connection. The flag for the due answer stays set, so that
	// OnServerConnected asks the next server.
	m_requests.clear();
	// The time of the first loss is kept, so further losses don't extend the wait: when the
	// connection is lost at 0 s and again at 70 s, the search on servers ends at the second loss.
	m_lostAt = m_lostAt.value_or(m_servers.now());
	if (m_servers.now() - *m_lostAt > PATIENCE) {
		EndOnServers(); // others may still answer
	}
}

void CSearchList::OnServerConnected()
{
	if (IsRunningOnServers()) {
		AskOwnServer();
	}
}

/// Nothing that still comes in belongs to it.
void CSearchList::EndSearch()
{
	// The set is emptied before the loop, so an OnEnd that came during StopSearch would not
	// disturb the iteration.
	for (const uint32_t search : std::exchange(m_kadSearches, {})) {
		if (m_servers.kademlia.IsRunning()) {
			m_servers.kademlia.GetSearches().StopSearch(search);
		}
	}
	EndOnServers();
	m_lostAt.reset();
	m_othersSince.reset();
	m_round = 0;
	m_answered.clear();
	// Requests already sent stay in the queue, as the server still answers them in order; the new
	// number marks them as foreign to whatever search comes next.
	++m_searchNumber;
}

bool CSearchList::IsRunningOnServers() const
{
	return m_isAnswerDue || m_nextQuestion.IsRunning();
}

void CSearchList::EndOnServers()
{
	// The round is left alone, so datagrams that are still on their way are accepted until
	// EndSearch sets it to 0.
	m_isAnswerDue = false;
	StopAskingOthers();
}

/// Whether the answer that has come in belongs to the search that runs.
bool CSearchList::TakeRequest()
{
	if (m_requests.empty()) {
		return false;
	}
	// If searches 4 and 5 were both sent, the first answer takes 4 off the queue and is dropped,
	// and the second one belongs to 5.
	const bool isOurs = m_requests.front().search == m_searchNumber;
	m_requests.pop_front();
	if (isOurs) {
		m_isAnswerDue = false;
		BeginToAskOthers();
	}
	return isOurs;
}

void CSearchList::ProcessSearchAnswer(CMemFile& answer, const CI2PAddress& server)
{
	// The request is off the queue before anything is read, so a damaged answer counts as an
	// answer, too.
	if (!TakeRequest()) {
		LOG_DEBUG(LogCategory::Searching, "Results of a search that is over");
		return;
	}
	for (uint32_t count = answer.ReadUInt32(); count > 0; --count) {
		AddResult(ReadSearchRecord(answer), server);
	}
}

// A refusal uses up the oldest request just as an answer does, and so lets a global search turn to
// the others.
void CSearchList::OnRequestRejected()
{
	(void)TakeRequest();
}

void CSearchList::Process()
{
	const CServerConnect& connection = *m_servers.serverconnect;
	const std::chrono::milliseconds now = m_servers.now();
	if (!connection.IsConnected()) {
		// Without an attempt to connect there will be no next server, so the search ends at once.
		// Reading the time of the loss requires that OnServerLost was called before.
		if (IsRunningOnServers() && (!connection.IsConnecting() || now - *m_lostAt > PATIENCE)) {
			EndOnServers();
		}
		return;
	}
	if (m_isAnswerDue && now - m_requests.back().sentAt > HEAD_START) {
		BeginToAskOthers();
	}
	const bool isAskingOthers = m_nextQuestion.IsRunning(); // which needs the connection
	while (!isAskingOthers && !m_requests.empty() && now - m_requests.front().sentAt > PATIENCE) {
		const std::chrono::milliseconds sentAt = m_requests.front().sentAt;
		// On true nothing is taken off the queue here, so the loop relies on that call to have
		// changed the queue.
		if (!m_servers.serverconnect->OnAnswerOverdue(sentAt)) {
			OnRequestRejected();
		}
	}
}

void CSearchList::BeginToAskOthers()
{
	// The time is set once for each search, so repeated calls from Process don't restart the
	// timer.
	if (m_searchPlace == GlobalSearch && !m_othersSince) {
		m_othersSince = m_servers.now();
		m_nextQuestion.CallAfter(PAUSE);
	}
}

void CSearchList::StopAskingOthers()
{
	m_nextQuestion.Stop();
	m_servers.serverlist->RemoveObserver(&m_pendingServers);
}

void CSearchList::AskNextServer()
{
	// The timer is set again first, so that each early return below means another try after the
	// pause.
	m_nextQuestion.CallAfter(PAUSE);
	const std::chrono::milliseconds now = m_servers.now();
	// If the last datagram went out 5 s ago, the first question waits another 15 s. A socket that
	// isn't ready delays it too, until PATIENCE is over.
	if (m_round == 0 && (now - m_lastDatagram < LATE_ANSWERS || !m_servers.serverudp->Ok())) {
		if (now - *m_othersSince > PATIENCE) {
			StopAskingOthers();
		}
		return;
	}
	// Each datagram renews the time, so without the check of the queue the second round would
	// pause after every server.
	const bool isPause = m_round == 2 && now - m_lastDatagram < ROUND_PAUSE && !m_pendingServers.IsActive();
	if (isPause || !m_servers.serverconnect->IsConnected()) {
		return;
	}
	m_servers.serverlist->AddObserver(&m_pendingServers);
	m_round = std::max(m_round, 1U);
	if (CServer* const server = GetNextServer()) {
		m_lastDatagram = now;
		AskServer(*server);
	} else if (m_round == 2) {
		StopAskingOthers(); // the last ones may still answer
	} else {
		m_round = 2;
		m_servers.serverlist->RemoveObserver(&m_pendingServers);
	}
}

/// One that has not answered. Null at the end of the round.
CServer* CSearchList::GetNextServer()
{
	const CServer* const current = m_servers.serverconnect->GetCurrentServer();
	CServer* server = m_pendingServers.GetNext();
	// The connected server already has the request. Skipping those that answered leaves just the
	// silent ones for the second round.
	while (server != nullptr && (server == current || m_answered.contains(server->GetDest()))) {
		server = m_pendingServers.GetNext();
	}
	return server;
}

void CSearchList::AskServer(CServer& server)
{
	CMemFile payload;
	uint8_t opcode = OP_GLOBSEARCHREQ;
	// Support for large files matters only along with search trees; a server with that flag alone
	// gets the plain request.
	if ((server.udpFlags & CServer::UDP_SEARCH_TREES) != 0) {
		opcode = OP_GLOBSEARCHREQ2;
		if ((server.udpFlags & CServer::UDP_LARGE_FILES) != 0) {
			constexpr uint8_t CAN_READ_LARGE_FILES = 0x0E;
			opcode = OP_GLOBSEARCHREQ3;
			payload.WriteUInt32(1);
			payload.WriteTag(CTagInt64(CAN_READ_LARGE_FILES, 1));
		}
	}
	payload.WriteBytes(m_request);
	LOG_DEBUG(LogCategory::ServerUDP,
	    CFormat("Sending %s to server %s") % ED2KOpcodeToString(opcode) % server.GetDest().GetHashCodeText());
	m_servers.serverudp->SendUDPPacket(CPacket(payload, OP_EDONKEYPROT, opcode), server);
}

void CSearchList::ProcessUDPSearchAnswer(SearchRecord record, const CI2PAddress& server)
{
	// Counting also marks the server as answered, even if its record is filtered out later. Before
	// the first question nothing is counted.
	if (m_round > 0 && ++m_answered[server] <= MAX_RECORDS) {
		AddResult(std::move(record), server);
	}
}

bool CSearchList::OnFile(uint32_t search, Kademlia::FoundFile file)
{
	return m_kadSearches.contains(search) &&
	       AddResult({.file = file.hash, .client = {}, .tags = std::move(file.tags)}, file.node);
}

void CSearchList::OnEnd(uint32_t search, uint32_t /*answers*/)
{
	m_kadSearches.erase(search);
}

bool CSearchList::AddResult(SearchRecord record, const CI2PAddress& server)
{
	auto file = std::make_unique<CSearchFile>(
	    std::move(record), m_currentSearchId, server, m_searchPlace == KadSearch);
	const bool hasEnding =
	    m_ending.empty() || ToComparableForm(file->GetFileName().GetPrintable()).EndsWith(m_ending);
	return hasEnding && results.AddToList(std::move(file), m_typeFilter);
}

void CSearchList::RemoveResults(uint32_t searchId)
{
	// The search ends first, so that no late answer brings back results under the removed id.
	if (searchId == m_currentSearchId) {
		EndSearch();
	}
	results.RemoveResults(searchId);
}

void CSearchList::PutResultsAside(uint32_t searchId)
{
	results.PutResultsAside(searchId);
	RemoveResults(searchId);
}

uint32_t CSearchList::GetSearchProgress() const
{
	if (m_searchPlace == KadSearch) {
		return !m_kadSearches.empty() && m_servers.kademlia.IsRunning() ? 0 : 0xFFFE;
	}
	if (!IsRunningOnServers()) {
		return 0;
	}
	if (m_searchPlace == LocalSearch) {
		return 0xFFFF;
	}
	const std::size_t count = m_servers.serverlist->GetCount();
	if (count == 0 || m_round == 2) {
		return 100;
	}
	const std::size_t left = m_pendingServers.IsActive() ? m_pendingServers.GetRemaining() : count;
	// With 30 of 40 servers left this is 100 - 75 = 25. Before the first question all are left,
	// which gives 0 and is raised to 1.
	return std::max(1U, static_cast<uint32_t>(100 - left * 100 / count)); // 0 would mean that it is over
}
