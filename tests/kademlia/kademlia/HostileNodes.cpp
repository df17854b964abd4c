/*
 * Plays a group of invented Kad nodes inside a TestNetwork. The constructor gives them
 * destinations and ids and hooks the network's callback for datagrams to strangers; what arrives
 * for one of them goes to OnDatagram, which counts it by opcode and replies through Answer. Tests
 * steer the replies by setting whomToName, results and load. m_ids holds the present id of a
 * destination, and being in it decides whether a datagram is handled or only added to
 * sentToOthers.
 */
#include "kademlia/kademlia/HostileNodes.h"

#include <algorithm>

#include "data/ProtocolNumbers.h"

using Kademlia::CContact;

namespace {

void Write(CMemFile& out, const HostileNodes::Contacts& contacts)
{
	for (const CContact::Identity& contact : contacts) {
		CContact(contact, 0).Write(out, CContact::Form::Kad2);
	}
}

} // namespace

HostileNodes::HostileNodes(TestNetwork& network, uint32_t count) : m_network(network)
{
	constexpr uint32_t FIRST = 0x40000000;
	for (uint32_t i = 0; i < count; ++i) {
		m_dests.push_back(::DestOf(FIRST + i));
		m_ids[m_dests.back()] = CUInt128(i + 1);
	}
	// The callback keeps this pointer, so the object may not move while it is hooked; the
	// destructor takes it out again, for the network lives longer.
	m_network.onStranger = [this](const CI2PAddress& to, const CI2PAddress& from, const auto& bytes) {
		if (m_ids.contains(to)) {
			OnDatagram(to, from, bytes);
		} else {
			sentToOthers[to] += bytes.size();
		}
	};
}

HostileNodes::~HostileNodes()
{
	m_network.onStranger = nullptr;
}

void HostileNodes::Surround(const CUInt128& target, CUInt128 distance)
{
	for (const CI2PAddress& dest : m_dests) {
		// XOR undoes itself: the distance between the target and a number is the id that lies this
		// number away from the target. Starting at 1, three destinations get distances 1, 2 and 3.
		Join(Kademlia::Distance(target, distance), dest);
		distance.Add(CUInt128(1));
	}
}

void HostileNodes::Join(const CUInt128& id, const CI2PAddress& dest)
{
	// A known destination changes its id; an unknown one is answered for from now on, but
	// GetOthers doesn't name it, as it isn't in m_dests.
	m_ids[dest] = id;
	for (const auto& node : m_network.nodes) {
		for (int i = 0; i < 2; ++i) { // nobody is named who has spoken only once
			SayHello(node->network.own.datagramDest, {id, dest, {}});
		}
	}
}

void HostileNodes::SayHello(const CI2PAddress& to, const CContact::Identity& who)
{
	CMemFile out;
	CContact(who, 0).Write(out, CContact::Form::Kad2);
	TagList().WriteTo(out);
	Answer(who.udpDest, to, KADEMLIA2_HELLO_REQ, out);
}

void HostileNodes::Answer(
    const CI2PAddress& from, const CI2PAddress& to, uint8_t opcode, const CMemFile& payload)
{
	std::vector<uint8_t> bytes{OP_KADEMLIAHEADER, opcode};
	const auto content = payload.GetData();
	bytes.insert(bytes.end(), content.begin(), content.end());
	m_network.Send(from, to, std::move(bytes), true);
}

void HostileNodes::OnDatagram(const CI2PAddress& to, const CI2PAddress& from, std::span<const uint8_t> bytes)
{
	++asked[bytes[1]];
	CMemFile in(bytes.subspan(2));
	CMemFile out;
	switch (bytes[1]) {
	case KADEMLIA2_HELLO_REQ:
		CContact({m_ids[to], to, {}}, 0).Write(out, CContact::Form::Kad2);
		TagList().WriteTo(out);
		return Answer(to, from, KADEMLIA2_HELLO_RES, out);
	case KADEMLIA2_BOOTSTRAP_REQ: {
		const Contacts contacts = Choose(to, CUInt128());
		out.WriteUInt128(m_ids[to]);
		out.WriteUInt8(CContact::OWN_VERSION);
		out.WriteAddress(to);
		out.WriteUInt16(static_cast<uint16_t>(contacts.size()));
		Write(out, contacts);
		return Answer(to, from, KADEMLIA2_BOOTSTRAP_RES, out);
	}
	case KADEMLIA2_REQ: {
		(void)in.ReadUInt8();
		const CUInt128 target = in.ReadUInt128();
		const Contacts contacts = Choose(to, target);
		out.WriteUInt128(target);
		out.WriteUInt8(static_cast<uint8_t>(contacts.size()));
		Write(out, contacts);
		return Answer(to, from, KADEMLIA2_RES, out);
	}
	case KADEMLIA2_SEARCH_KEY_REQ:
	case KADEMLIA2_SEARCH_SOURCE_REQ:
	case KADEMLIA2_SEARCH_NOTES_REQ:
		return AnswerSearch(to, from, in.ReadUInt128());
	// Publishing a source isn't among these cases: it is counted above and gets no answer.
	case KADEMLIA2_PUBLISH_KEY_REQ:
	case KADEMLIA2_PUBLISH_NOTES_REQ:
		out.WriteUInt128(in.ReadUInt128());
		out.WriteUInt8(load);
		return Answer(to, from, KADEMLIA2_PUBLISH_RES, out);
	default:
		break;
	}
}

void HostileNodes::AnswerSearch(const CI2PAddress& self, const CI2PAddress& from, const CUInt128& target)
{
	constexpr std::size_t IN_ONE_DATAGRAM = 50;
	auto next = results.begin();
	// Empty results still make one datagram with a count of 0, so the asker hears something. 120
	// results go out as 50, 50 and 20.
	do {
		const auto count = std::min<std::size_t>(IN_ONE_DATAGRAM, results.end() - next);
		CMemFile out;
		out.WriteUInt128(m_ids[self]);
		out.WriteUInt128(target);
		out.WriteUInt16(static_cast<uint16_t>(count));
		for (const auto end = next + static_cast<std::ptrdiff_t>(count); next != end; ++next) {
			out.WriteUInt128(next->first);
			next->second.WriteTo(out);
		}
		Answer(self, from, KADEMLIA2_SEARCH_RES, out);
	} while (next != results.end());
}

HostileNodes::Contacts HostileNodes::Choose(const CI2PAddress& self, const CUInt128& target) const
{
	return whomToName ? whomToName(self, target) : GetOthers(self);
}

/// Two: more than that nobody may name to a search.
HostileNodes::Contacts HostileNodes::GetOthers(const CI2PAddress& self) const
{
	Contacts others;
	const auto place = std::ranges::find(m_dests, self);
	// The next two in a ring: of five, number 4 names 0 and 1. One who joined from outside stands
	// at the end and names 1 and 2.
	for (std::size_t i = 1; i < std::min<std::size_t>(3, m_dests.size()); ++i) {
		const std::size_t number = (static_cast<std::size_t>(place - m_dests.begin()) + i) % m_dests.size();
		others.push_back({m_ids.at(m_dests[number]), m_dests[number], {}});
	}
	return others;
}
