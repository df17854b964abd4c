/*
 * Keeps the same contacts in two places that must agree: a tree of zones by distance from our own
 * id, and a map by datagram destination. A contact on his way in is checked against the filter,
 * then either refreshes the one known at his destination or is inserted, where leaves are split or
 * a lot decides whose place he gets. The id determines the leaf, so a changed id means removal and
 * a new insertion. Process is driven by the caller's clock and goes through the leaves to drop,
 * ping and look up.
 */
#include "kademlia/routing/RoutingTable.h"

#include <algorithm>
#include <ranges>
#include <tuple>
#include <utility>

#include "daemon/net/IPFilter.h"
#include "daemon/net/Network.h"
#include "data/MD4.h"
#include "data/MemFile.h"
#include "libs/common/ContainerHelpers.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

namespace Kademlia {

namespace {

constexpr int BOOTSTRAP_DEPTH = 5;
constexpr uint32_t TIME_TO_PROVE = 60;
constexpr uint32_t CHECK_INTERVAL = 60;    ///< of one contact in each region
constexpr uint32_t REGION_INTERVAL = 3600; ///< between look-ups in the same region
constexpr uint32_t LOOKUP_PAUSE = 10;
constexpr uint32_t EXCHANGE_INTERVAL = 600; ///< so a flood of newcomers needs hours for a full region
constexpr std::size_t PLACES_BY_AGE = CRoutingBin::CAPACITY / 2;
constexpr uint32_t CONSOLIDATION_INTERVAL = 2700;
constexpr uint32_t TIME_WITH_ONE_ID = 24 * 3600;
constexpr std::size_t MAX_ANSWERED = 10'000;

/// In the whole network, when so many nodes are within this distance of an id.
uint32_t CountUsers(std::size_t nodes, const CUInt128& distance)
{
	// Only the first 32 bits of the distance count, and adding 1 keeps the divisor above zero. For
	// 40 nodes and a first chunk of 0x0FFFFFFF the part is about 1/16, which gives just under 640,
	// cut to 639. The limit is applied before the cast, because a double too large for uint32_t
	// must not be converted.
	const double part = (distance.Get32BitChunk(0) + 1.0) / UINT32_MAX;
	return static_cast<uint32_t>(std::min(static_cast<double>(nodes) / part, double{UINT32_MAX}));
}

} // namespace

// The zones keep a reference to the id, so the root gets the member and not the parameter. This
// needs m_ownId to be declared before m_root.
CRoutingTable::CRoutingTable(Network& network, const CUInt128& ownId, uint32_t now)
    : m_network(network), m_ownId(ownId), m_root(std::make_unique<CRoutingZone>(m_ownId, now)),
      m_nextForgetting(now + TIME_WITH_ONE_ID), m_nextLookup(now),
      m_nextConsolidation(now + CONSOLIDATION_INTERVAL)
{
}

bool CRoutingTable::IsFiltered(const CI2PAddress& udpDest) const
{
	return !udpDest.IsValid() || m_network.ipfilter->IsFiltered(udpDest.hashCode());
}

CRoutingTable::Change CRoutingTable::AddContact(const ContactPtr& contact, bool update, uint32_t now)
{
	return IsFiltered(contact->GetUDPDest()) ? Change::None : AddUnfiltered(contact, update, now);
}

bool CRoutingTable::IsOurselves(const CContact& contact) const
{
	return contact.GetClientID() == m_ownId || contact.GetUDPDest() == m_network.own.datagramDest;
}

CRoutingTable::Change CRoutingTable::AddUnfiltered(const ContactPtr& contact, bool update, uint32_t now)
{
	if (IsOurselves(*contact)) {
		return Change::None;
	}
	const ContactPtr known = GetContact(contact->GetUDPDest());
	if (!known) {
		return Insert(contact, now);
	}
	if (known->GetClientID() == contact->GetClientID()) {
		return update ? Update(*known, *contact, now) : Change::None;
	}
	// Hearsay replaces an id only when the known one is unproved and the new one is proved. Who
	// speaks for himself gets past this in any case.
	if (!update && (known->IsIPVerified() || !contact->IsIPVerified())) {
		return Change::None; // others may lie about his id
	}
	RemoveContact(*known);
	return Insert(contact, now);
}

CRoutingTable::Change CRoutingTable::Update(CContact& known, const CContact& contact, uint32_t now)
{
	if (contact.GetVersion() == 0 && known.GetVersion() > 0) {
		return Change::None; // whoever knows nobody greets in the old protocol
	}
	// Id and datagram destination stay as they are: they are the keys to his leaf and to the map.
	known.SetIdentity({known.GetClientID(), known.GetUDPDest(), contact.GetTCPDest(), contact.GetVersion()});
	if (!contact.GetUDPKey().IsEmpty()) {
		known.SetUDPKey(contact.GetUDPKey());
	}
	known.SetIPVerified(known.IsIPVerified() || contact.IsIPVerified());
	if (contact.HasReceivedHello()) {
		known.SetReceivedHello();
	}
	SetAlive(known, now);
	// Comes after SetAlive, so that this expiry time has the last word.
	if (!known.IsIPVerified()) { // his proof may be lost, and until then nobody searches with him
		known.SetExpireTime(now + TIME_TO_PROVE);
	}
	return Change::Updated;
}

CRoutingTable::Change CRoutingTable::Insert(const ContactPtr& contact, uint32_t now)
{
	// Even a contact who then finds no place counts as news, so HasEverybody has to wait for 20
	// more answers.
	m_answersWithoutNews = 0;
	CRoutingZone* leaf = &m_root->GetLeaf(contact->GetClientID());
	// One split may not be enough: if all ten contacts fall into the same half, that one is full
	// again and has to be divided, too.
	while (leaf->CanSplit()) {
		leaf->Split(now);
		leaf = &leaf->GetLeaf(contact->GetClientID());
	}
	if (leaf->GetBin().IsFull()) {
		const ContactPtr leaving = ChooseLeaving(*leaf, *contact, now);
		if (!leaving) {
			return Change::None;
		}
		// Taking the place of somebody only named costs no waiting time. Any other exchange closes
		// this leaf to further ones for 600 seconds.
		if (!leaving->IsOnlyNamed()) {
			leaf->nextExchange = now + EXCHANGE_INTERVAL;
		}
		RemoveContact(*leaving);
	}
	leaf->GetBin().AddContact(contact);
	m_byDest[contact->GetUDPDest()] = contact;
	LOG_DEBUG(LogCategory::KadRouting, CFormat("Added contact %s, with type %d, %d remaining") %
	                                       contact->ToString() % contact->GetType() % m_byDest.size());
	return Change::Added;
}

// The leaf must be full: the choice by lot needs more than PLACES_BY_AGE entries, or there would
// be no element to take.
ContactPtr CRoutingTable::ChooseLeaving(CRoutingZone& leaf, const CContact& contact, uint32_t now) const
{
	if (contact.IsOnlyNamed()) {
		return nullptr;
	}
	const auto& entries = leaf.GetBin().GetEntries();
	const auto invented = std::ranges::find_if(entries, &CContact::IsOnlyNamed);
	if (invented != entries.end()) {
		return *invented;
	}
	if (now < leaf.nextExchange) {
		return nullptr;
	}
	std::vector<std::tuple<uint32_t, CUInt128, ContactPtr>> byAge; // after a start all are of one age
	for (const ContactPtr& other : entries) {
		byAge.emplace_back(other->GetCreated(), DrawLot(*other), other);
	}
	// Sorted by age, then by lot. The first five are out of reach, and of the other five the one
	// with the largest lot is at stake. If their lots are 3, 9, 4, 7 and 1, a newcomer with 8
	// replaces the 9, while one with 9 or more is turned away.
	std::ranges::sort(byAge);
	const auto& [created, lot, last] = *std::ranges::max_element(
	    byAge | std::views::drop(PLACES_BY_AGE), {}, [](const auto& place) { return std::get<1>(place); });
	return DrawLot(contact) < lot ? last : nullptr;
}

// Depends only on the secret and the destination, so a node can't get another lot by taking a new
// id or by coming back later.
CUInt128 CRoutingTable::DrawLot(const CContact& contact) const
{
	CMemFile text;
	text.WriteUInt128(m_lotSecret);
	text.WriteAddress(contact.GetUDPDest());
	return CUInt128(CalculateMD4(text.GetData()).GetHash());
}

bool CRoutingTable::HasPlaceFor(const CContact& contact, uint32_t now) const
{
	if (IsOurselves(contact) || IsFiltered(contact.GetUDPDest()) || GetContact(contact.GetUDPDest())) {
		return false;
	}
	CRoutingZone& leaf = m_root->GetLeaf(contact.GetClientID());
	return !leaf.GetBin().IsFull() || leaf.CanSplit() || ChooseLeaving(leaf, contact, now);
}

void CRoutingTable::RemoveContact(const CContact& contact)
{
	// A copy, because the contact may not outlive his removal from leaf and map, and the key is
	// still needed for the second.
	const CI2PAddress dest = contact.GetUDPDest();
	m_root->GetLeaf(contact.GetClientID()).GetBin().RemoveContact(contact);
	m_byDest.erase(dest);
}

void CRoutingTable::SetAlive(CContact& contact, uint32_t now)
{
	contact.UpdateType(now);
	m_root->GetLeaf(contact.GetClientID()).GetBin().PushToBottom(contact);
}

bool CRoutingTable::VerifyContact(const CUInt128& id, const CI2PAddress& udpDest)
{
	const ContactPtr contact = GetContact(udpDest);
	if (!contact || contact->GetClientID() != id) {
		LOG_DEBUG(LogCategory::KadRouting,
		    CFormat("Unable to find valid sender in routing table (sender: %s)") % udpDest.GetHashCodeText());
		return false;
	}
	contact->SetIPVerified(true);
	return true;
}

// Two memories are asked: the table, where only an id from somebody who has sent a hello counts,
// and the ids under which destinations have answered. A destination found in neither is accepted,
// unless it is our own.
bool CRoutingTable::AcceptsContact(const CContact& contact) const
{
	const ContactPtr known = GetContact(contact.GetUDPDest());
	const bool isSomebodyElse =
	    known && known->HasReceivedHello() && known->GetClientID() != contact.GetClientID();
	const auto answered = m_answeredAs.find(contact.GetUDPDest());
	const bool hadOtherId = answered != m_answeredAs.end() && answered->second != contact.GetClientID();
	return !IsOurselves(contact) && !isSomebodyElse && !hadOtherId;
}

void CRoutingTable::OnAnsweredAs(const CUInt128& id, const CI2PAddress& udpDest, uint32_t now)
{
	// All ids are forgotten together, after a day or when 10,000 are stored, which bounds the
	// memory used.
	if (m_nextForgetting <= now || m_answeredAs.size() >= MAX_ANSWERED) {
		m_nextForgetting = now + TIME_WITH_ONE_ID;
		m_answeredAs.clear();
	}
	// The first id stays: who has answered as one node and then as another is still held to the
	// first until the map is cleared.
	m_answeredAs.try_emplace(udpDest, id);
}

bool CRoutingTable::HasAnswered(const CI2PAddress& udpDest) const
{
	const ContactPtr known = GetContact(udpDest);
	return (known && known->IsIPVerified()) || m_answeredAs.contains(udpDest);
}

ContactPtr CRoutingTable::GetContact(const CI2PAddress& udpDest) const
{
	const auto found = m_byDest.find(udpDest);
	return found != m_byDest.end() ? found->second : nullptr;
}

ContactMap CRoutingTable::GetClosestTo(const CUInt128& target, uint8_t maxType, std::size_t maxRequired) const
{
	ContactMap result;
	m_root->GetClosestTo(maxType, target, maxRequired, result);
	return result;
}

bool CRoutingTable::HasEverybody() const
{
	return m_root->HasRoom() && m_answersWithoutNews >= MANY_ANSWERS;
}

bool CRoutingTable::HasVerifiedContact() const
{
	return std::ranges::any_of(m_byDest, [](const auto& entry) { return entry.second->IsIPVerified(); });
}

std::vector<ContactPtr> CRoutingTable::GetBootstrapContacts(std::size_t maxCount) const
{
	std::vector<ContactPtr> contacts;
	m_root->CollectContactsToDepth(BOOTSTRAP_DEPTH, contacts);
	// Has to come before the cut, so that unproved contacts are lost first. With 30 collected, 12
	// of them verified, and a limit of 20, all 12 stay and 8 others follow.
	std::ranges::stable_partition(contacts, &CContact::IsIPVerified);
	contacts.resize(std::min(contacts.size(), maxCount));
	return contacts;
}

uint32_t CRoutingTable::EstimateUsers() const
{
	constexpr std::size_t NEIGHBOURS = 40; // we know them all
	const ContactMap closest = GetClosestTo(m_ownId, CContact::SILENT, NEIGHBOURS);
	// With fewer than 40 the network is taken to be no larger than what we see, plus ourselves: 12
	// contacts make 13 users.
	if (closest.size() < NEIGHBOURS) {
		return closest.empty() ? 0 : static_cast<uint32_t>(closest.size()) + 1;
	}
	// Somebody may have put many of his own next to us, but not to most of the ids that chance has chosen.
	std::vector<uint32_t> estimates(m_estimates.begin(), m_estimates.end());
	// The last entry of the map is the farthest of the 40, so its distance encloses them all. This
	// is one value beside at most ten measured elsewhere.
	estimates.push_back(CountUsers(NEIGHBOURS, closest.rbegin()->first));
	return GetMedian(std::move(estimates));
}

void CRoutingTable::OnMeasured(std::size_t nodes, const CUInt128& distance)
{
	constexpr std::size_t ENOUGH = 10;
	m_estimates.push_back(CountUsers(nodes, distance));
	if (m_estimates.size() > ENOUGH) {
		m_estimates.pop_front();
	}
}

void CRoutingTable::SetAllContactsVerified()
{
	for (const auto& [dest, contact] : m_byDest) {
		contact->SetIPVerified(true);
	}
}

CRoutingTable::DueWork CRoutingTable::Process(uint32_t now, uint32_t lastHeard, bool isSilent)
{
	DueWork due;
	const bool isAlone = lastHeard == 0;
	m_root->ForEachLeaf([&](CRoutingZone& leaf) {
		// One look-up at most comes out of a call, since the first leaf served moves m_nextLookup
		// ten seconds ahead. Silence lifts the hourly limit of a leaf, but not this pause. Without
		// having heard from anybody there are no look-ups at all.
		if (!isAlone && m_nextLookup <= now && (leaf.nextLookup <= now || isSilent) && leaf.NeedsLookup()) {
			due.toLookUp = leaf.GetRandomId();
			leaf.nextLookup = now + REGION_INTERVAL;
			m_nextLookup = now + LOOKUP_PAUSE;
		}
		if (leaf.nextCheck <= now) {
			leaf.nextCheck = now + CHECK_INTERVAL;
			if (ContactPtr contact = OnSmallTimer(leaf, now, lastHeard)) {
				due.toPing.push_back(std::move(contact));
			}
		}
	});
	// Done after the walk, because joining destroys leaves.
	if (m_nextConsolidation <= now) {
		m_nextConsolidation = now + CONSOLIDATION_INTERVAL;
		if (const unsigned joins = m_root->Consolidate(now)) {
			LOG_DEBUG(LogCategory::KadRouting, CFormat("Kad merged %u zones") % joins);
		}
	}
	return due;
}

void CRoutingTable::DropDeadContacts(CRoutingBin& bin, uint32_t now, uint32_t lastHeard)
{
	// Goes through a copy, since RemoveContact erases from the bin. The copy also keeps each
	// contact alive until his turn is over.
	for (const ContactPtr& contact : std::vector(bin.GetEntries())) {
		if (IsFiltered(contact->GetUDPDest())) { // the list may be newer than he
			RemoveContact(*contact);
			continue;
		}
		// Zero stands for no time set. Unless he is answering, he is then due in this same pass.
		if (contact->GetExpireTime() == 0) {
			contact->SetExpireTime(now);
		}
		if (contact->IsAnswering() || contact->GetExpireTime() > now) {
			continue;
		}
		// If nothing has come from anybody since he was checked, the silence may be on our side.
		// Checked at 1000 and last heard at 990, he is forgiven; had something come at 1005, he
		// could go. The number of contacts is read anew for each, so dropping stops once it is
		// down to KeepKadContacts.
		const bool mayBeThere = contact->IsIPVerified() && contact->GetLastCheck() > lastHeard;
		if (mayBeThere || GetNumContacts() <= CPreferences::KeepKadContacts) {
			contact->Forgive(now);
		} else {
			RemoveContact(*contact);
		}
	}
}

ContactPtr CRoutingTable::OnSmallTimer(CRoutingZone& leaf, uint32_t now, uint32_t lastHeard)
{
	CRoutingBin& bin = leaf.GetBin();
	DropDeadContacts(bin, now, lastHeard);
	if (bin.GetEntries().empty()) {
		return nullptr;
	}
	// In front is who was moved to the back longest ago. If he needs no ping, he goes to the back,
	// so that the next check meets another one and the whole bin gets its turn.
	const ContactPtr oldest = bin.GetEntries().front();
	if (oldest->GetExpireTime() >= now || oldest->GetType() == CContact::SILENT) {
		bin.PushToBottom(*oldest);
		return nullptr;
	}
	LOG_DEBUG(LogCategory::KadRouting,
	    CFormat("ping %s (version %u, type %u) with KadHelloReq to keep it alive (onSmallTimer of routing "
	            "zone)") %
	        oldest->GetUDPDest().GetHashCodeText() % oldest->GetVersion() % oldest->GetType());
	oldest->CheckingType(now);
	return oldest;
}

} // namespace Kademlia
