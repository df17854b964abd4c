/*
 * Simulates a Kademlia network within one process, on a clock that Run advances second by second.
 * A node's SendPacket queues a datagram in the network's shared list; each round of Run takes that
 * list, delivers it through the map of destinations and then gives the live nodes their turn.
 * Nodes enter themselves in the map when constructed and leave it when destroyed, so the network
 * must outlive them.
 */
#include "kademlia/kademlia/TestNetwork.h"

#include <filesystem>
#include <fstream>
#include <stdexcept>

#include <wx/fileconf.h>
#include <zlib.h>

#include "daemon/files/HashedFile.h"
#include "daemon/net/DatagramObfuscation.h"
#include "daemon/net/ReceivedDatagram.h"
#include "data/Keywords.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "kademlia/routing/Contact.h"
#include "libs/common/ByteOrder.h"
#include "libs/common/RandomPool.h"
#include "libs/i2p/DatagramSize.h"
#include "support/Patience.h"

using namespace std::chrono_literals;

namespace {

constexpr std::size_t OBFUSCATION = 16;

/// What the owner of a destination expects from another one.
uint32_t KeyOf(uint32_t owner, uint32_t other)
{
	// The factors differ, so the two directions generally get different keys. The lowest bit keeps
	// a key from being 0, which means "no key" in Send and Deliver.
	return (owner * 2654435761U ^ other * 2246822519U) | 1U;
}

std::vector<uint8_t> Inflate(std::span<const uint8_t> packed)
{
	// uncompress fails if the content doesn't fit: 100 packed bytes may grow to 1298. Afterwards
	// size holds the real length.
	uLongf size = packed.size() * 10 + 298;
	std::vector<uint8_t> bytes(size);
	if (uncompress(bytes.data(), &size, packed.data(), packed.size()) != Z_OK) {
		throw std::runtime_error("a datagram that nobody can unpack");
	}
	bytes.resize(size);
	return bytes;
}

/// Files of thousands of nodes don't have to reach a disk.
std::filesystem::path GetFastDirectory()
{
	const std::filesystem::path memory = "/dev/shm";
	return std::filesystem::is_directory(memory) ? memory : std::filesystem::temp_directory_path();
}

} // namespace

CI2PAddress DestOf(uint32_t number)
{
	CI2PAddress::Raw raw{};
	StoreLittleEndian(raw.data(), number);
	// Keeps the address from being all zero, even for number 0.
	raw[4] = 1;
	return CI2PAddress::FromBinary(raw);
}

CMD4Hash FileHashOf(uint8_t number)
{
	CMD4Hash hash;
	hash[0] = number;
	hash[15] = 1;
	return hash;
}

TestNode::TestNode(TestNetwork& all, uint32_t number, const wxString& configDir)
    : network(all.GetStatistics(), {}), kad(network, *this, configDir), m_all(all)
{
	// The factor is odd, so different numbers can't end up with the same destination modulo 2^32.
	network.own.datagramDest = DestOf(number * 2654435761U + 1); // spread over all first bytes
	network.own.streamDest = DestOf(number * 2654435761U + 2);
	FillRandom({network.own.userHash.GetHash(), MD4HASH_LENGTH});
	m_all.m_byDest[network.own.datagramDest] = this;
	kad.Start(m_all.now);
}

TestNode::~TestNode()
{
	// From now on, datagrams to this destination count as sent to a stranger.
	m_all.m_byDest.erase(network.own.datagramDest);
}

void TestNode::SendPacket(CPacket packet, const CI2PAddress& to, const DatagramKey& key)
{
	if (isCutOff || !network.own.datagramDest.IsValid()) {
		return;
	}
	const auto header = packet.GetUDPHeader();
	const auto payload = packet.GetPayload();
	// The limit concerns the packed form, so it is checked before unpacking.
	if (header.size() + payload.size() + OBFUSCATION > MAX_DATAGRAM_SENT) {
		throw std::runtime_error("a datagram that would be lost");
	}
	++sent[header[1]];
	const bool isPacked = header[0] == OP_KADEMLIAPACKEDPROT;
	// Packed content travels unpacked under the plain protocol byte, so tamper and Deliver find
	// the opcode at offset 1 and the payload from offset 2.
	std::vector<uint8_t> bytes{OP_KADEMLIAHEADER, header[1]};
	const std::vector<uint8_t> content =
	    isPacked ? Inflate(payload) : std::vector<uint8_t>(payload.begin(), payload.end());
	bytes.insert(bytes.end(), content.begin(), content.end());
	m_all.m_onTheWay.push_back({network.own.datagramDest, to, std::move(bytes), key});
}

bool TestNode::OnFile(uint32_t /*search*/, Kademlia::FoundFile file)
{
	foundFiles.push_back({file.hash, file.tags.GetStr(TAG_FILENAME), file.tags.GetInt(TAG_SOURCES),
	    file.tags.GetInt(TAG_COMPLETE_SOURCES)});
	return true;
}

bool TestNode::OnSource(uint32_t /*search*/, const NamedSource& source)
{
	foundSources.push_back(source);
	return true;
}

void TestNode::OnEnd(uint32_t search, uint32_t answers)
{
	endedSearches[search] = answers;
}

CKnownFile* TestNode::FindFile(const CMD4Hash& hash)
{
	const auto found = files.find(hash);
	return found != files.end() ? found->second.get() : nullptr;
}

void TestNode::Share(const wxString& name, const CMD4Hash& hash, uint64_t size)
{
	// Sharing a hash again destroys the earlier file, and pointers from FindFile with it.
	HashedFile file;
	file.name = CPath(name);
	file.size = size;
	file.fileHash = hash;
	files[hash] = std::make_unique<CKnownFile>(file);
}

void TestNode::Publish(const CMD4Hash& hash)
{
	// The file must have been shared, or at() throws, and its name must yield a keyword. Only the
	// first keyword is published.
	Kademlia::CSearchManager& searches = kad.GetSearches();
	const wxString keyword = GetFileKeywords(files.at(hash)->GetFileName()).front();
	searches.PublishKeyword(Kademlia::KadGetKeywordHash(keyword), {hash}, *this);
	searches.PrepareLookup(Kademlia::SearchType::StoreFile, CUInt128(hash.GetHash()), *this);
}

TestNetwork::TestNetwork() : m_dir(GetFastDirectory())
{
	static wxFileConfig configuration{"", "", "", "", 0};
	wxConfigBase::Set(&configuration);
	m_statistics = std::make_unique<CStatistics>(
	    std::make_unique<CStatisticsFile>(
	        CPath(wxString::FromUTF8(m_dir.File("statistics.dat"))), configuration),
	    [this] { return now; });
}

TestNetwork::~TestNetwork()
{
	// The destructors of the nodes still use m_byDest, so they run before the members go.
	nodes.clear();
	wxConfigBase::Set(nullptr);
}

TestNode& TestNetwork::Add(std::optional<std::size_t> nodesOf)
{
	// The number is the index plus one. A dropped node should leave an empty slot, because erasing
	// it would make numbers, and thus files and destinations, repeat.
	const auto number = static_cast<uint32_t>(nodes.size() + 1);
	const wxString files = wxString::FromUTF8(m_dir.File(std::to_string(number) + "-"));
	if (nodesOf) {
		// Index 0 owns "1-nodes.dat". The copy must be in place before the node is constructed; if
		// the file never appears, copy throws.
		const std::string stored = m_dir.File(std::to_string(*nodesOf + 1) + "-nodes.dat");
		(void)ComesTrue([&] { return std::filesystem::exists(stored); }); // a thread writes it
		std::filesystem::copy(stored, m_dir.File(std::to_string(number) + "-nodes.dat"));
	}
	nodes.push_back(std::make_unique<TestNode>(*this, number, files));
	return *nodes.back();
}

TestNode& TestNetwork::AddWithList(const std::vector<CI2PAddress>& list)
{
	CMemFile out;
	// The last of these four numbers is the count of contacts that follow.
	for (const uint32_t number : {0U, 3U, 1U, static_cast<uint32_t>(list.size())}) {
		out.WriteUInt32(number);
	}
	for (const CI2PAddress& dest : list) {
		const auto node = m_byDest.find(dest);
		// Existing nodes are listed under their real ID, strangers under a random one.
		const CUInt128 id = node != m_byDest.end() ? *node->second->network.own.kadId : GetRandomUint128();
		Kademlia::CContact({id, dest, {}}, 0).Write(out, Kademlia::CContact::Form::Kad2);
	}
	// Named after the number that Add is about to give out.
	const std::string file = m_dir.File(std::to_string(nodes.size() + 1) + "-nodes.dat");
	std::ofstream(file).write(
	    reinterpret_cast<const char*>(out.GetData().data()), static_cast<std::streamsize>(out.GetLength()));
	return Add();
}

void TestNetwork::Build(uint32_t count)
{
	for (uint32_t i = 0; i < count; ++i) {
		TestNode& node = Add();
		if (nodes.size() > 1) {
			// The new node is last, so the modulo leaves it out: with 5 nodes, the index is 0 to
			// 3. The chosen slot must not be empty.
			node.kad.Bootstrap(nodes[GetRandomUint32() % (nodes.size() - 1)]->network.own.datagramDest);
		}
		if (i % 20 == 19) {
			Run(2s);
		}
	}
	Run(15min);
}

void TestNetwork::Run(std::chrono::seconds duration)
{
	for (; duration > 0s; duration -= 1s) {
		now += 1s;
		// Taking the list first lets receivers queue answers while it is walked; these arrive a
		// second later.
		for (Datagram& datagram : std::exchange(m_onTheWay, {})) {
			if (tamper) {
				tamper(datagram.bytes);
			}
			Deliver(datagram);
		}
		for (const auto& node : nodes) {
			if (node) {
				node->kad.Process(now);
			}
		}
	}
}

void TestNetwork::Send(
    const CI2PAddress& from, const CI2PAddress& to, std::vector<uint8_t> bytes, bool isProved)
{
	DatagramKey key;
	// The same key that Deliver compares with, so the receiver sees its own key only if isProved
	// is set.
	key.receiverKey = isProved ? KeyOf(to.hashCode(), from.hashCode()) : 0;
	m_onTheWay.push_back({from, to, std::move(bytes), key});
}

bool TestNetwork::KnowsWay(uint32_t from, uint32_t to)
{
	// Asking also notes the way, so a repeated datagram gets through within ten minutes. A missing
	// entry counts as time zero, so now must be at least ten minutes past that for a way to be
	// unknown.
	return now - std::exchange(m_ways[{from, to}], now) < 10min;
}

void TestNetwork::Deliver(Datagram& datagram)
{
	const uint32_t from = datagram.from.hashCode();
	const uint32_t to = datagram.to.hashCode();
	const bool isFirst = losesFirstDatagrams && !KnowsWay(from, to);
	const auto receiver = m_byDest.find(datagram.to);
	if (receiver == m_byDest.end() && onStranger) {
		onStranger(datagram.to, datagram.from, datagram.bytes);
	}
	if (receiver == m_byDest.end() || receiver->second->isCutOff || isFirst) {
		return;
	}
	m_ways[{to, from}] = now; // it brings the way back along
	const CMD4Hash& target = datagram.key.target;
	const auto& kadId = receiver->second->network.own.kadId;
	if (!target.IsEmpty() && (!kadId || target != CryptValueOf(*kadId))) {
		return; // he can't read it
	}
	const bool isHidden = !target.IsEmpty() || datagram.key.receiverKey != 0; // only those carry keys
	// Two header bytes and a 16-byte target make 18. This records requests that reach a node,
	// whether or not it accepts them.
	if (datagram.bytes[1] == KADEMLIA2_PUBLISH_SOURCE_REQ && datagram.bytes.size() >= 18) {
		CMemFile payload(std::span(datagram.bytes).subspan(2));
		m_sourcesAt[payload.ReadUInt128()].insert(*receiver->second->network.own.kadId);
	}
	try {
		// When A writes to B with a key, B learns KeyOf(A, B). If B returns it as receiverKey,
		// hasOurKey is true at A.
		receiver->second->kad.ProcessPacket({.bytes = datagram.bytes,
		    .sender = datagram.from,
		    .hasOurKey = datagram.key.receiverKey == KeyOf(to, from),
		    .senderKey = isHidden ? KeyOf(from, to) : 0});
	} catch (const CVarkException& error) {
		// Collected so that the run goes on and a test can look at them; other exceptions pass
		// through.
		errors.push_back(error.what().utf8_string());
	}
}

std::size_t TestNetwork::CountClosest(const CMD4Hash& file, std::size_t closest) const
{
	const CUInt128 target(file.GetHash());
	std::map<CUInt128, CUInt128> byDistance;
	for (const auto& node : nodes) {
		if (node) {
			const CUInt128 id = *node->network.own.kadId;
			// Sorted by distance, so the walk below starts with the closest node.
			byDistance[Kademlia::Distance(id, target)] = id;
		}
	}
	const auto given = m_sourcesAt.find(target);
	std::size_t count = 0;
	for (auto node = byDistance.begin(); node != byDistance.end() && closest > 0; ++node, --closest) {
		// If 7 of the 10 closest nodes got a request for this file, the result is 7. Fewer live
		// nodes than asked for just end the walk early.
		count += given != m_sourcesAt.end() ? given->second.count(node->second) : 0;
	}
	return count;
}
