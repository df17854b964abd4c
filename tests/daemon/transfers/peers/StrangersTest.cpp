#include <gtest/gtest.h>

#include "daemon/transfers/ScriptedPeer.h"
#include "daemon/transfers/messages/Hello.h"
#include "daemon/transfers/messages/SecureIdent.h"
#include "daemon/transfers/peers/MessageTable.h"
#include "data/ProtocolNumbers.h"
#include "support/CapturedLog.h"
#include "support/Mutate.h"

namespace {

CPacket MakePacket(uint8_t protocol, uint8_t opcode, std::string_view payload)
{
	CMemFile out;
	out.WriteBytes(AsBytes(payload));
	return {out, protocol, opcode};
}

CPacket HelloOf(const CMD4Hash& userHash)
{
	CMemFile out;
	WriteHello(out, {.userHash = userHash, .nick = "Stranger", .udpDest = {}});
	return {out, OP_EDONKEYPROT, OP_HELLO};
}

struct DaemonAndStranger {
	DaemonAndStranger() { CPreferences::Nick = "Daemon"; }

	/// He has said hello, and was answered.
	[[nodiscard]] CClientRef Meet(const CMD4Hash& userHash)
	{
		stranger.Connect(daemon);
		stranger.Send(HelloOf(userHash));
		EXPECT_GT(stranger.WaitFor(OP_HELLOANSWER).size(), 100U);
		CUpDownClient* client = daemon.transfers.clientlist->FindClientByDest(stranger.GetDest());
		return client == nullptr ? CClientRef() : client->GetRef();
	}

	Settings settings;
	I2PNetwork i2p;
	Peer daemon{i2p, settings, 1};
	ScriptedPeer stranger{i2p};
};

} // namespace

TEST(Strangers, WhatMakesNoSenseEndsTheConnectionWithItsReason)
{
	DaemonAndStranger net;
	const EnabledCategory errors(LogCategory::PacketErrors);
	for (const auto& [packet, reason] : std::vector<std::pair<CPacket, std::string>>{
	         {MakePacket(OP_EDONKEYPROT, OP_HELLO, "\x0F"),
	             "Other userhash sizes than 16 are not implemented"},
	         {MakePacket(OP_EDONKEYPROT, OP_HELLO, "\x10"), "EOF"},
	         {MakePacket(OP_EDONKEYPROT, OP_MESSAGE, "x"), "Asks for something without saying hello"},
	     }) {
		const CapturedLog log;
		net.stranger.Connect(net.daemon);
		net.stranger.Send(packet);
		EXPECT_TRUE(net.stranger.WaitForClose()) << reason;
		EXPECT_TRUE(log.Contains(reason)) << reason;
	}
	EXPECT_EQ(net.daemon.transfers.clientlist->GetCount(), 0U);

	const CapturedLog log;
	(void)net.Meet(HashOf(7));
	net.stranger.Send(MakePacket(OP_EDONKEYPROT, OP_MESSAGE, {"\x03\0ab", 4}));
	EXPECT_TRUE(net.stranger.WaitForClose());
	EXPECT_TRUE(log.Contains("invalid message packet"));

	(void)net.Meet(HashOf(7));
	net.stranger.Send(HelloOf(HashOf(8)));
	EXPECT_TRUE(net.stranger.WaitForClose());
	EXPECT_TRUE(log.Contains("another user hash on the same connection"));
}

TEST(Strangers, OneMoreThanTheLimitWaitsForRoom)
{
	DaemonAndStranger net;
	CPreferences::MaxConnections = 3;
	std::deque<ScriptedPeer> others;
	for (int i = 0; i < 3; ++i) {
		others.emplace_back(net.i2p).Connect(net.daemon);
	}
	const CListenSocket& listener = *net.daemon.transfers.listensocket;
	ASSERT_TRUE(net.i2p.loop.RunUntil([&] { return listener.GetOpenSockets() == 3; }));
	net.stranger.Connect(net.daemon);
	net.stranger.Send(HelloOf(HashOf(9)));
	net.i2p.loop.RunPending();
	EXPECT_EQ(listener.GetOpenSockets(), 3U);

	others.pop_back();
	ASSERT_TRUE(net.i2p.loop.RunUntil([&] {
		net.daemon.transfers.listensocket->UpdateAverageConnections(); // as every second
		return net.daemon.transfers.clientlist->FindClientByDest(net.stranger.GetDest()) != nullptr;
	}));
	EXPECT_EQ(listener.GetOpenSockets(), 3U);
}

TEST(Strangers, AFriendKeepsHisSlotWhenHeComesBackAndNobodyTakesItWithHisHash)
{
	DaemonAndStranger net;
	CTransfers& transfers = net.daemon.transfers;
	const CMD4Hash hash = HashOf(5);
	transfers.friendlist->AddFriend(*net.Meet(hash));
	CFriend& entry = *transfers.friendlist->GetFriends().front();
	transfers.friendlist->SetFriendSlot(entry, true);

	EXPECT_TRUE(net.Meet(hash)->GetFriendSlot());

	ScriptedPeer impostor(net.i2p);
	impostor.Connect(net.daemon);
	impostor.Send(HelloOf(hash));
	EXPECT_GT(impostor.WaitFor(OP_HELLOANSWER).size(), 100U);
	const CUpDownClient* other = transfers.clientlist->FindClientByDest(impostor.GetDest());
	ASSERT_NE(other, nullptr);
	EXPECT_FALSE(other->IsFriend());
	EXPECT_EQ(entry.GetRecord().dest, net.stranger.GetDest());
}

TEST(Strangers, ADestinationThatOnlyBeginsLikeTheOwnersProvesNothing)
{
	DaemonAndStranger net;
	CI2PAddress::Raw bytes = net.stranger.GetDest().GetRaw();
	++bytes[100];
	const CI2PAddress owner = CI2PAddress::FromBinary(bytes);
	(void)net.daemon.transfers.clientcredits->GetCredit(HashOf(5))->Verified(owner);
	const CClientRef imitator = net.Meet(HashOf(5));
	EXPECT_FALSE(imitator->IsIdentified());

	CClientList& clients = *net.daemon.transfers.clientlist;
	clients.TrackClient(*imitator);
	EXPECT_FALSE(clients.IsUserHashUnchanged(net.stranger.GetDest(), HashOf(6)));
	EXPECT_TRUE(clients.IsUserHashUnchanged(owner, HashOf(6))) << "he would be banned for it";
}

TEST(Strangers, AFriendsFileThatCannotBeReadIsKept)
{
	DaemonAndStranger net;
	CFriendList& friends = *net.daemon.transfers.friendlist;
	for (const std::string content : {"\x0D of another version", "\x0E with half a friend"}) {
		WriteWholeFile(net.daemon.File("zqfriends.met"), content);
		friends.LoadList();
		friends.SaveList();
		EXPECT_EQ(ReadWholeFile(net.daemon.File("zqfriends.met.damaged")), content);
	}
}

TEST(Strangers, ASignatureProvesAUserHashOnlyWithTheKeyThatBelongsToIt)
{
	DaemonAndStranger net;
	const RSAIdentity owner(RSAIdentity::Create());
	const RSAIdentity thief(RSAIdentity::Create());
	const auto identify = [&](ScriptedPeer& peer, const RSAIdentity& identity) {
		CMemFile hello;
		hello.WriteUInt8(MD4HASH_LENGTH);
		hello.WriteHash(HashOf(3));
		hello.WriteUInt32(2);
		hello.WriteTag(CTagInt64(CT_PELDA_VERSION, 0x07040D05));
		hello.WriteTag(CTagInt64(CT_PELDA_MISCOPTIONS1, 2U << 16)); // only the second version of signatures
		peer.Connect(net.daemon);
		peer.Send({hello, OP_EDONKEYPROT, OP_HELLO});
		const std::string question = peer.WaitFor(OP_SECIDENTSTATE);
		CMemFile in(AsBytes(question));
		const std::optional<IdentRequest> request = ReadIdentRequest(in);
		EXPECT_TRUE(request);

		CMemFile key;
		WritePublicKey(key, identity.GetPublicKey());
		peer.Send({key, OP_PELDAPROT, OP_PUBLICKEY});
		CMemFile signature;
		WriteSignature(signature, {.bytes = identity.Sign(GetSignedBytes(
		                               net.daemon.transfers.clientcredits->GetIdentity()->GetPublicKey(),
		                               request.value_or(IdentRequest()).challenge, IdentBinding::Signer,
		                               peer.GetDest().hashCode())),
		                              .binding = IdentBinding::Signer});
		peer.Send({signature, OP_PELDAPROT, OP_SIGNATURE});
		peer.Send(
		    MakePacket(OP_PELDAPROT, OP_PUBLICIP_REQ, "")); // all before it was read when the answer comes
		EXPECT_EQ(peer.WaitFor(OP_PUBLICIP_ANSWER).size(), CI2PAddress::RAW_SIZE);
		return net.daemon.transfers.clientlist->FindClientByDest(peer.GetDest())->GetIdentState();
	};
	EXPECT_EQ(identify(net.stranger, owner), IdentState::Identified);
	ScriptedPeer other(net.i2p);
	EXPECT_EQ(identify(other, thief), IdentState::BadGuy);
	EXPECT_EQ(net.daemon.transfers.clientlist->FindClientByDest(net.stranger.GetDest())->GetIdentState(),
	    IdentState::Identified);
}

TEST(Strangers, WhoeverTakesNoAnswersGetsNoMore)
{
	DaemonAndStranger net;
	const CClientRef client = net.Meet(HashOf(7));
	net.daemon.node.network.throttler->EndThread(); // nothing leaves
	const std::string question(200, '\0');
	for (int i = 0; i < 20'000 && !client->IsDeleted(); ++i) {
		net.stranger.Send(MakePacket(OP_PELDAPROT, OP_PUBLICIP_REQ, question));
		net.i2p.loop.RunPending();
	}
	EXPECT_TRUE(net.i2p.loop.RunUntil([&] { return client->IsDeleted(); }));
}

TEST(Strangers, NobodyFillsTheLog)
{
	DaemonAndStranger net;
	const CClientRef client = net.Meet(HashOf(7));
	const CapturedLog log;
	for (int i = 0; i < 5'000; ++i) {
		CMemFile empty;
		HandleMessage(*client, OP_EDONKEYPROT, OP_ASKSHAREDDENIEDANS, empty);
	}
	EXPECT_LT(log.Lines().size(), 2'000U);
}

TEST(Strangers, NoDamagedMessageDoesHarm)
{
	DaemonAndStranger net;
	const CClientRef client = net.Meet(HashOf(7));
	const std::vector<std::vector<uint8_t>> samples{
	    BytesOf(std::string(16, '\1') + std::string(8, '\0') + std::string(8, '\1') + "data"),
	    BytesOf(std::string(387, '\1')),
	    BytesOf({"\x02\0ab", 4}),
	};
	for (const uint8_t protocol : {OP_EDONKEYPROT, OP_PELDAPROT, OP_ED2KV2PROT}) {
		for (unsigned opcode = 0; opcode <= 0xFF; ++opcode) {
			ForEachMutation(samples,
			    [&](std::span<const uint8_t> bytes) {
				    CMemFile in(bytes);
				    try {
					    HandleMessage(*client, protocol, static_cast<uint8_t>(opcode), in);
				    } catch (const CVarkException&) { // ends the connection
				    }
			    },
			    {.rounds = 100});
			ASSERT_FALSE(client->IsDeleted()) << opcode;
		}
	}
}
