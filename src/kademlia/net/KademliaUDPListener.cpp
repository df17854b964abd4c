/*
 * Takes in the datagrams of the Kad network and sends out ours. ProcessPacket drops what is
 * unwelcome, renews the state of the node and leaves the payload to ProcessPayload, which picks a
 * handler by the opcode; handlers refuse a payload by throwing. On the way out SendPacket and
 * Transmit note the opcode in m_tracking, where RequireRequest later looks whether an answer was
 * asked for. Requests may also wait in m_unheard for RepeatRequests. Packets to ourselves skip the
 * network and wait in m_ownPackets for ProcessOwnPackets.
 */
#include "kademlia/net/KademliaUDPListener.h"

#include <algorithm>

#include "daemon/net/Accounts.h"
#include "daemon/net/BanList.h"
#include "daemon/net/Network.h"
#include "daemon/net/PacketSender.h"
#include "daemon/net/ReceivedDatagram.h"
#include "daemon/statistics/Statistics.h"
#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/Node.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/Clock.h"

namespace Kademlia {

namespace {

// Smaller packets go out as they are, without an attempt to pack them.
constexpr std::size_t MIN_SIZE_TO_PACK = 201;

/// How far a receiver lets a packed datagram swell.
constexpr std::size_t MaxUnpackedSize(std::size_t packed)
{
	// A packed size of 100 may swell to 1298 bytes.
	return packed * 10 + 298;
}

CPacket MakePacket(std::span<const uint8_t> payload, uint8_t opcode)
{
	CPacket packet(CMemFile(payload), OP_KADEMLIAHEADER, opcode);
	if (packet.GetPacketSize() >= MIN_SIZE_TO_PACK) {
		// A copy is packed, so the plain packet is still there if the receiver would refuse the
		// packed one. 3000 bytes packed into 250 go out plain, as 2798 is the limit then; packed
		// into 300 they may swell to 3298 and go out packed.
		CPacket packed = packet;
		packed.PackPacket();
		if (packet.GetPacketSize() <= MaxUnpackedSize(packed.GetPacketSize())) {
			return packed;
		}
	}
	return packet;
}

} // namespace

void CKademliaUDPListener::ProcessPacket(const ReceivedDatagram& datagram)
{
	const OwnNode& own = m_node.network.own;
	if (!own.datagramDest.IsValid()) {
		return; // the endpoints are just coming up: we can't tell yet who we are
	}
	// The length is tested before the opcode is read from the second byte.
	if (datagram.sender == own.datagramDest || datagram.bytes.size() < CPacket::UDP_HEADER_SIZE ||
	    m_node.routing.IsFiltered(datagram.sender)) {
		return;
	}
	const uint8_t opcode = datagram.bytes[1];
	const std::span<const uint8_t> content = datagram.bytes.subspan(CPacket::UDP_HEADER_SIZE);
	// This comes before the verdict, so m_unheard also hears of packets that are then dropped.
	m_unheard.OnHeard(datagram.sender, opcode, content);
	const auto verdict = m_tracking.InTrackListIsAllowedPacket(datagram.sender, opcode, m_node.now);
	if (verdict == CPacketTracking::Verdict::Ban) {
		// The ban does not leave the method by itself: the next test does, as the verdict is not
		// Allowed.
		m_node.network.bans->AddBannedClient(datagram.sender);
	}
	if (verdict != CPacketTracking::Verdict::Allowed || IsTooDear(opcode, datagram.sender)) {
		return;
	}
	// Must be asked before lastContact is renewed, or the step from unconnected to connected would
	// go unnoticed.
	const bool wasConnected = m_node.IsConnected();
	m_node.lastContact = m_node.GetTime();
	if (!wasConnected && m_node.network.onStateChanged) {
		m_node.network.onStateChanged();
	}
	// While we know nobody, whoever writes is greeted, but not again while an earlier greeting to
	// him is still on record.
	if (m_node.routing.GetNumContacts() == 0 &&
	    !m_tracking.HasAsked(datagram.sender, KADEMLIA_HELLO_REQ_DEPRECATED, m_node.now)) {
		SendMyDetails(KADEMLIA_HELLO_REQ_DEPRECATED, datagram.sender, 0);
	}
	CMemFile payload(content);
	// An exception from a handler leaves this method too, so the sender of a refused payload is
	// not noted as heard below. lastContact has been renewed by then.
	ProcessPayload(opcode, payload,
	    {datagram.sender, CKadUDPKey(datagram.senderKey, own.datagramDest.hashCode()), datagram.hasOurKey});
	// Looked up only now, because the handler may just have added the sender.
	if (const ContactPtr sender = m_node.routing.GetContact(datagram.sender)) {
		sender->OnHeard(m_node.GetTime());
	}
	m_node.bootstrap.OnHeard(datagram.sender, opcode);
}

/// Answers to us are cheap, and we need them.
bool CKademliaUDPListener::IsTooDear(uint8_t opcode, const CI2PAddress& sender) const
{
	// Admit is asked for requests alone, so an answer is not charged to its sender.
	return CPacketTracking::IsRequest(opcode) &&
	       !m_node.network.accounts->Admit(sender, platform::MonotonicNow());
}

void CKademliaUDPListener::ProcessOwnPackets()
{
	// Handlers may send further packets to ourselves, which would grow the list during the loop.
	// They go into the emptied one and wait for the next call.
	const auto packets = std::exchange(m_ownPackets, {});
	for (const auto& [opcode, bytes] : packets) {
		CMemFile payload(std::span<const uint8_t>{bytes});
		// The try lies within the loop, so a refused packet does not keep the others from their
		// turn.
		try {
			// We count as a sender who has our key, so no handler asks us for a proof.
			ProcessPayload(opcode, payload, {m_node.network.own.datagramDest, {}, true});
		} catch (const CVarkException& error) {
			LOG_DEBUG(LogCategory::ClientKadUDP, "Our own request was refused: " + error.what());
		}
	}
}

// Serves packets from the network and our own alike. Ours come here directly, without the filter,
// tracking verdict and account of ProcessPacket. An unknown opcode throws like a bad payload.
void CKademliaUDPListener::ProcessPayload(uint8_t opcode, CMemFile& in, const Sender& from)
{
	switch (opcode) {
	case KADEMLIA_BOOTSTRAP_REQ_DEPRECATED:
		return ProcessBootstrapRequest(in, from);
	case KADEMLIA_BOOTSTRAP_RES_DEPRECATED:
		return ProcessBootstrapResponse(in, from);
	case KADEMLIA_HELLO_REQ_DEPRECATED:
		return ProcessHelloRequest(in, from);
	case KADEMLIA_HELLO_RES_DEPRECATED:
		return ProcessHelloResponse(in, from);
	case KADEMLIA_REQ_DEPRECATED:
		return ProcessKademliaRequest(in, from);
	case KADEMLIA_RES_DEPRECATED:
		return ProcessKademliaResponse(in, from);
	case KADEMLIA_SEARCH_REQ:
		return ProcessSearchRequest(in, from);
	case KADEMLIA_SEARCH_RES:
		return ProcessSearchResponse(in, from);
	case KADEMLIA_SEARCH_NOTES_REQ:
		return ProcessSearchNotesRequest(in, from);
	case KADEMLIA_PUBLISH_REQ:
		return ProcessPublishRequest(in, from);
	case KADEMLIA_PUBLISH_RES:
		return ProcessPublishResponse(in, from);
	case KADEMLIA_PUBLISH_NOTES_REQ_DEPRECATED:
		return ProcessPublishNotesRequest(in, from);
	case KADEMLIA2_BOOTSTRAP_REQ:
		return Process2BootstrapRequest(from);
	case KADEMLIA2_BOOTSTRAP_RES:
		return Process2BootstrapResponse(in, from);
	case KADEMLIA2_HELLO_REQ:
		return Process2HelloRequest(in, from);
	case KADEMLIA2_HELLO_RES:
		return Process2HelloResponse(in, from);
	case KADEMLIA2_REQ:
		return ProcessKademlia2Request(in, from);
	case KADEMLIA2_HELLO_RES_ACK:
		return Process2HelloResponseAck(in, from);
	case KADEMLIA2_RES:
		return ProcessKademlia2Response(in, from);
	case KADEMLIA2_SEARCH_KEY_REQ:
		return Process2SearchKeyRequest(in, from);
	case KADEMLIA2_SEARCH_SOURCE_REQ:
		return Process2SearchSourceRequest(in, from);
	case KADEMLIA2_SEARCH_NOTES_REQ:
		return Process2SearchNotesRequest(in, from);
	case KADEMLIA2_SEARCH_RES:
		return Process2SearchResponse(in, from);
	case KADEMLIA2_PUBLISH_KEY_REQ:
		return Process2PublishKeyRequest(in, from);
	case KADEMLIA2_PUBLISH_SOURCE_REQ:
		return Process2PublishSourceRequest(in, from);
	case KADEMLIA2_PUBLISH_NOTES_REQ:
		return Process2PublishNotesRequest(in, from);
	case KADEMLIA2_PUBLISH_RES:
		return Process2PublishResponse(in, from);
	case KADEMLIA2_PING:
		return Process2Ping(from);
	case KADEMLIA2_PONG:
		return Process2Pong(in, from);
	default:
		throw CInvalidPacket(
		    CFormat("Unknown opcode %02x on CKademliaUDPListener::ProcessPacket()") % opcode);
	}
}

// Sets a lower bound only: longer payloads pass, whereas RequireSameSize refuses them.
void CKademliaUDPListener::RequireSize(const CMemFile& in, std::size_t size, const char* handler)
{
	if (in.GetLength() < size) {
		throw CInvalidPacket(CFormat("***NOTE: Received wrong size (%llu<%llu) packet in %s") %
		                     in.GetLength() % size % handler);
	}
}

void CKademliaUDPListener::RequireSameSize(uint64_t received, uint64_t expected, const char* handler)
{
	if (received != expected) {
		throw CInvalidPacket(CFormat("***NOTE: Received wrong size (%llu!=%llu) packet in %s") % received %
		                     expected % handler);
	}
}

void CKademliaUDPListener::RequireRequest(
    const Sender& from, std::initializer_list<uint8_t> requests, const CMemFile& in, const char* handler)
{
	// One of the given requests is enough, if it went to this very destination and is still on
	// record.
	const bool isAnswer = std::ranges::any_of(requests,
	    [&](uint8_t request) { return m_tracking.IsOnOutTrackList(from.dest, request, m_node.now); });
	if (!isAnswer) {
		throw CInvalidPacket(CFormat("***NOTE: Received unrequested response packet, size (%llu) in %s") %
		                     in.GetLength() % handler);
	}
}

void CKademliaUDPListener::SendPacket(const CMemFile& payload, uint8_t opcode, const Receiver& to)
{
	const auto bytes = payload.GetData();
	// The payload is copied, since the request may outlive the caller's buffer in one of the two
	// queues.
	CUnheardRequests::Request request{opcode, {bytes.begin(), bytes.end()}, to};
	if (to.dest == m_node.network.own.datagramDest) {
		// Noted as if it had been sent, or RequireRequest would refuse our own answer to it.
		m_tracking.AddTrackedOutPacket(to.dest, opcode, m_node.now);
		// Put off rather than handled at once, so a handler does not run in the midst of the
		// method that sends.
		m_ownPackets.emplace_back(opcode, std::move(request.payload));
		return;
	}
	Transmit(request);
	// Answers are not kept: whoever misses one has to ask again. The request is moved away only
	// after Transmit has read it.
	if (CPacketTracking::IsRequest(opcode) && !IsGreetingForInvented(opcode, to.dest)) {
		m_unheard.Add(std::move(request), m_node.now);
	}
}

/// A greeting is as long as what others say of a contact. Whoever invents some would have us send them a
/// multiple of it, and so would whoever asks us from places where nobody is. Those who exist are named again,
/// or ask again.
bool CKademliaUDPListener::IsGreetingForInvented(uint8_t opcode, const CI2PAddress& to) const
{
	const ContactPtr contact = m_node.routing.GetContact(to);
	// Only greetings are held back from repetition; other requests are repeated whoever they go
	// to.
	const bool isGreeting = opcode == KADEMLIA2_HELLO_REQ || opcode == KADEMLIA_HELLO_REQ_DEPRECATED;
	return isGreeting && (!contact || contact->IsOnlyNamed());
}

bool CKademliaUDPListener::MayAsk(const CContact& contact, uint8_t opcode) const
{
	return m_tracking.MayAsk(contact.GetUDPDest(), opcode, m_node.now);
}

void CKademliaUDPListener::RepeatRequests()
{
	for (const CUnheardRequests::Request& request : m_unheard.TakeDue(m_node.now)) {
		// Transmit notes each repetition as a packet of its own, so the limit must be asked again
		// before it.
		if (m_tracking.MayAsk(request.to.dest, request.opcode, m_node.now)) {
			Transmit(request);
		}
	}
}

void CKademliaUDPListener::Transmit(const CUnheardRequests::Request& request)
{
	const Receiver& to = request.to;
	// Noted here rather than in SendPacket, so that repetitions are on record as well and their
	// answers are accepted.
	m_tracking.AddTrackedOutPacket(to.dest, request.opcode, m_node.now);
	DatagramKey key;
	key.isKad = true;
	// The key is looked up by the hash of our own destination, the same with which ProcessPacket
	// stores the keys of senders.
	key.receiverKey = to.key.GetKeyValue(m_node.network.own.datagramDest.hashCode());
	// Without an id the target keeps its initial value.
	if (to.id) {
		to.id->StoreCryptValue(key.target.GetHash());
	}
	// Packed anew at each sending; the request keeps the plain payload for a repetition.
	CPacket packet = MakePacket(request.payload, request.opcode);
	// The size must be taken before the packet is moved away.
	m_node.network.statistics.AddUpOverhead(Overhead::Kad, packet.GetPacketSize());
	m_node.sender.SendPacket(std::move(packet), to.dest, key);
}

void CKademliaUDPListener::SendNullPacket(uint8_t opcode, const Receiver& to)
{
	// Goes the usual way, so an empty request is tracked and repeated like others.
	SendPacket(CMemFile(0), opcode, to);
}

} // namespace Kademlia
