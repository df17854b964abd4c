/*
 * Leads one search from its first contacts to its end. Candidates are kept sorted by their
 * distance from the target, and their state tells what can be done with them next. Go fills the
 * list; after that, repeated calls of JumpStart give up silent contacts, check for the end and
 * send one question at most. ProcessResponse takes in the contacts that an answer names and makes
 * the responder ready for the real request, or completes him when only nodes are looked for.
 * Finish passes on what was learned and tells the user. Go must come first and only once, as it
 * relies on an empty list.
 */
#include "kademlia/kademlia/Search.h"

#include <algorithm>
#include <set>
#include <utility>

#include "daemon/net/Network.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/Node.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

using namespace std::chrono_literals;

namespace Kademlia {

namespace {

constexpr std::chrono::milliseconds STEP = 2s;
constexpr uint32_t PAUSE_AFTER_ANSWER = 3;
constexpr uint32_t MAX_DURATION = 15 * 60;
constexpr uint32_t LONG_ENOUGH = 5 * 60;     ///< when enough have answered: somebody may always name others
constexpr uint32_t TIME_TO_CONNECT = 2 * 60; ///< the user may already search
constexpr std::size_t FIRST_CONTACTS = 50;
constexpr uint32_t HIGH_LOAD = 20;       ///< in percent
constexpr uint32_t USUAL_NEIGHBOURS = 3; ///< of a target, where a crowd may be

CUInt128 GetLargestDistance()
{
	// Zero minus one wraps around to the number with all bits set, so no distance is larger.
	CUInt128 largest;
	return largest.Subtract(CUInt128(1));
}

/// Not all searches ask in the same moment.
std::chrono::milliseconds GetFirstPause(uint32_t id)
{
	constexpr std::chrono::milliseconds TICK = 300ms;
	// The first steps lie 300 ms apart: id 1 waits 300 ms, id 6 waits 1800 ms, and id 7 only 100
	// ms, as 2100 % 2000 is 100.
	return id * TICK % STEP;
}

} // namespace

// Two clocks are in use: m_nextStep is compared with node.now in milliseconds, while m_created and
// the deadlines count the seconds of GetTime. m_kind is a reference, so what KindOf returns has to
// outlive the search.
CSearch::CSearch(Node& node, SearchType type, const CUInt128& target, uint32_t id, CSearchUser* user)
    : m_node(node), m_type(type), m_kind(KindOf(type)), m_target(target), m_id(id), m_user(user),
      m_nextStep(node.now + GetFirstPause(id)), m_created(node.GetTime())
{
}

std::size_t CSearch::GetBestCompleteLimit() const
{
	if (m_type == SearchType::Node) {
		return 1;
	}
	// Nodes come and go: what was stored with the closest ones may be further away now.
	const std::size_t limit = m_kind.purpose == SearchKind::Finds && m_answers == 0 ? 20 : 10;
	// Each answer from a crowd beyond the usual three adds a place. With 5 answers from there a
	// limit of 10 becomes 12, so 7 still have to come from further away.
	return limit + CountCrowd();
}

CUInt128 CSearch::GetCrowdEnd() const
{
	CUInt128 end;
	// If ids are spread evenly, about three users are within this distance. For 3000 users the
	// first 32 bits become 4294967295 / 3000 * 3 = 4294965. Dividing first keeps the product
	// within 32 bits, and the maximum rules out a division by zero.
	end.Set32BitChunk(
	    0, UINT32_MAX / std::max(m_node.routing.EstimateUsers(), USUAL_NEIGHBOURS) * USUAL_NEIGHBOURS);
	return end;
}

std::size_t CSearch::CountCrowd() const
{
	// This counts hasCompleted and not the state: the flag stays when AddToCompletedPeers turns
	// somebody Dead later, so the crowd doesn't seem to shrink.
	const auto answered =
	    static_cast<std::size_t>(std::count_if(m_candidates.begin(), m_candidates.lower_bound(GetCrowdEnd()),
	        [](const auto& candidate) { return candidate.second.hasCompleted; }));
	// The minimum keeps the unsigned difference from wrapping: 2 answers give 0, and 5 give 2.
	return answered - std::min<std::size_t>(answered, USUAL_NEIGHBOURS);
}

bool CSearch::IsSurrounded() const
{
	const auto answered = std::count_if(
	    m_candidates.begin(), m_candidates.lower_bound(GetCrowdEnd()), [](const auto& candidate) {
		    return candidate.second.state == State::Close || candidate.second.gotRequest;
	    });
	// Seven near ones who have named others or got the request are enough, even if none of them
	// has completed.
	return CountCrowd() > 0 || answered > 2 * std::ptrdiff_t{USUAL_NEIGHBOURS};
}

bool CSearch::ComesToUs() const
{
	constexpr std::size_t STORING = 10;
	const ContactMap closest = m_node.routing.GetClosestTo(m_target, CContact::SILENT, STORING);
	// The size is tested first, because rbegin() needs a map that isn't empty. With ten contacts
	// we must be closer than the furthest of them.
	return closest.size() < STORING ||
	       Distance(m_node.prefs.GetClientID(), m_target) < closest.rbegin()->first;
}

void CSearch::Go()
{
	const bool isOursToKeep = m_kind.purpose == SearchKind::Publishes && ComesToUs();
	if (m_kind.purpose == SearchKind::Finds || isOursToKeep) { // our own index is one of many
		// We needn't ask ourselves for the way, so the request is sent without a routing question
		// before it. This has to precede AddClosestContacts, or begin() might be somebody else.
		const ContactPtr self = m_node.GetSelf();
		AddCandidate(self);
		Candidate& own = m_candidates.begin()->second; // nobody else is there yet
		SendRequestTo(own);
		Charge(own);
	}
	const std::size_t askable = AddClosestContacts();
	LOG_DEBUG(LogCategory::KadSearch, CFormat("#%i: Go. %s ! known: %d, CONTACTS askable: %d") % m_id %
	                                      m_kind.name % m_candidates.size() % askable);
}

std::size_t CSearch::AddClosestContacts()
{
	ContactMap closest = m_node.routing.GetClosestTo(m_target, CContact::NEW, FIRST_CONTACTS);
	if (closest.size() < FIRST_CONTACTS) {
		closest = m_node.routing.GetClosestTo(m_target, CContact::SILENT, FIRST_CONTACTS);
	}
	// When the routing table has everybody, nobody can name a closer node, so the routing question
	// is left out. A lookup is the exception: naming others is all that it asks for.
	const bool isWayKnown = !IsLookup() && m_node.routing.HasEverybody();
	for (const auto& [distance, contact] : closest) {
		AddCandidate(contact, isWayKnown ? State::Close : State::Known);
	}
	return closest.size();
}

void CSearch::AddCandidate(const ContactPtr& contact, State state)
{
	// Whoever has answered isn't taken in again, under whatever id. Otherwise only the same id at
	// the same destination is a duplicate.
	if (m_heard.contains(contact->GetUDPDest())) {
		return;
	}
	const CUInt128 distance = Distance(contact->GetClientID(), m_target);
	const auto [first, last] = m_candidates.equal_range(distance);
	const bool isKnown = std::any_of(first, last,
	    [&](const auto& other) { return other.second.contact->GetUDPDest() == contact->GetUDPDest(); });
	if (!isKnown) {
		m_candidates.emplace(distance, Candidate{.contact = contact, .state = state});
	}
}

void CSearch::Charge(Candidate& candidate)
{
	candidate.state = State::Asked;
	candidate.deadline = m_node.GetTime() + m_kind.patience;
}

/// The closest one. But a crowd around the target gets only every second question.
CSearch::Candidates::iterator CSearch::ChooseNext()
{
	const auto isOpen = [](const auto& candidate) {
		return candidate.second.state == State::Known || candidate.second.state == State::Close;
	};
	// The turn changes in AskNext and not here, so JumpStart can call this beforehand without
	// using it up. If nobody is open outside, the crowd is asked after all.
	if (!m_wasOutside && IsSurrounded()) {
		const auto next = std::find_if(m_candidates.lower_bound(GetCrowdEnd()), m_candidates.end(), isOpen);
		if (next != m_candidates.end()) {
			return next;
		}
	}
	return std::ranges::find_if(m_candidates, isOpen);
}

CSearch::Candidates::iterator CSearch::FindRequested(const CI2PAddress& dest)
{
	return std::ranges::find_if(m_candidates, [&dest](const auto& candidate) {
		return candidate.second.gotRequest && candidate.second.contact->GetUDPDest() == dest;
	});
}

CUInt128 CSearch::GetWorstComplete() const
{
	const auto worst = std::find_if(m_candidates.rbegin(), m_candidates.rend(),
	    [](const auto& candidate) { return candidate.second.state == State::Complete; });
	return worst != m_candidates.rend() ? worst->first : GetLargestDistance();
}

bool CSearch::IsFinished() const
{
	const uint32_t age = m_node.GetTime() - m_created;
	const bool hasResults = m_kind.purpose != SearchKind::Publishes && m_answers >= m_kind.answers;
	const bool hasEnough = hasResults || m_completed_peers >= GetBestCompleteLimit();
	// The age limit falls from 15 to 5 minutes once enough have answered, even if closer
	// candidates are still open.
	if (m_stopping || age > (hasEnough ? LONG_ENOUGH : MAX_DURATION)) {
		return true;
	}
	// Those who were asked count as open, so the search waits for their answer or their deadline.
	const auto closestOpen = std::ranges::find_if(m_candidates, [](const auto& candidate) {
		const State state = candidate.second.state;
		return state != State::Complete && state != State::Dead;
	});
	if (closestOpen == m_candidates.end()) {
		const bool mayKnowOthersSoon = !m_node.routing.HasVerifiedContact() && age < TIME_TO_CONNECT;
		return m_kind.purpose != SearchKind::Finds || !mayKnowOthersSoon;
	}
	// Enough answers don't end the search while somebody open is closer than the furthest who has
	// completed. For a Node search one answer is enough, wherever it comes from.
	return hasEnough && (m_type == SearchType::Node || closestOpen->first >= GetWorstComplete());
}

void CSearch::GiveUpSilentContacts()
{
	constexpr uint32_t A_WHILE = 60;
	const uint32_t now = m_node.GetTime();
	const bool areOthersHeard = now - m_node.lastContact < A_WHILE; // or it may be our own network
	for (auto& [distance, candidate] : m_candidates) {
		// Dead isn't final: ProcessResponse still accepts a late routing answer and makes use of
		// it.
		if (candidate.state == State::Asked && candidate.deadline < now) {
			candidate.state = State::Dead;
			if (areOthersHeard) {
				candidate.contact->Doubt(now);
			}
		}
	}
}

bool CSearch::JumpStart()
{
	const uint32_t now = m_node.GetTime();
	if (m_node.now < m_nextStep) {
		return true;
	}
	// A small delay doesn't shift the rhythm: due at 10 s and called at 10.4 s, the next step is
	// due at 12 s. Called at 15 s, it is due at 15 s, so a long gap isn't followed by a burst of
	// steps.
	m_nextStep = std::max(m_nextStep + STEP, m_node.now);
	if (now < m_lastAnswer + PAUSE_AFTER_ANSWER) {
		return true;
	}
	GiveUpSilentContacts();
	if (!IsLookup() && ChooseNext() == m_candidates.end()) {
		AddClosestContacts(); // a search that began with the first contact knows nobody else yet
	}
	if (IsFinished()) {
		if (m_type == SearchType::NodeComplete && m_answers > 0) {
			OnNodesFound();
		}
		return false;
	}
	AskNext();
	return true;
}

void CSearch::OnNodesFound()
{
	// A search for our own id isn't used as a measurement; it allows publishing instead, however
	// many have answered.
	if (m_target == m_node.prefs.GetClientID()) {
		m_node.mayPublish = true;
		return;
	}
	constexpr std::ptrdiff_t ENOUGH = 10;
	const auto closest = std::ranges::count(
	    m_candidates, State::Complete, [](const auto& candidate) { return candidate.second.state; });
	if (closest >= ENOUGH) {
		m_node.routing.OnMeasured(static_cast<std::size_t>(closest), GetWorstComplete());
	}
}

void CSearch::AskNext()
{
	const auto next = ChooseNext();
	// This is cleared before any return, so that a search with nobody left to ask doesn't count as
	// waiting.
	m_isWaiting = false;
	if (next == m_candidates.end()) {
		return;
	}
	Candidate& candidate = next->second;
	const bool isDataStep = candidate.state == State::Close;
	const CUInt128 worst = GetWorstComplete();
	// The search may be going on only for a closer one who has yet to answer. Somebody as far away
	// as the furthest completed one can't improve the result, so he is dropped without a question.
	if (m_completed_peers >= GetBestCompleteLimit() && next->first >= worst) {
		LOG_DEBUG(
		    LogCategory::KadSearch, CFormat("#%i: JumpStart %s. worst_complete=%s < %s - nothing to do") %
		                                m_id % m_kind.name % Shorten(worst) % Shorten(next->first));
		candidate.state = State::Dead;
		return;
	}
	if (!m_node.listener.MayAsk(*candidate.contact, isDataStep ? m_kind.request : KADEMLIA2_REQ)) {
		// Liars may name somebody whom they have invented to all searches: none waits for him.
		m_isWaiting = m_node.routing.HasAnswered(candidate.contact->GetUDPDest());
		// Whoever keeps his state can be chosen again in a later step.
		candidate.state = m_isWaiting ? candidate.state : State::Dead;
		return;
	}
	if (isDataStep) {
		SendRequestTo(candidate);
	} else {
		SendFindPeersForTarget(*candidate.contact);
	}
	Charge(candidate);
	// Only a question that was really sent changes the turn between the crowd and the others.
	m_wasOutside = next->first >= GetCrowdEnd();
}

void CSearch::SendFindPeersForTarget(const CContact& contact)
{
	CMemFile out;
	out.WriteUInt8(m_kind.contacts);
	out.WriteUInt128(m_target);
	out.WriteUInt128(contact.GetClientID());
	out.WriteUInt128(m_node.prefs.GetClientID());
	Send(out, contact.SpeaksKad2() ? KADEMLIA2_REQ : KADEMLIA_REQ_DEPRECATED, contact);
}

void CSearch::Send(const CMemFile& payload, uint8_t opcode, const CContact& contact)
{
	m_node.listener.SendPacket(payload, opcode, Receiver(contact));
}

/// After an answer others come first. Our own index answers at once, which costs nobody anything.
void CSearch::Rest(const CI2PAddress& from)
{
	if (from != m_node.network.own.datagramDest) {
		m_lastAnswer = m_node.GetTime();
	}
}

void CSearch::AddToCompletedPeers(Candidate& candidate)
{
	// Each candidate counts once, however many answers he sends.
	if (std::exchange(candidate.hasCompleted, true)) {
		return;
	}
	candidate.state = State::Complete;
	++m_completed_peers;
	const auto isComplete = [](const auto& other) { return other.second.state == State::Complete; };
	// He is already Complete here and counts himself. If he is the eleventh with a limit of 10,
	// the furthest of them becomes Dead, which brings GetWorstComplete closer, while
	// m_completed_peers stays as it is.
	if (static_cast<std::size_t>(std::ranges::count_if(m_candidates, isComplete)) > GetBestCompleteLimit()) {
		std::find_if(m_candidates.rbegin(), m_candidates.rend(), isComplete)->second.state = State::Dead;
	}
}

void CSearch::ForgetOtherIds(const CI2PAddress& dest)
{
	m_heard.insert(dest);
	std::erase_if(m_candidates, [&dest](const auto& candidate) {
		return candidate.second.state == State::Known && candidate.second.contact->GetUDPDest() == dest;
	});
}

std::set<CUInt128> CSearch::GetIdsAsked(const CI2PAddress& dest) const
{
	std::set<CUInt128> ids;
	for (const auto& [distance, candidate] : m_candidates) {
		if (candidate.state != State::Known && candidate.contact->GetUDPDest() == dest) {
			ids.insert(candidate.contact->GetClientID());
		}
	}
	return ids;
}

bool CSearch::ProcessResponse(const CI2PAddress& from, const std::vector<ContactPtr>& contacts)
{
	std::vector<Candidate*> responders; // liars may have told us of him under other ids, too
	for (auto& [distance, candidate] : m_candidates) {
		// Whoever got the real request owes us no contacts any more, so he is not a responder.
		const bool wasAsked = candidate.state == State::Asked || candidate.state == State::Dead;
		if (wasAsked && !candidate.gotRequest && candidate.contact->GetUDPDest() == from) {
			responders.push_back(&candidate);
		}
	}
	if (responders.empty()) {
		LOG_DEBUG(LogCategory::KadSearch,
		    CFormat("Node %s sent contacts but was not known to this search process") %
		        from.GetHashCodeText());
		return false;
	}
	Rest(from);
	// The pointers in responders stay valid: only Known candidates are erased, and a multimap
	// leaves its other elements in place, also when AddCandidate inserts more.
	ForgetOtherIds(from);
	if (contacts.size() > m_kind.contacts) {
		LOG_DEBUG(LogCategory::KadSearch,
		    CFormat("Node %s sent more contacts than requested on a routing query, ignoring response") %
		        from.GetHashCodeText());
		// The answer counts as heard, but none of its contacts is used, and none of his ids is
		// asked further.
		std::ranges::for_each(responders, [](Candidate* responder) { responder->state = State::Dead; });
		return false;
	}
	if (m_type != SearchType::Node) {
		std::set<CI2PAddress> dests; // many ids at one place would surround the target
		for (const ContactPtr& contact : contacts) {
			if (dests.insert(contact->GetUDPDest()).second) {
				AddCandidate(contact);
			}
		}
	}
	if (IsLookup()) {
		++m_answers;
		// The candidates are sorted, so the first responder is the one whose id is closest to the
		// target. One answer completes one id only.
		AddToCompletedPeers(*responders.front());
	} else {
		std::ranges::for_each(responders, [](Candidate* responder) { responder->state = State::Close; });
	}
	return true;
}

void CSearch::Finish()
{
	LOG_DEBUG(LogCategory::KadSearch, CFormat("#%i:  deleted search") % m_id);
	// Nobody keeps others from publishing by saying that he is full while somebody else has room.
	if (const uint8_t load = m_lowestLoad.value_or(0);
	    m_type == SearchType::StoreKeyword && load > HIGH_LOAD) {
		// The rest grows with the load: at 50 percent it is about half of MAX_REST. Without any
		// report the load is 0 and there is no rest.
		m_node.index.AddLoad(m_target, m_node.GetTime() + CIndexed::MAX_REST / 100 * load);
	}
	ReportSources();
	// The pointer is cleared before the call, so the user can't be told twice.
	if (CSearchUser* const user = std::exchange(m_user, nullptr)) {
		user->OnEnd(m_id, m_completed_peers);
	}
}

} // namespace Kademlia
