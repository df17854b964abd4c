/*
 * Divides the ids by their distance from our own in a binary tree, where side 0 of each zone is
 * the half nearer to us. Only leaves hold contacts. Searching and splitting choose the half in the
 * same way, so a contact is found again where he was put. The caller splits full leaves as far as
 * CanSplit allows, and Consolidate later joins those that have become sparse.
 */
#include "kademlia/routing/RoutingZone.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "libs/common/RandomPool.h"

namespace Kademlia {

namespace {

constexpr unsigned FREE_LEVELS = 4;  ///< all regions above may be divided
constexpr uint32_t NEAR_REGIONS = 5; ///< and below only so many next to our own id

// Whoever names ever more contacts next to us would have us ask in ever more regions.
constexpr unsigned TRUSTED_LEVELS = 7; ///< a thousand nodes fill no deeper ones
constexpr unsigned MAX_LEVEL = 24;     ///< nor a hundred million these

constexpr std::size_t MIN_CONTACTS_OF_TWO = 5;
constexpr std::size_t MAX_SPARSE = 2; ///< contacts in a far region that is still worth looking into
constexpr uint32_t FIRST_LOOKUP = 10;

} // namespace

CRoutingZone::CRoutingZone(const CUInt128& ownId, uint32_t now)
    : nextLookup(now + FIRST_LOOKUP), nextCheck(now), m_ownId(ownId)
{
}

CRoutingZone::CRoutingZone(const CRoutingZone& superZone, unsigned side, uint32_t now)
    : nextLookup(now + FIRST_LOOKUP), nextCheck(now), m_ownId(superZone.m_ownId),
      m_level(superZone.m_level + 1), m_zoneIndex(superZone.m_zoneIndex)
{
	// The side becomes the last bit of the index: side 1 of region 01 is 011, or 3, and its first
	// check comes 3 seconds later. Since only near regions are divided, an index is at most 15.
	m_zoneIndex.ShiftLeft(1).Add(CUInt128(side));
	nextCheck += m_zoneIndex.Get32BitChunk(3); // not all leaves at once
}

unsigned CRoutingZone::GetSide(const CUInt128& id) const
{
	// 0 when the id has the same bit as ours at this level, 1 when it differs.
	return id.GetBitNumber(m_level) ^ m_ownId.GetBitNumber(m_level);
}

CRoutingZone& CRoutingZone::GetLeaf(const CUInt128& id)
{
	CRoutingZone* zone = this;
	while (!zone->IsLeaf()) {
		zone = zone->m_subZones[zone->GetSide(id)].get();
	}
	return *zone;
}

bool CRoutingZone::IsNear() const
{
	// On level 4 only regions 0 to 4 of the 16 may be divided. Their halves are 0 to 9 on level 5,
	// of which again only 0 to 4 may.
	return m_level < FREE_LEVELS || m_zoneIndex.CompareTo(NEAR_REGIONS) < 0;
}

bool CRoutingZone::CanSplit() const
{
	// From level 7 on, a full leaf with six or more contacts only named by others stays whole.
	return IsNear() && m_bin.IsFull() && m_level < MAX_LEVEL && (m_level < TRUSTED_LEVELS || !IsInvented());
}

bool CRoutingZone::IsInvented() const
{
	constexpr std::ptrdiff_t HALF = CRoutingBin::CAPACITY / 2;
	return std::ranges::count_if(m_bin.GetEntries(), &CContact::IsOnlyNamed) > HALF;
}

void CRoutingZone::Split(uint32_t now)
{
	for (unsigned side = 0; side < m_subZones.size(); ++side) {
		m_subZones[side].reset(new CRoutingZone(*this, side, now));
	}
	// Emptied because an inner zone holds no contacts. Going through them in order keeps who was
	// seen last at the end of each half.
	const CRoutingBin divided = std::exchange(m_bin, {});
	for (const ContactPtr& contact : divided.GetEntries()) {
		m_subZones[GetSide(contact->GetClientID())]->m_bin.AddContact(contact);
	}
}

unsigned CRoutingZone::Consolidate(uint32_t now)
{
	if (IsLeaf()) {
		return 0;
	}
	// The halves come first: a half that has just been joined is a leaf again, so several levels
	// can fold up in one call.
	unsigned joins = m_subZones[0]->Consolidate(now) + m_subZones[1]->Consolidate(now);
	// At most four contacts come together, well below the capacity of ten, so the joined leaf
	// isn't split again at once.
	if (m_subZones[0]->IsLeaf() && m_subZones[1]->IsLeaf() && GetNumContacts() < MIN_CONTACTS_OF_TWO) {
		for (auto& half : m_subZones) {
			for (const ContactPtr& contact : half->m_bin.GetEntries()) {
				m_bin.AddContact(contact);
			}
			half.reset();
		}
		nextLookup = now + FIRST_LOOKUP;
		++joins;
	}
	return joins;
}

std::size_t CRoutingZone::GetNumContacts() const
{
	return IsLeaf() ? m_bin.GetEntries().size()
	                : m_subZones[0]->GetNumContacts() + m_subZones[1]->GetNumContacts();
}

bool CRoutingZone::HasRoom() const
{
	return IsLeaf() ? !m_bin.IsFull() || CanSplit() : m_subZones[0]->HasRoom() && m_subZones[1]->HasRoom();
}

void CRoutingZone::GetClosestTo(
    uint8_t maxType, const CUInt128& target, std::size_t maxRequired, ContactMap& result) const
{
	if (!IsLeaf()) {
		const unsigned closer = GetSide(target);
		m_subZones[closer]->GetClosestTo(maxType, target, maxRequired, result);
		// The first differing bit decides a distance, so everybody in the closer half is nearer to
		// the target than anybody in the other. That one is needed only if there are too few.
		if (result.size() < maxRequired) {
			m_subZones[1 - closer]->GetClosestTo(maxType, target, maxRequired, result);
		}
		return;
	}
	for (const ContactPtr& contact : m_bin.GetEntries()) {
		if (contact->GetType() <= maxType && contact->IsIPVerified()) {
			result.emplace(Distance(contact->GetClientID(), target), contact);
		}
	}
	while (result.size() > maxRequired) {
		result.erase(std::prev(result.end()));
	}
}

void CRoutingZone::CollectContactsToDepth(int depth, std::vector<ContactPtr>& contacts) const
{
	if (IsLeaf()) {
		const auto& entries = m_bin.GetEntries();
		contacts.insert(contacts.end(), entries.begin(), entries.end());
	} else if (depth <= 0) {
		// Below the depth chance picks one way down to a single leaf. From the root with depth 5
		// that makes at most 32 leaves, or 320 contacts.
		m_subZones[GetRandomUint8() % 2]->CollectContactsToDepth(0, contacts);
	} else {
		m_subZones[0]->CollectContactsToDepth(depth - 1, contacts);
		m_subZones[1]->CollectContactsToDepth(depth - 1, contacts);
	}
}

bool CRoutingZone::NeedsLookup() const
{
	return IsNear() || m_bin.GetEntries().size() <= MAX_SPARSE;
}

CUInt128 CRoutingZone::GetRandomId() const
{
	constexpr unsigned BITS = 128;
	CUInt128 prefix = m_zoneIndex;
	// Moves the index to the front of the 128 bits; XOR with our own id then turns a distance into
	// an id. Region 0011 with an own id beginning 1010 gives ids beginning 1001.
	prefix.ShiftLeft(BITS - m_level);
	return CUInt128(prefix, m_level).XOR(m_ownId);
}

} // namespace Kademlia
