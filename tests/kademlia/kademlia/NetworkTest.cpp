#include <gtest/gtest.h>

#include "kademlia/kademlia/TestNetwork.h"

using namespace std::chrono_literals;

namespace {

CMD4Hash HashOf(uint8_t first)
{
	CMD4Hash hash;
	hash[0] = first;
	hash[15] = 1;
	return hash;
}

TEST(KadNetwork, WhatOneNodePublishesAllOthersFind)
{
	TestNetwork network;
	network.Build(30);
	TestNode& publisher = *network.nodes[3];
	publisher.Share("Sunrise over the harbour.avi", HashOf(7));
	publisher.Publish(HashOf(7));
	network.Run(3min);

	for (const auto& node : network.nodes) {
		node->Share("x", HashOf(7)); // as a download has it
		node->kad.GetSearches().PrepareFindKeywords("sunrise harbour", {}, *node);
		node->kad.GetSearches().PrepareLookup(
		    Kademlia::SearchType::File, CUInt128(HashOf(7).GetHash()), *node);
	}
	network.Run(3min);
	for (std::size_t i = 0; i < network.nodes.size(); ++i) {
		EXPECT_FALSE(network.nodes[i]->foundFiles.empty()) << i;
		EXPECT_FALSE(network.nodes[i]->foundSources.empty()) << i;
	}
	EXPECT_EQ(network.errors, std::vector<std::string>());
}

} // namespace
