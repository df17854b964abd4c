#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <vector>

#include "kademlia/routing/RoutingZone.h"

struct Network;

namespace Kademlia {

/// All nodes that we know, most of them near to us. We know a node by his destination: only he can send from
/// there, while anybody can have any id. Times are seconds since 1970.
class CRoutingTable {
public:
	CRoutingTable(Network& network, const CUInt128& ownId, uint32_t now);
	CRoutingTable(const CRoutingTable&) = delete;
	CRoutingTable& operator=(const CRoutingTable&) = delete;

	enum class Change { None, Updated, Added };
	/// Refuses whom the filter blocks.
	/// @param update he speaks for himself: what is known of him may change
	Change AddContact(const ContactPtr& contact, bool update, uint32_t now);
	Change AddUnfiltered(const ContactPtr& contact, bool update, uint32_t now);
	/// False when there is no such contact at that destination.
	bool VerifyContact(const CUInt128& id, const CI2PAddress& udpDest);
	/// Whether he is new, and gets a place when he speaks for himself.
	[[nodiscard]] bool HasPlaceFor(const CContact& contact, uint32_t now) const;
	/// Whether it makes sense to ask a contact that we only heard of.
	[[nodiscard]] bool AcceptsContact(const CContact& contact) const;
	/// He has answered a question to the node with this id. From now on he has no other one: else he could
	/// be next to whatever is looked for.
	void OnAnsweredAs(const CUInt128& id, const CI2PAddress& udpDest, uint32_t now);
	/// Whether there is somebody at that destination: others may have invented him.
	[[nodiscard]] bool HasAnswered(const CI2PAddress& udpDest) const;
	[[nodiscard]] bool IsFiltered(const CI2PAddress& udpDest) const;

	[[nodiscard]] ContactPtr GetContact(const CI2PAddress& udpDest) const;
	/// @param maxType see CContact::GetType
	[[nodiscard]] ContactMap GetClosestTo(
	    const CUInt128& target, uint8_t maxType, std::size_t maxRequired) const;
	/// Somebody has answered who is near to an id far away from ours.
	void CountAnswer() { ++m_answersWithoutNews; }
	/// There is room for all, and others have long named nobody whom we don't know: nobody has to be asked
	/// for the way.
	[[nodiscard]] bool HasEverybody() const;
	/// Whether there is somebody to begin a search with.
	[[nodiscard]] bool HasVerifiedContact() const;
	/// Some from every region, first those who have proved that they are there.
	[[nodiscard]] std::vector<ContactPtr> GetBootstrapContacts(std::size_t maxCount) const;
	[[nodiscard]] std::size_t GetNumContacts() const { return m_byDest.size(); }
	[[nodiscard]] uint32_t EstimateUsers() const;
	/// So many nodes were found within this distance of an id that nobody could foresee.
	void OnMeasured(std::size_t nodes, const CUInt128& distance);
	void SetAllContactsVerified();

	struct DueWork {
		std::vector<ContactPtr> toPing;
		std::optional<CUInt128> toLookUp; ///< an id in a region that we know too little of
	};
	/// Once a second. Drops contacts that don't answer any more, or are blocked now.
	/// @param lastHeard when anybody has last sent something, 0 for never: it may be our own network
	/// @param isSilent that was long ago
	[[nodiscard]] DueWork Process(uint32_t now, uint32_t lastHeard, bool isSilent);

private:
	[[nodiscard]] bool IsOurselves(const CContact& contact) const;
	Change Update(CContact& known, const CContact& contact, uint32_t now);
	Change Insert(const ContactPtr& contact, uint32_t now);
	/// Whose place in a full region a contact gets; nobody's if all are to stay. Who was invented by others
	/// goes first. Else half of them keep their places because we have known them longest: a crowd of
	/// newcomers doesn't tear a small network apart. The other half is given by lot: or all would belong to
	/// somebody with a few hundred destinations that never leave.
	[[nodiscard]] ContactPtr ChooseLeaving(CRoutingZone& leaf, const CContact& contact, uint32_t now) const;
	/// The smaller, the better. Each destination has one lot with us, and nobody else knows it.
	[[nodiscard]] CUInt128 DrawLot(const CContact& contact) const;
	void RemoveContact(const CContact& contact);
	void SetAlive(CContact& contact, uint32_t now);

	void DropDeadContacts(CRoutingBin& bin, uint32_t now, uint32_t lastHeard);
	[[nodiscard]] ContactPtr OnSmallTimer(CRoutingZone& leaf, uint32_t now, uint32_t lastHeard);

	Network& m_network;
	CUInt128 m_ownId;
	CUInt128 m_lotSecret = GetRandomUint128();
	std::unique_ptr<CRoutingZone> m_root;
	std::map<CI2PAddress, ContactPtr> m_byDest;
	std::map<CI2PAddress, CUInt128> m_answeredAs; ///< also by those without a place here
	uint32_t m_nextForgetting;                    ///< of these ids: somebody may have lost his
	static constexpr unsigned MANY_ANSWERS = 20;
	unsigned m_answersWithoutNews = 0;
	std::deque<uint32_t> m_estimates; ///< of all users
	uint32_t m_nextLookup;
	uint32_t m_nextConsolidation;
};

} // namespace Kademlia
