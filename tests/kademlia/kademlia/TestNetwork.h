#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "daemon/files/KnownFile.h"
#include "daemon/net/Network.h"
#include "daemon/net/PacketSender.h"
#include "daemon/statistics/Statistics.h"
#include "kademlia/kademlia/Kademlia.h"
#include "kademlia/kademlia/SearchManager.h"
#include "kademlia/kademlia/SearchUser.h"
#include "support/TempDir.h"

/// A destination with the number in its first bytes.
[[nodiscard]] CI2PAddress DestOf(uint32_t number);
/// A file with the number in its first byte.
[[nodiscard]] CMD4Hash FileHashOf(uint8_t number);

class TestNetwork;

/// One node, and somebody who uses it.
class TestNode : public CPacketSender, public Kademlia::CSearchUser {
public:
	TestNode(TestNetwork& network, uint32_t number, const wxString& configDir);
	~TestNode() override;

	void SendPacket(CPacket packet, const CI2PAddress& to, const DatagramKey& key) override;
	bool OnFile(uint32_t search, Kademlia::FoundFile file) override;
	bool OnSource(uint32_t search, const NamedSource& source) override;
	void OnEnd(uint32_t search, uint32_t answers) override;
	CKnownFile* FindFile(const CMD4Hash& hash) override;

	void Share(const wxString& name, const CMD4Hash& hash, uint64_t size = 1000);
	/// Stores the file's first keyword, ourselves as a source, and the note if it has one.
	void Publish(const CMD4Hash& hash);

	Network network;
	Kademlia::CKademlia kad;
	std::map<CMD4Hash, std::unique_ptr<CKnownFile>> files;

	struct File {
		CMD4Hash hash;
		wxString name;
		uint64_t sources;
		uint64_t copies;
	};
	std::vector<File> foundFiles;
	std::vector<NamedSource> foundSources;
	std::map<uint32_t, uint32_t> endedSearches; ///< with the number of answers
	std::map<uint8_t, uint32_t> sent;           ///< datagrams by opcode
	bool isCutOff = false;                      ///< its datagrams get lost, and those to it

private:
	TestNetwork& m_all;
};

/// Nodes that reach one another through memory. A datagram needs a second.
class TestNetwork {
public:
	TestNetwork();
	~TestNetwork();

	/// A node that was never started before.
	/// @param nodesOf whose "nodes.dat" it begins with, if anybody's; he has run for a while
	TestNode& Add(std::optional<std::size_t> nodesOf = {});
	/// The same, with a list of nodes from the web.
	TestNode& AddWithList(const std::vector<CI2PAddress>& list);
	/// Adds nodes that find one another, and waits until they know their neighbours.
	void Build(uint32_t count);
	void Run(std::chrono::seconds duration);
	/// Nothing reaches the node any more.
	void Remove(std::size_t node) { nodes[node].reset(); }
	/// From somebody who is no node.
	/// @param isProved he has got an answer there before
	void Send(
	    const CI2PAddress& from, const CI2PAddress& to, std::vector<uint8_t> bytes, bool isProved = false);

	CStatistics& GetStatistics() { return *m_statistics; }

	/// How many of the nodes that are closest to the file have been given sources.
	[[nodiscard]] std::size_t CountClosest(const CMD4Hash& file, std::size_t closest) const;

	std::vector<std::unique_ptr<TestNode>> nodes;
	std::chrono::milliseconds now = std::chrono::seconds(1'700'000'000);
	std::vector<std::string> errors; ///< what handlers have thrown
	/// Changes datagrams on their way.
	std::function<void(std::vector<uint8_t>&)> tamper;
	/// Gets what is sent to those who are no nodes.
	std::function<void(const CI2PAddress& to, const CI2PAddress& from, std::vector<uint8_t>&)> onStranger;
	/// As on real routers: the first datagram from one destination to another doesn't arrive, and neither
	/// does the first one after ten minutes.
	bool losesFirstDatagrams = false;

private:
	friend class TestNode;
	struct Datagram {
		CI2PAddress from;
		CI2PAddress to;
		std::vector<uint8_t> bytes;
		DatagramKey key;
	};
	[[nodiscard]] bool KnowsWay(uint32_t from, uint32_t to);
	void Deliver(Datagram& datagram);

	TempDir m_dir;
	std::unique_ptr<CStatistics> m_statistics;
	std::map<CI2PAddress, TestNode*> m_byDest;
	std::vector<Datagram> m_onTheWay;
	std::map<std::pair<uint32_t, uint32_t>, std::chrono::milliseconds> m_ways; ///< when they were last used
	std::map<CUInt128, std::set<CUInt128>> m_sourcesAt; ///< ids of the nodes that were given sources, by file
};
