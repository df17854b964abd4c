#pragma once

#include <cstdint>
#include <initializer_list>
#include <utility>
#include <vector>

#include "data/MemFile.h"
#include "kademlia/kademlia/Indexed.h"
#include "kademlia/net/PacketTracking.h"
#include "kademlia/net/Receiver.h"
#include "kademlia/net/UnheardRequests.h"
#include "kademlia/routing/RoutingTable.h"

struct ReceivedDatagram;

namespace Kademlia {

struct Node;

/// Reads the datagrams of other nodes, answers them, and sends ours.
///
/// The handlers throw what the reader of the payload throws, and CInvalidPacket with their name for a
/// datagram that makes no sense or that nobody has asked for. Nothing has changed then, unless some of its
/// records were good.
class CKademliaUDPListener {
public:
	explicit CKademliaUDPListener(Node& node) : m_node(node) {}
	CKademliaUDPListener(const CKademliaUDPListener&) = delete;
	CKademliaUDPListener& operator=(const CKademliaUDPListener&) = delete;

	void ProcessPacket(const ReceivedDatagram& datagram);
	/// Our own index takes part in searches as any other. What we send ourselves waits here and never
	/// travels.
	void ProcessOwnPackets();
	/// Whether a contact will take one more request of this kind now.
	[[nodiscard]] bool MayAsk(const CContact& contact, uint8_t opcode) const;
	/// Sends again what may be lost.
	void RepeatRequests();

	void SendPacket(const CMemFile& payload, uint8_t opcode, const Receiver& to);
	void SendNullPacket(uint8_t opcode, const Receiver& to);
	/// Asks for contacts.
	void Bootstrap(const Receiver& to, uint8_t version);
	/// Asks a contact whether he is still there.
	void Ping(CContact& contact);

private:
	struct Sender {
		const CI2PAddress& dest;
		CKadUDPKey key; ///< by which he wants to be answered
		bool hasOurKey = false;
	};
	/// He has used up his share of our time and our line.
	[[nodiscard]] bool IsTooDear(uint8_t opcode, const CI2PAddress& sender) const;
	void ProcessPayload(uint8_t opcode, CMemFile& in, const Sender& from);
	void Transmit(const CUnheardRequests::Request& request);
	/// It goes to somebody of whom we don't know that he is there.
	[[nodiscard]] bool IsGreetingForInvented(uint8_t opcode, const CI2PAddress& to) const;
	/// Throws when it is shorter.
	static void RequireSize(const CMemFile& in, std::size_t size, const char* handler);
	/// Throws when they differ.
	static void RequireSameSize(uint64_t received, uint64_t expected, const char* handler);
	/// Throws when none of the requests was sent that it may answer.
	void RequireRequest(
	    const Sender& from, std::initializer_list<uint8_t> requests, const CMemFile& in, const char* handler);

	// --- Hello, bootstrap and ping
	struct Hello {
		ContactPtr contact;
		CRoutingTable::Change change;
		bool wantsAck;
	};
	void SendMyDetails(uint8_t opcode, const Receiver& to, uint8_t version, bool requestAck = false);
	void SendLegacyChallenge(const CI2PAddress& to, const CUInt128& id, bool isKad2);
	Hello AddContact2(CMemFile& in, const Sender& from);
	void CheckKad2(CContact& contact);
	void AddContact(CMemFile& in, const Sender& from, const char* handler, bool isChallenged);
	/// Those that make sense.
	std::vector<ContactPtr> ReadContacts(CMemFile& in, std::size_t count, CContact::Form form);
	void ProcessBootstrapRequest(CMemFile& in, const Sender& from);
	void ProcessBootstrapResponse(CMemFile& in, const Sender& from);
	void ProcessHelloRequest(CMemFile& in, const Sender& from);
	void ProcessHelloResponse(CMemFile& in, const Sender& from);
	void Process2BootstrapRequest(const Sender& from);
	/// Whoever has answered: his answer begins with what he says of himself.
	ContactPtr ReadResponder(CMemFile& in, const Sender& from);
	void Process2BootstrapResponse(CMemFile& in, const Sender& from);
	void Process2HelloRequest(CMemFile& in, const Sender& from);
	void Process2HelloResponse(CMemFile& in, const Sender& from);
	void Process2HelloResponseAck(CMemFile& in, const Sender& from);
	void Process2Ping(const Sender& from);
	void Process2Pong(CMemFile& in, const Sender& from);

	// --- Who is near to an id
	void ProcessKademliaRequest(CMemFile& in, const Sender& from);
	void ProcessKademliaResponse(CMemFile& in, const Sender& from);
	void ProcessKademlia2Request(CMemFile& in, const Sender& from);
	void ProcessKademlia2Response(CMemFile& in, const Sender& from);
	void AnswerWithClosest(CMemFile& in, const Sender& from, bool isKad2, const char* handler);
	void GreetAsker(const CUInt128& id, const Sender& from);
	void TakeClosest(CMemFile& in, const Sender& from, bool isKad2, const char* handler);

	// --- Searches
	void ProcessSearchRequest(CMemFile& in, const Sender& from);
	void ProcessSearchNotesRequest(CMemFile& in, const Sender& from);
	void Process2SearchKeyRequest(CMemFile& in, const Sender& from);
	void Process2SearchSourceRequest(CMemFile& in, const Sender& from);
	void Process2SearchNotesRequest(CMemFile& in, const Sender& from);
	void ProcessSearchResponse(CMemFile& in, const Sender& from);
	void Process2SearchResponse(CMemFile& in, const Sender& from);
	[[nodiscard]] CIndexed::Results FindFiles(
	    const CUInt128& keyword, const SSearchTerm* condition, std::size_t start, const Sender& asker) const;
	void SendSearchResults(
	    const CUInt128& key, const CIndexed::Results& results, const Sender& to, bool isKad2);

	// --- Publishing
	void ProcessPublishRequest(CMemFile& in, const Sender& from);
	void ProcessPublishNotesRequest(CMemFile& in, const Sender& from);
	void ProcessPublishResponse(CMemFile& in, const Sender& from);
	void Process2PublishKeyRequest(CMemFile& in, const Sender& from);
	void Process2PublishSourceRequest(CMemFile& in, const Sender& from);
	void Process2PublishNotesRequest(CMemFile& in, const Sender& from);
	void Process2PublishResponse(CMemFile& in, const Sender& from);
	StoreAnswer AddKeyword(const CUInt128& keyword, const CUInt128& file, TagList tags, const Sender& from);
	StoreAnswer AddSource(const CUInt128& file, const CUInt128& source, TagList tags, const Sender& from);
	void AnswerSource(const CUInt128& file, const StoreAnswer& answer, const Sender& to, bool isKad2);
	void AddNote(CMemFile& in, const Sender& from, bool isKad2);
	/// @param counts of all sources that the file has here, and of those with the whole file
	void SendPublishAnswer(const CUInt128& key, std::initializer_list<uint32_t> counts, uint8_t load,
	    const Sender& to, bool isKad2);

	Node& m_node;
	CPacketTracking m_tracking;
	CUnheardRequests m_unheard;
	std::vector<std::pair<uint8_t, std::vector<uint8_t>>> m_ownPackets; ///< opcode and payload
};

} // namespace Kademlia
