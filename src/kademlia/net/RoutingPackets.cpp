// Nodes ask one another who is near to an id: each answer brings a search closer to its target.

#include <algorithm>

#include "data/Packet.h"
#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/Node.h"
#include "kademlia/net/KademliaUDPListener.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace Kademlia {

namespace {

constexpr uint8_t COUNT_MASK = 0x1F;
constexpr std::size_t REQUEST_SIZE = 49; ///< with the id of who asks, which the newer protocol may leave out
constexpr uint8_t VERSION_WITHOUT_KEYS = 2;
constexpr std::size_t ANSWER_HEADER_SIZE = 17;

constexpr CContact::Form FormFor(bool isKad2)
{
	return isKad2 ? CContact::Form::Kad2 : CContact::Form::Kad1;
}

} // namespace

void CKademliaUDPListener::ProcessKademliaRequest(CMemFile& in, const Sender& from)
{
	RequireSameSize(in.GetLength(), REQUEST_SIZE, "ProcessKademliaRequest");
	AnswerWithClosest(in, from, false, "ProcessKademliaRequest");
}

void CKademliaUDPListener::ProcessKademlia2Request(CMemFile& in, const Sender& from)
{
	AnswerWithClosest(in, from, true, "ProcessKademlia2Request");
}

void CKademliaUDPListener::AnswerWithClosest(
    CMemFile& in, const Sender& from, bool isKad2, const char* handler)
{
	const uint8_t type = in.ReadUInt8();
	const std::size_t wanted = type & COUNT_MASK;
	if (wanted == 0) {
		throw CInvalidPacket(CFormat("***NOTE: Received wrong type (0x%02x) in %s") % type % handler);
	}
	const CUInt128 target = in.ReadUInt128();
	if (in.ReadUInt128() != m_node.prefs.GetClientID()) {
		return; // meant for who had our destination before us
	}
	if (isKad2 && in.GetLength() >= REQUEST_SIZE) {
		GreetAsker(in.ReadUInt128(), from);
	}
	const CContact::Form form = FormFor(isKad2);
	const std::size_t limit = (CPacket::GetMaxUDPDataSize() - ANSWER_HEADER_SIZE) / CContact::GetSize(form);
	const ContactMap closest =
	    m_node.routing.GetClosestTo(target, CContact::ANSWERED, std::min(wanted, limit));
	CMemFile out;
	out.WriteUInt128(target);
	out.WriteUInt8(static_cast<uint8_t>(closest.size()));
	for (const auto& [distance, contact] : closest) {
		contact->Write(out, form);
	}
	if (isKad2) {
		SendPacket(out, KADEMLIA2_RES, {from.dest, from.key});
	} else {
		SendPacket(out, KADEMLIA_RES_DEPRECATED, from.dest);
	}
}

/// Whoever looks for something near to us comes from anywhere. So we also hear of those whom our contacts
/// don't name.
void CKademliaUDPListener::GreetAsker(const CUInt128& id, const Sender& from)
{
	const uint8_t version = from.key.IsEmpty() ? VERSION_WITHOUT_KEYS : CContact::OWN_VERSION;
	CContact asker({id, from.dest, {}, version}, m_node.GetTime());
	asker.SetUDPKey(from.key);
	asker.SetReceivedHello();
	if (m_node.routing.HasPlaceFor(asker, m_node.GetTime()) && MayAsk(asker, KADEMLIA2_HELLO_REQ)) {
		Ping(asker);
	}
}

void CKademliaUDPListener::ProcessKademliaResponse(CMemFile& in, const Sender& from)
{
	TakeClosest(in, from, false, "ProcessKademliaResponse");
}

void CKademliaUDPListener::ProcessKademlia2Response(CMemFile& in, const Sender& from)
{
	TakeClosest(in, from, true, "ProcessKademlia2Response");
}

void CKademliaUDPListener::TakeClosest(CMemFile& in, const Sender& from, bool isKad2, const char* handler)
{
	const uint8_t request = isKad2 ? KADEMLIA2_REQ : KADEMLIA_REQ_DEPRECATED;
	RequireRequest(from, {request}, in, handler);
	const CUInt128 target = in.ReadUInt128();
	const uint8_t count = in.ReadUInt8();
	if (const auto id = m_tracking.IsLegacyChallenge(target, from.dest, request, m_node.now)) {
		m_node.routing.VerifyContact(*id, from.dest);
		return;
	}
	RequireSameSize(
	    static_cast<uint64_t>(in.GetAvailable()), count * CContact::GetSize(FormFor(isKad2)), handler);
	std::vector<ContactPtr> contacts = ReadContacts(in, count, FormFor(isKad2));
	std::erase_if(contacts, [&](const ContactPtr& contact) {
		if (m_node.routing.IsFiltered(contact->GetUDPDest()) || !m_node.routing.AcceptsContact(*contact)) {
			return true;
		}
		m_node.routing.AddUnfiltered(contact, false, m_node.GetTime());
		return false;
	});
	if (contacts.size() < count) {
		LOG_DEBUG(LogCategory::ClientKadUDP,
		    CFormat("Ignored %u contact(s) (%u received) in routing answer from %s") %
		        (count - contacts.size()) % count % from.dest.GetHashCodeText());
	}
	if (count > 0 && target != m_node.prefs.GetClientID()) {
		m_node.routing.CountAnswer();
	}
	m_node.searches.ProcessResponse(target, from.dest, contacts);
}

} // namespace Kademlia
