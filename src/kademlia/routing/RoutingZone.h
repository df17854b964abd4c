#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "kademlia/routing/RoutingBin.h"

namespace Kademlia {

/// Contacts by their distance from a target, the closest first. Anybody can say that he has the id of
/// another.
using ContactMap = std::multimap<CUInt128, ContactPtr>;

/// A region of the ids as seen from our own: divided into two halves, or a leaf with its contacts. Regions
/// near to us are divided again and again, so we know our neighbours best. Times are seconds since 1970.
class CRoutingZone {
public:
	/// The whole tree.
	/// @param ownId outlives it
	CRoutingZone(const CUInt128& ownId, uint32_t now);

	[[nodiscard]] bool IsLeaf() const { return m_subZones[0] == nullptr; }
	/// The leaf that an id belongs to.
	[[nodiscard]] CRoutingZone& GetLeaf(const CUInt128& id);
	[[nodiscard]] CRoutingBin& GetBin() { return m_bin; }

	[[nodiscard]] bool CanSplit() const;
	void Split(uint32_t now);
	/// Joins halves that hold too little. The number of joins.
	unsigned Consolidate(uint32_t now);

	[[nodiscard]] std::size_t GetNumContacts() const;
	/// Whether all of its nodes are known, as far as we have heard of them.
	[[nodiscard]] bool HasRoom() const;
	/// Adds verified contacts until there are enough.
	void GetClosestTo(
	    uint8_t maxType, const CUInt128& target, std::size_t maxRequired, ContactMap& result) const;
	/// Appends the contacts of the leaves down to the depth, and those of one leaf below each deeper region.
	void CollectContactsToDepth(int depth, std::vector<ContactPtr>& contacts) const;

	/// Whether a leaf knows so few that an id in it is to be looked up.
	[[nodiscard]] bool NeedsLookup() const;
	/// An id in the region.
	[[nodiscard]] CUInt128 GetRandomId() const;

	template <typename Visitor>
	void ForEachLeaf(const Visitor& visit)
	{
		if (IsLeaf()) {
			visit(*this);
			return;
		}
		for (const auto& half : m_subZones) {
			half->ForEachLeaf(visit);
		}
	}

	uint32_t nextLookup;       ///< of a leaf: when an id in it may be looked up again
	uint32_t nextCheck;        ///< of a leaf: when the next contact is to be checked
	uint32_t nextExchange = 0; ///< of a full leaf: when a newcomer may get the place of another

private:
	CRoutingZone(const CRoutingZone& superZone, unsigned side, uint32_t now);
	[[nodiscard]] unsigned GetSide(const CUInt128& id) const;
	/// To our own id: there we want to know everybody.
	[[nodiscard]] bool IsNear() const;
	/// Most of the contacts may be: nobody has heard of them but from others.
	[[nodiscard]] bool IsInvented() const;

	const CUInt128& m_ownId;
	unsigned m_level = 0;
	CUInt128 m_zoneIndex; ///< the first m_level bits that distances of its ids have
	std::array<std::unique_ptr<CRoutingZone>, 2> m_subZones;
	CRoutingBin m_bin;
};

} // namespace Kademlia
