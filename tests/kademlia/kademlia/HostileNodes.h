#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <span>
#include <utility>
#include <vector>

#include "data/MemFile.h"
#include "kademlia/kademlia/TestNetwork.h"
#include "kademlia/routing/Contact.h"

/// The destinations of one patient attacker. They answer as nodes do, and each may have any id at any time.
class HostileNodes {
public:
	/// From now on they get what is sent to them.
	HostileNodes(TestNetwork& network, uint32_t count);
	~HostileNodes();
	HostileNodes(const HostileNodes&) = delete;
	HostileNodes& operator=(const HostileNodes&) = delete;

	/// Each says to all nodes that he has an id next to the target.
	/// @param distance of the first one: more than 1 looks as if it were chance
	void Surround(const CUInt128& target, CUInt128 distance = CUInt128(1));
	/// One more, who says to all nodes that he is so.
	void Join(const CUInt128& id, const CI2PAddress& dest);
	void SayHello(const CI2PAddress& to, const Kademlia::CContact::Identity& who);
	void Answer(const CI2PAddress& from, const CI2PAddress& to, uint8_t opcode, const CMemFile& payload);

	[[nodiscard]] CI2PAddress DestOf(std::size_t number) const { return m_dests.at(number); }

	using Contacts = std::vector<Kademlia::CContact::Identity>;
	/// Whom one of them names to somebody who looks for an id, or for any nodes (0); the others if this is
	/// empty.
	std::function<Contacts(const CI2PAddress& asked, const CUInt128& target)> whomToName;
	std::vector<std::pair<CUInt128, TagList>> results; ///< of any search
	uint8_t load = 1;                                  ///< what publishers hear
	std::map<uint8_t, uint32_t> asked;                 ///< how often, by opcode
	std::map<CI2PAddress, std::size_t> sentToOthers;   ///< bytes for those whom they have invented

private:
	void OnDatagram(const CI2PAddress& to, const CI2PAddress& from, std::span<const uint8_t> bytes);
	void AnswerSearch(const CI2PAddress& self, const CI2PAddress& from, const CUInt128& target);
	[[nodiscard]] Contacts Choose(const CI2PAddress& self, const CUInt128& target) const;
	[[nodiscard]] Contacts GetOthers(const CI2PAddress& self) const;

	TestNetwork& m_network;
	std::vector<CI2PAddress> m_dests;
	std::map<CI2PAddress, CUInt128> m_ids;
};
