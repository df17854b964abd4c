// How nodes get to know one another, and how they prove that a destination is theirs.

#include "daemon/net/Network.h"
#include "data/Packet.h"
#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/Node.h"
#include "kademlia/net/KademliaUDPListener.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace Kademlia {

namespace {

constexpr uint8_t REQUESTS_ACK = 4; ///< in TAG_KADMISCOPTIONS
// From here on a contact proves itself by answering a ping, where older ones get a look-up from
// SendLegacyChallenge.
constexpr uint8_t VERSION_WITH_PING = 7;
// From here on the answer to a greeting can itself ask for the proof, so Process2HelloRequest
// sends nothing more.
constexpr uint8_t VERSION_WITH_ACK = 8;
constexpr uint8_t CHALLENGE_CONTACTS = 2;

constexpr std::size_t KAD1_SIZE = CContact::GetSize(CContact::Form::Kad1);
constexpr std::size_t KAD2_SIZE = CContact::GetSize(CContact::Form::Kad2);
// Id, version, stream destination and count, as Process2BootstrapRequest writes them. The two must
// change together, or its limit is wrong.
constexpr std::size_t KAD2_ANSWER_HEADER = 16 + 1 + CI2PAddress::RAW_SIZE + 2;

// Only the one bit counts: options of 6 ask for an ack, options of 3 do not. A tag that is no
// number asks for nothing.
bool RequestsAck(const TagList& tags)
{
	const CTag& options = tags.Find(TAG_KADMISCOPTIONS);
	return options.IsInt() && (options.GetInt() & REQUESTS_ACK) != 0;
}

} // namespace

// Version 0 stands for the old protocol, whose greeting is the bare record without tags. The other
// versions get the newer record and a list of tags, which may be empty.
void CKademliaUDPListener::SendMyDetails(uint8_t opcode, const Receiver& to, uint8_t version, bool requestAck)
{
	CMemFile out;
	const ContactPtr self = m_node.GetSelf();
	if (version == 0) {
		self->Write(out, CContact::Form::Kad1);
		return SendPacket(out, opcode, to.dest);
	}
	self->Write(out, CContact::Form::Kad2);
	TagList tags;
	// The wish is dropped without notice for older versions; Process2HelloRequest then asks for
	// the proof in another way.
	if (version >= VERSION_WITH_ACK && requestAck) {
		tags.push_back(CTagInt64(TAG_KADMISCOPTIONS, REQUESTS_ACK));
	}
	tags.WriteTo(out);
	// For a version without keys just the destination is kept, and the id and key of the receiver
	// are left out.
	SendPacket(out, opcode, version >= CContact::FIRST_VERSION_WITH_KEYS ? to : Receiver(to.dest));
}

// The old request carries our details, which ProcessBootstrapRequest reads as a contact. The newer
// one is empty, so the node asked does not learn of us from it.
void CKademliaUDPListener::Bootstrap(const Receiver& to, uint8_t version)
{
	if (version == 0) {
		SendMyDetails(KADEMLIA_BOOTSTRAP_REQ_DEPRECATED, to, 0);
	} else {
		SendNullPacket(KADEMLIA2_BOOTSTRAP_REQ, to);
	}
}

// A contact that is not known to speak Kad2 may get two greetings, one in each protocol.
void CKademliaUDPListener::Ping(CContact& contact)
{
	const Receiver to(contact);
	if (contact.SpeaksKad2()) {
		SendMyDetails(KADEMLIA2_HELLO_REQ, to, contact.GetVersion());
		return;
	}
	SendMyDetails(KADEMLIA_HELLO_REQ_DEPRECATED, to, 0);
	CheckKad2(contact);
}

// Asks for the nodes near to a random id. That id is known only where the packet arrives, so an
// answer that refers to it shows that the contact can be reached at this destination.
void CKademliaUDPListener::SendLegacyChallenge(const CI2PAddress& to, const CUInt128& id, bool isKad2)
{
	// One open challenge for a destination is enough; a second greeting does not bring another.
	if (m_tracking.HasActiveLegacyChallenge(to, m_node.now)) {
		return;
	}
	CUInt128 challenge = GetRandomUint128();
	// Zero is taken: Process2HelloRequest records a ping under it, and Process2Pong looks for it.
	while (challenge == CUInt128()) {
		challenge = GetRandomUint128();
	}
	CMemFile out;
	out.WriteUInt8(CHALLENGE_CONTACTS);
	out.WriteUInt128(challenge);
	out.WriteUInt128(id);
	if (!isKad2) {
		out.WriteUInt128(m_node.prefs.GetClientID());
	}
	const uint8_t opcode = isKad2 ? KADEMLIA2_REQ : KADEMLIA_REQ_DEPRECATED;
	SendPacket(out, opcode, to);
	m_tracking.AddLegacyChallenge(id, challenge, to, opcode, m_node.now);
}

// Reads a greeting of the newer protocol, completes the contact with what the datagram itself
// tells, and only then offers it to the routing table. The callers decide from the change and the
// wish for an ack what proof is still needed.
CKademliaUDPListener::Hello CKademliaUDPListener::AddContact2(CMemFile& in, const Sender& from)
{
	std::array<uint8_t, KAD2_SIZE> record;
	in.Read(record.data(), record.size());
	const ContactPtr contact = CContact::Read(record, CContact::Form::Kad2, m_node.GetTime());
	// Version 0 means the old protocol, which contradicts a greeting in the newer one.
	if (contact->GetVersion() == 0) {
		throw CInvalidPacket("***NOTE: Received invalid Kademlia2 version (0) in AddContact2");
	}
	const bool wantsAck = RequestsAck(TagList(in, true)) && contact->GetVersion() >= VERSION_WITH_ACK;
	// The destination is the one that the datagram came from, whatever the record says, so nobody
	// can enter another's.
	contact->SetIdentity({contact->GetClientID(), from.dest, {}, contact->GetVersion()});
	contact->SetUDPKey(from.key);
	// Only a sender who brings our key back counts as verified at once.
	contact->SetIPVerified(from.hasOurKey);
	contact->SetReceivedHello();
	const auto change = m_node.routing.AddContact(contact, true, m_node.GetTime());
	return {contact, change, wantsAck};
}

// The old protocol's counterpart of AddContact2. Its record is the whole payload, so the size must
// fit exactly, and the contact is entered with version 0.
void CKademliaUDPListener::AddContact(
    CMemFile& in, const Sender& from, const char* handler, bool isChallenged)
{
	RequireSameSize(in.GetLength(), KAD1_SIZE, handler);
	const ContactPtr contact = CContact::Read(in.GetData(), CContact::Form::Kad1, m_node.GetTime());
	contact->SetIdentity({contact->GetClientID(), from.dest, contact->GetTCPDest(), 0});
	contact->SetReceivedHello();
	if (m_node.routing.AddContact(contact, true, m_node.GetTime()) == CRoutingTable::Change::None) {
		return;
	}
	// The table is asked for the contact that it holds, since that one knows whether it is
	// verified or has had its check for Kad2.
	const ContactPtr known = m_node.routing.GetContact(from.dest);
	if (isChallenged && !known->IsIPVerified()) {
		SendLegacyChallenge(from.dest, contact->GetClientID(), false);
	}
	CheckKad2(*known);
}

/// Everybody greets somebody new in the old protocol. Until we know better, others don't hear of him.
void CKademliaUDPListener::CheckKad2(CContact& contact)
{
	// TakeKad2Check stands second, so a contact that speaks Kad2 does not use it up. The 1 makes
	// SendMyDetails write the newer form without asking for an ack.
	if (!contact.SpeaksKad2() && contact.TakeKad2Check()) {
		SendMyDetails(KADEMLIA2_HELLO_REQ, contact.GetUDPDest(), 1);
	}
}

std::vector<ContactPtr> CKademliaUDPListener::ReadContacts(
    CMemFile& in, std::size_t count, CContact::Form form)
{
	std::vector<ContactPtr> contacts;
	for (std::size_t i = 0; i < count; ++i) {
		// The whole record is read before it is judged, so after a bad one the reader stands at
		// the next. A failure to read lies outside the try and ends the list.
		const std::vector<uint8_t> record = in.ReadBytes(CContact::GetSize(form));
		try {
			const ContactPtr contact = CContact::Read(record, form, m_node.GetTime());
			// Old contacts stand in old answers only: they are greeted in both protocols, which is dear.
			if (form == CContact::Form::Kad1 || contact->SpeaksKad2()) {
				contacts.push_back(contact);
			}
		} catch (const CInvalidPacket& error) {
			LOG_DEBUG(LogCategory::ClientKadUDP, "Contact ignored: " + error.what());
		}
	}
	return contacts;
}

void CKademliaUDPListener::ProcessBootstrapRequest(CMemFile& in, const Sender& from)
{
	AddContact(in, from, "ProcessBootstrapRequest", false);
	// If a packet could hold 1000 bytes and a record took 100, 998 / 100 - 1 would leave room for
	// 8 others. With our own record that makes 9, or 902 bytes.
	const std::size_t limit = (CPacket::GetMaxUDPDataSize() - 2) / KAD1_SIZE - 1; // and we ourselves
	const std::vector<ContactPtr> contacts = m_node.routing.GetBootstrapContacts(limit);
	CMemFile out;
	out.WriteUInt16(static_cast<uint16_t>(contacts.size() + 1));
	for (const ContactPtr& contact : contacts) {
		contact->Write(out, CContact::Form::Kad1);
	}
	m_node.GetSelf()->Write(out, CContact::Form::Kad1);
	SendPacket(out, KADEMLIA_BOOTSTRAP_RES_DEPRECATED, from.dest);
}

void CKademliaUDPListener::ProcessBootstrapResponse(CMemFile& in, const Sender& from)
{
	RequireRequest(from, {KADEMLIA_BOOTSTRAP_REQ_DEPRECATED}, in, "ProcessBootstrapResponse");
	const uint16_t count = in.ReadUInt16();
	// The count must match the remaining bytes exactly, or the whole answer is dropped before a
	// contact is read.
	if (in.GetAvailable() != static_cast<int64_t>(count * KAD1_SIZE)) {
		return;
	}
	for (const ContactPtr& contact : ReadContacts(in, count, CContact::Form::Kad1)) {
		// The false marks contacts that somebody else has named; those who write themselves are
		// added with true.
		m_node.routing.AddContact(contact, false, m_node.GetTime());
	}
}

void CKademliaUDPListener::ProcessHelloRequest(CMemFile& in, const Sender& from)
{
	// A wrong size throws here, so no answer goes out to it.
	AddContact(in, from, "ProcessHelloRequest", true);
	SendMyDetails(KADEMLIA_HELLO_RES_DEPRECATED, from.dest, 0);
}

void CKademliaUDPListener::ProcessHelloResponse(CMemFile& in, const Sender& from)
{
	// An answer that we did not ask for throws before it can touch the routing table.
	RequireRequest(from, {KADEMLIA_HELLO_REQ_DEPRECATED}, in, "ProcessHelloResponse");
	AddContact(in, from, "ProcessHelloResponse", true);
}

void CKademliaUDPListener::Process2BootstrapRequest(const Sender& from)
{
	const std::size_t limit = (CPacket::GetMaxUDPDataSize() - KAD2_ANSWER_HEADER) / KAD2_SIZE;
	const std::vector<ContactPtr> contacts = m_node.routing.GetBootstrapContacts(limit);
	CMemFile out;
	out.WriteUInt128(m_node.prefs.GetClientID());
	out.WriteUInt8(CContact::OWN_VERSION);
	out.WriteAddress(m_node.network.own.streamDest);
	out.WriteUInt16(static_cast<uint16_t>(contacts.size()));
	for (const ContactPtr& contact : contacts) {
		contact->Write(out, CContact::Form::Kad2);
	}
	SendPacket(out, KADEMLIA2_BOOTSTRAP_RES, {from.dest, from.key});
}

// Reads the header that Process2BootstrapRequest writes. A version of 0 or above our own and a
// null id throw, and as nothing has been added by then, such an answer leaves no trace in the
// routing table.
ContactPtr CKademliaUDPListener::ReadResponder(CMemFile& in, const Sender& from)
{
	CContact::Identity identity;
	identity.clientID = in.ReadUInt128();
	identity.udpDest = from.dest;
	identity.version = in.ReadUInt8();
	identity.tcpDest = in.ReadAddress();
	if (identity.version == 0 || identity.version > CContact::OWN_VERSION) {
		throw CContact::BadVersionException(identity.version);
	}
	if (identity.clientID == CUInt128()) {
		throw CContact::ContactWithNullClientID(from.dest);
	}
	const auto responder = std::make_shared<CContact>(std::move(identity), m_node.GetTime());
	responder->SetUDPKey(from.key);
	responder->SetIPVerified(from.hasOurKey);
	responder->SetReceivedHello();
	return responder;
}

void CKademliaUDPListener::Process2BootstrapResponse(CMemFile& in, const Sender& from)
{
	RequireRequest(from, {KADEMLIA2_BOOTSTRAP_REQ}, in, "Process2BootstrapResponse");
	const ContactPtr responder = ReadResponder(in, from);
	const uint16_t count = in.ReadUInt16();
	// This must be asked before anybody is added below, or the table would no longer be empty.
	const bool isFirstAnswer = m_node.routing.GetNumContacts() == 0;
	// Those on a list to begin with are asked by everybody: they are only kept when they know nobody else.
	const bool isForBootstrap =
	    m_node.bootstrap.IsOnList(responder->GetClientID()) && !m_node.routing.GetContact(from.dest);
	// The order matters, as AddContact runs within the condition: a node of the list that names
	// others is not added at all. A ping goes only to a responder who changed the table without
	// bringing our key.
	if ((!isForBootstrap || count == 0) &&
	    m_node.routing.AddContact(responder, true, m_node.GetTime()) != CRoutingTable::Change::None &&
	    !from.hasOurKey) {
		Ping(*responder); // his answer proves that he is there
	}
	// If a later answer names 20 contacts and 15 of them are new, the first 4 of the new ones are
	// pinged. Known ones use up no ping.
	unsigned pings = isFirstAnswer ? 0 : 4; // nobody searches with those who have yet to prove themselves
	for (const ContactPtr& contact : ReadContacts(in, count, CContact::Form::Kad2)) {
		// From the first answer contacts count as verified unseen; from later ones they have yet
		// to prove themselves.
		contact->SetIPVerified(isFirstAnswer);
		if (m_node.routing.AddContact(contact, false, m_node.GetTime()) == CRoutingTable::Change::Added &&
		    pings > 0) {
			--pings;
			Ping(*contact);
		}
	}
}

void CKademliaUDPListener::Process2HelloRequest(CMemFile& in, const Sender& from)
{
	const Hello hello = AddContact2(in, from);
	const CUInt128& id = hello.contact->GetClientID();
	const uint8_t version = hello.contact->GetVersion();
	// No proof is asked when the table did not change or the sender has just shown our key.
	const bool needsProof = hello.change != CRoutingTable::Change::None && !from.hasOurKey;
	SendMyDetails(KADEMLIA2_HELLO_RES, {from.dest, from.key, id}, version, needsProof);
	// Version 8 was asked for an ack in the answer above, version 7 gets a ping below, and version
	// 6 a challenge.
	if (!needsProof || version >= VERSION_WITH_ACK) {
		return;
	}
	if (version < VERSION_WITH_PING) {
		SendLegacyChallenge(from.dest, id, true);
	} else if (!m_tracking.HasActiveLegacyChallenge(from.dest, m_node.now)) {
		SendNullPacket(KADEMLIA2_PING, {from.dest, from.key});
		// A pong carries no id, so the contact's id is kept here for Process2Pong to find.
		m_tracking.AddLegacyChallenge(id, CUInt128(), from.dest, KADEMLIA2_PING, m_node.now);
	}
}

void CKademliaUDPListener::Process2HelloResponse(CMemFile& in, const Sender& from)
{
	RequireRequest(from, {KADEMLIA2_HELLO_REQ}, in, "Process2HelloResponse");
	const Hello hello = AddContact2(in, from);
	if (hello.wantsAck) {
		// An ack without the sender's key would prove nothing: Process2HelloResponseAck refuses
		// one that does not bring it.
		if (from.key.IsEmpty()) {
			LOG_DEBUG(LogCategory::ClientKadUDP,
			    CFormat("Remote client demands ACK, but didn't send any sender key! (sender: %s)") %
			        from.dest.GetHashCodeText());
			return;
		}
		CMemFile out;
		out.WriteUInt128(m_node.prefs.GetClientID());
		TagList().WriteTo(out);
		SendPacket(out, KADEMLIA2_HELLO_RES_ACK, {from.dest, from.key});
	} else if (hello.change != CRoutingTable::Change::None && !from.hasOurKey &&
	           hello.contact->GetVersion() < VERSION_WITH_PING) {
		// Here only versions below 7 are challenged; newer ones without a wish for an ack get
		// nothing more.
		SendLegacyChallenge(from.dest, hello.contact->GetClientID(), true);
	}
}

void CKademliaUDPListener::Process2HelloResponseAck(CMemFile& in, const Sender& from)
{
	RequireRequest(from, {KADEMLIA2_HELLO_RES}, in, "Process2HelloResponseAck");
	// The key is the proof, as the id in the ack could be written by anybody.
	if (!from.hasOurKey) {
		LOG_DEBUG(LogCategory::ClientKadUDP,
		    CFormat("Receiver key is invalid! (sender: %s)") % from.dest.GetHashCodeText());
		return;
	}
	m_node.routing.VerifyContact(in.ReadUInt128(), from.dest);
}

void CKademliaUDPListener::Process2Ping(const Sender& from)
{
	SendNullPacket(KADEMLIA2_PONG, {from.dest, from.key});
}

void CKademliaUDPListener::Process2Pong(CMemFile& in, const Sender& from)
{
	// The first test asks whether a ping went to this destination, the second for whose id it was
	// recorded. A ping that was sent without such a record verifies nobody.
	RequireRequest(from, {KADEMLIA2_PING}, in, "Process2Pong");
	if (const auto id = m_tracking.IsLegacyChallenge(CUInt128(), from.dest, KADEMLIA2_PING, m_node.now)) {
		m_node.routing.VerifyContact(*id, from.dest);
	}
}

} // namespace Kademlia
