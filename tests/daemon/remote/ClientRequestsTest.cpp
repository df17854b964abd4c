/*
 * Sends friend commands and update requests as a logged-in remote control, and compares the
 * answers with the friend list and the peers of the server. A command is a tag whose name says
 * what to do and whose children say to whom. Do tells whether it was accepted, and Command gives
 * the whole answer. Peers and friends are named by their ECID, so the tests read it from the
 * server's objects first.
 */
#include "LoggedInClient.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/FriendList.h"
#include "daemon/transfers/peers/UpDownClient.h"

namespace {

class FriendRequests : public LoggedInClient {
protected:
	/// Whether the command was understood.
	template <typename... Tags>
	bool Do(ECTagName name, Tags... tags)
	{
		return Command(name, 1, std::move(tags)...).GetOpCode() == EC_OP_NOOP;
	}
	template <typename... Tags>
	CECPacket Command(ECTagName name, uint32_t value, Tags... tags)
	{
		// The value is 1 for most commands; for the friend slot 0 takes it away. The fold adds the
		// tags in the order given.
		CECTag command(name, value);
		(command.AddTag(std::move(tags)), ...);
		return Ask(EC_OP_FRIEND, command);
	}
	[[nodiscard]] const auto& Friends() const { return server.transfers.friendlist->GetFriends(); }
	[[nodiscard]] CECTag FirstFriend() const { return {EC_TAG_FRIEND, Friends().at(0)->GetECID()}; }

	const CI2PAddress dest = CI2PAddress::FromBinary(CI2PAddress::Raw{1, 2, 3, 4});
};

} // namespace

TEST_F(FriendRequests, AKnownPeerBecomesAFriendOnce)
{
	const CClientRef peer = MakeClient(server.transfers, dest);
	server.transfers.clientlist->AddClient(*peer);
	const CECTag id(EC_TAG_CLIENT, peer->GetECID());
	EXPECT_TRUE(Do(EC_TAG_FRIEND_ADD, id));
	// Adding the same peer again is answered like a success, but must not make a second friend.
	EXPECT_TRUE(Do(EC_TAG_FRIEND_ADD, id));
	ASSERT_EQ(Friends().size(), 1U);
	EXPECT_TRUE(Do(EC_TAG_FRIEND_FRIENDSLOT, FirstFriend()));
	EXPECT_TRUE(peer->GetFriendSlot());
	Command(EC_TAG_FRIEND_FRIENDSLOT, 0, FirstFriend());
	EXPECT_FALSE(peer->GetFriendSlot());
	// Removing the friend must also clear the mark at the peer, which lives on without him.
	EXPECT_TRUE(Do(EC_TAG_FRIEND_REMOVE, FirstFriend()));
	EXPECT_TRUE(Friends().empty());
	EXPECT_FALSE(peer->IsFriend());
}

TEST_F(FriendRequests, OnlyTheLastOneWhoWasGivenTheFriendSlotHasIt)
{
	std::vector<CClientRef> peers;
	for (const uint8_t number : {uint8_t{1}, uint8_t{2}}) {
		peers.push_back(MakeClient(server.transfers, CI2PAddress::FromBinary(CI2PAddress::Raw{number})));
		server.transfers.clientlist->AddClient(*peers.back());
		server.transfers.friendlist->AddFriend(*peers.back());
		// The friend added last is at the back of the list. Giving him the slot in the second
		// round must take it from the first one.
		EXPECT_TRUE(Do(EC_TAG_FRIEND_FRIENDSLOT, CECTag(EC_TAG_FRIEND, Friends().back()->GetECID())));
	}
	EXPECT_FALSE(peers[0]->GetFriendSlot());
	EXPECT_TRUE(peers[1]->GetFriendSlot());
}

TEST_F(FriendRequests, AStrangerMustBeDescribedInFull)
{
	CMD4Hash userHash;
	userHash[0] = 1;
	const CECTag hash(EC_TAG_FRIEND_HASH, userHash);
	const CECTag name(EC_TAG_FRIEND_NAME, "Ann");
	// Three ways to fall short: no destination, one that can't be read, and a full description
	// next to a client ID that doesn't exist. The last shows that a wrong ID isn't made up for by
	// the rest.
	EXPECT_FALSE(Do(EC_TAG_FRIEND_ADD, hash, name));
	EXPECT_FALSE(Do(EC_TAG_FRIEND_ADD, hash, name, CECTag(EC_TAG_FRIEND_DEST, "no destination")));
	EXPECT_FALSE(
	    Do(EC_TAG_FRIEND_ADD, CECTag(EC_TAG_CLIENT, 0U), hash, name, CECTag(EC_TAG_FRIEND_DEST, dest)));
	EXPECT_TRUE(Friends().empty());
	EXPECT_TRUE(Do(EC_TAG_FRIEND_ADD, hash, name, CECTag(EC_TAG_FRIEND_DEST, dest)));
	ASSERT_EQ(Friends().size(), 1U);
	EXPECT_EQ(Friends()[0]->GetRecord().dest, dest);
}

TEST_F(FriendRequests, WhoIsAddedAgainStaysOneFriendAndGetsTheNewName)
{
	const auto add = [this](const char* name) {
		return Do(EC_TAG_FRIEND_ADD, CECTag(EC_TAG_FRIEND_HASH, CMD4Hash()), CECTag(EC_TAG_FRIEND_NAME, name),
		    CECTag(EC_TAG_FRIEND_DEST, dest));
	};
	EXPECT_TRUE(add("Ann"));
	EXPECT_TRUE(add("Anne"));
	// The text of the destination's own hash is no real name, so it must not replace "Anne".
	EXPECT_TRUE(add(dest.GetHashCodeText().utf8_str()));
	const CClientRef peer = MakeClient(server.transfers, dest); // a source that we haven't met
	server.transfers.clientlist->AddClient(*peer);
	// Adding the peer by ID finds the friend by the destination. The peer brings no name that
	// could replace the stored one.
	EXPECT_TRUE(Do(EC_TAG_FRIEND_ADD, CECTag(EC_TAG_CLIENT, peer->GetECID())));
	ASSERT_EQ(Friends().size(), 1U);
	EXPECT_EQ(Friends()[0]->GetRecord().name, "Anne");
	EXPECT_TRUE(peer->IsFriend());
}

TEST_F(FriendRequests, WhatMakesNoSenseChangesNothing)
{
	// Each is sent once without a friend and once with the ID 0, which belongs to nobody.
	for (const ECTagName name : {EC_TAG_FRIEND_REMOVE, EC_TAG_FRIEND_FRIENDSLOT, EC_TAG_FRIEND_NAME}) {
		EXPECT_EQ(TextOf(Command(name, 1)), "OOPS! OpCode processing error!");
		EXPECT_EQ(TextOf(Command(name, 1, CECTag(EC_TAG_FRIEND, 0U))), "OOPS! OpCode processing error!");
	}
	EXPECT_EQ(TextOf(Command(EC_TAG_FRIEND_SHARED, 1)), "Request shared files list not implemented yet.");
}

TEST_F(FriendRequests, AFriendIsThereWhenHisPeerIsShown)
{
	const auto getFriend = [this] {
		const CECPacket update = Ask(EC_OP_GET_UPDATE, Detail(EC_DETAIL_INC_UPDATE));
		// The outer tag holds the list and the inner one is its first entry; both have the same
		// name.
		return update.GetTagByNameSafe(EC_TAG_FRIEND).GetTagByNameSafe(EC_TAG_FRIEND);
	};
	const CClientRef peer = MakeClient(server.transfers, dest);
	server.transfers.clientlist->AddClient(*peer);
	server.transfers.friendlist->AddFriend(*peer);
	// The peer isn't uploading and so is left out of updates. The friend must then be linked to
	// client 0 and not to an ID that the remote control has never seen.
	CPreferences::TransmitOnlyUploadingClients = true;
	const CECTag first = getFriend();
	EXPECT_EQ(first.GetTagByNameSafe(EC_TAG_FRIEND_DEST).GetAddressData(), dest);
	EXPECT_EQ(first.GetTagByNameSafe(EC_TAG_FRIEND_CLIENT), CECTag(EC_TAG_FRIEND_CLIENT, 0U));
	// The next update may still lack the link, so its answer is dropped and the one after it must
	// name the peer.
	CPreferences::TransmitOnlyUploadingClients = false;
	(void)getFriend();
	EXPECT_EQ(getFriend().GetTagByNameSafe(EC_TAG_FRIEND_CLIENT).GetInt(), peer->GetECID());
}

TEST_F(FriendRequests, PeersStandInUpdates)
{
	const auto getPeers = [this] {
		return Ask(EC_OP_GET_UPDATE, Detail(EC_DETAIL_INC_UPDATE)).GetTagByNameSafe(EC_TAG_CLIENT);
	};
	const CClientRef peer = MakeClient(server.transfers, dest);
	server.transfers.clientlist->AddClient(*peer);
	const CECTag first = getPeers().GetTagByNameSafe(EC_TAG_CLIENT);
	EXPECT_EQ(first.GetInt(), peer->GetECID());
	EXPECT_EQ(first.GetTagByNameSafe(EC_TAG_CLIENT_CONNECT_DEST).GetAddressData(), dest);
	EXPECT_EQ(first.GetTagByNameSafe(EC_TAG_CLIENT_SERVER_NAME).GetStringData(), "Unknown");
	// Updates carry only what has changed since the last one. The peer is still listed, but
	// without any details.
	EXPECT_TRUE(getPeers().GetTagByNameSafe(EC_TAG_CLIENT).GetChildren().empty());
	peer->Download().SetRemoteQueueRank(7);
	EXPECT_EQ(
	    getPeers().GetTagByNameSafe(EC_TAG_CLIENT).GetTagByNameSafe(EC_TAG_CLIENT_REMOTE_QUEUE_RANK).GetInt(),
	    7U);
	// Now the peer has to vanish even though the remote control already knows it.
	CPreferences::TransmitOnlyUploadingClients = true;
	EXPECT_TRUE(getPeers().GetChildren().empty());
	EXPECT_TRUE(Ask(EC_OP_GET_UPLOAD_QUEUE).GetChildren().empty());
}
