/*
 * Checks who gets the credits, the friendship and the sources of a user when several peers name
 * the same user hash. Scripted peers play the claimants before one daemon: Introduce says hello
 * with a hash and the kinds of signature the peer takes, and Prove then shows a key with a chosen
 * IdentBinding. The outcome is read from the daemon's clients, credits and friend list. A proof
 * needs the hello before it, and where a peer is to come back or move, the test first waits until
 * the old socket is gone.
 */
#include <gtest/gtest.h>

#include "daemon/transfers/ScriptedPeer.h"
#include "daemon/transfers/downloads/Downloader.h"
#include "data/NamedSource.h"

namespace {

// Tests that call Prove after announcing these pass IdentBinding::None, a signature that doesn't
// say for which destination it was made.
constexpr uint8_t OLD_SIGNATURES = TAKES_UNBOUND | TAKES_HASH_CODE;
constexpr uint32_t MUCH = 100'000'000; ///< bytes that make a difference

/// A daemon with a download, and two who say that they are the same user. One of them may have his key.
struct Identity : Downloader {
	// Names HashOf(5) whoever comes, so all peers introduced here claim to be one user, and only
	// the destination tells their clients apart. The result refers to the daemon's own client;
	// take a GetRef where it has to outlast a deletion.
	[[nodiscard]] CUpDownClient& Introduce(ScriptedPeer& from, uint8_t signatures = ALL_SIGNATURES)
	{
		from.Introduce(peer, HashOf(5), signatures);
		return *peer.transfers.clientlist->FindClientByDest(from.GetDest());
	}
	// Credits are asked for by hash and key together, so a peer with the same hash and another key
	// doesn't reach them.
	[[nodiscard]] CClientCredits& CreditsOf(const CMD4Hash& userHash, const RSAIdentity& owner) const
	{
		return *peer.transfers.clientcredits->GetCredit(userHash, owner.GetPublicKey());
	}

	// Has to stand before file, whose initialiser reads it.
	const SharedContent content{1'000};
	CPartFile& file = Download(content);
	const RSAIdentity identity{RSAIdentity::Create()};
	ScriptedPeer home{i2p};
	ScriptedPeer elsewhere{i2p};
};

} // namespace

TEST_F(Identity, NobodyBecomesAnotherUserByPassingOnHisSignature)
{
	// A complete daemon and not a script, because its own code has to decide what it signs.
	const Peer victim(i2p, settings, 2);
	const CMD4Hash& userHash = victim.node.network.own.userHash;
	const RSAIdentity& victimsKey = *victim.transfers.clientcredits->GetIdentity();
	// Booked in advance, so that whoever passes for the victim would show a score ratio far above
	// 1.
	CreditsOf(userHash, victimsKey).AddDownloaded(MUCH);
	for (const uint8_t signatures : {ALL_SIGNATURES, OLD_SIGNATURES}) {
		ScriptedPeer thief(i2p);
		thief.Introduce(peer, userHash, signatures);
		CMemFile question;
		// The daemon's challenge to the thief becomes the thief's question to the victim, so a
		// signature made there answers exactly what the daemon has asked.
		WriteIdentRequest(question, {.need = IdentNeed::Signature, .challenge = thief.WaitForChallenge()});
		thief.SendPublicKey(victimsKey.GetPublicKey());

		ScriptedPeer thiefAtVictim(i2p);
		thiefAtVictim.Introduce(victim, HashOf(9), signatures);
		// Here the thief shows the daemon's public key, as if the daemon itself were asking the
		// victim.
		thiefAtVictim.SendPublicKey(peer.transfers.clientcredits->GetIdentity()->GetPublicKey());
		thiefAtVictim.Send({question, OP_PELDAPROT, OP_SECIDENTSTATE});
		if (signatures == OLD_SIGNATURES) { // it would do anywhere
			// A question that is answered in any case marks the end: a signature would have come
			// before this answer, so a count of 0 means that none was sent.
			thiefAtVictim.Send(CPacket(OP_PUBLICIP_REQ, 0, OP_PELDAPROT));
			EXPECT_EQ(thiefAtVictim.CountUntil(OP_SIGNATURE, OP_PUBLICIP_ANSWER), 0U);
			continue;
		}
		// This time the victim does sign. The signature is passed on unchanged and must still
		// fail, because it was made for another destination than the thief's.
		CMemFile signature;
		signature.WriteBytes(AsBytes(thiefAtVictim.WaitFor(OP_SIGNATURE)));
		thief.Send({signature, OP_PELDAPROT, OP_SIGNATURE});
		thief.WaitUntilRead();
		const CUpDownClient* client = peer.transfers.clientlist->FindClientByDest(thief.GetDest());
		EXPECT_EQ(client->GetIdentState(), IdentState::Failed);
		EXPECT_EQ(client->GetScoreRatio(), 1);
	}

	// The other half of the check: the true owner calls from his own destination and has the ratio
	// that the thief didn't get.
	const CClientRef atVictim = MakeClient(const_cast<CTransfers&>(victim.transfers), peer.GetDest());
	EXPECT_TRUE(atVictim->TryToConnect());
	ASSERT_TRUE(
	    i2p.loop.RunUntil([&] { return peer.Find(victim).IsLinked() && peer.Find(victim)->IsIdentified(); }));
	EXPECT_GT(peer.Find(victim)->GetScoreRatio(), 9);
	atVictim->SafeDelete();
}

TEST_F(Identity, WhoHasProvenAKeyOnceGetsNoSignatureForAnotherOnes)
{
	(void)Introduce(home);
	// The key is first proven from home. The same key without a destination from elsewhere then
	// makes that client a BadGuy.
	home.Prove(peer, identity);
	const CClientRef thief = Introduce(elsewhere, OLD_SIGNATURES).GetRef();
	elsewhere.Prove(peer, identity, IdentBinding::None);
	EXPECT_EQ(thief->GetIdentState(), IdentState::BadGuy);
	Queue().AddConnectedClientAsSource(file, *thief);
	thief->Download().SetDownloadState(DS_ONQUEUE);
	elsewhere.Disconnect();
	// Without this wait the next hello could meet the old connection.
	ASSERT_TRUE(i2p.loop.RunUntil([&] { return thief->GetSocket() == nullptr; }));

	(void)Introduce(elsewhere, OLD_SIGNATURES);
	(void)elsewhere.WaitForChallenge();
	// A new key, other than the one already proven from this destination. The daemon must not sign
	// for it, and the answer to OP_PUBLICIP_REQ again marks the point by which a signature would
	// have come.
	elsewhere.SendPublicKey(RSAIdentity(RSAIdentity::Create()).GetPublicKey());
	CMemFile question;
	WriteIdentRequest(question, {.need = IdentNeed::Signature, .challenge = 5});
	elsewhere.Send({question, OP_PELDAPROT, OP_SECIDENTSTATE});
	elsewhere.Send(CPacket(OP_PUBLICIP_REQ, 0, OP_PELDAPROT));
	EXPECT_EQ(elsewhere.CountUntil(OP_SIGNATURE, OP_PUBLICIP_ANSWER), 0U);
}

TEST_F(Identity, AProofWithoutDestinationMovesNothing)
{
	CreditsOf(HashOf(5), identity).AddDownloaded(MUCH);
	const CClientRef owner = Introduce(home, OLD_SIGNATURES).GetRef();
	home.Prove(peer, identity, IdentBinding::None);
	// The owner is left as a waiting source without a socket, the same state from which a bound
	// proof moves everything in the next test. So it is the missing destination alone that holds
	// it back here.
	Queue().AddConnectedClientAsSource(file, *owner);
	owner->Download().SetDownloadState(DS_ONQUEUE);
	home.Disconnect();
	ASSERT_TRUE(i2p.loop.RunUntil([&] { return owner->GetSocket() == nullptr; }));

	const CUpDownClient& thief = Introduce(elsewhere, OLD_SIGNATURES);
	elsewhere.Prove(peer, identity, IdentBinding::None); // passed on
	// The thief gains nothing, and the owner keeps both his client and his ratio.
	EXPECT_FALSE(thief.IsIdentified());
	EXPECT_EQ(thief.GetScoreRatio(), 1);
	EXPECT_FALSE(owner->IsDeleted());
	EXPECT_GT(owner->GetScoreRatio(), 9);
}

TEST_F(Identity, AnOwnerWhoHasMovedFindsWhatHeHadLeft)
{
	// The owner and the four others below fill this limit exactly. The returning client can
	// therefore only take the owner's place: added as a sixth source he would be refused.
	CPreferences::MaxSourcesPerFile = 5;
	// One byte longer than content, so that it is a second file.
	CPartFile& next = Download(SharedContent(1'001));
	const CClientRef owner = Introduce(home).GetRef();
	home.Prove(peer, identity);
	Queue().AddConnectedSource(file, *owner, SourceOrigin::Link);
	Queue().AddConnectedSource(next, *owner, SourceOrigin::Link);
	for (uint8_t other = 1; other < 5; ++other) {
		const NamedSource named{.dest = CI2PAddress::FromBinary(CI2PAddress::Raw{other})};
		EXPECT_EQ(Queue().AddSources(file, {&named, 1}, SourceOrigin::Kad), 1U);
	}
	owner->Download().SetDownloadState(DS_ONQUEUE);
	home.Disconnect();
	ASSERT_TRUE(i2p.loop.RunUntil([&] { return owner->GetSocket() == nullptr; }));

	const CUpDownClient& returned = Introduce(elsewhere);
	elsewhere.Prove(peer, identity);
	// The new client inherits both files in their order and the origin of the source, and the old
	// one is deleted. The count stays at 5, as one source has replaced another.
	EXPECT_TRUE(owner->IsDeleted());
	EXPECT_EQ(returned.Download().GetWantedFiles(), (std::vector{&file, &next}));
	EXPECT_EQ(returned.GetSourceFrom(), SourceOrigin::Link) << "he may be called without a server and Kad";
	EXPECT_EQ(file.GetSourceCount(), 5U);

	// Now the earlier holder of the key is still connected. He isn't replaced, but with two who
	// prove the same key he doesn't count as identified either.
	ScriptedPeer third(i2p);
	EXPECT_FALSE(Introduce(third).IsIdentified());
	third.Prove(peer, identity);
	EXPECT_FALSE(returned.IsDeleted()) << "he is still connected";
	EXPECT_FALSE(returned.IsIdentified());
}

TEST_F(Identity, WhoProvesAnothersUserHashFirstTakesNothingFromHim)
{
	CreditsOf(HashOf(5), identity).AddDownloaded(MUCH);
	const CUpDownClient& thief = Introduce(elsewhere);
	// Another key is proven for the same hash before the owner arrives. Being first reserves
	// nothing: the owner is identified, isn't banned and finds his credits.
	elsewhere.Prove(peer, RSAIdentity(RSAIdentity::Create()));
	const CUpDownClient& owner = Introduce(home);
	home.Prove(peer, identity);
	EXPECT_TRUE(owner.IsIdentified());
	EXPECT_FALSE(owner.Upload().IsBanned());
	EXPECT_GT(owner.GetScoreRatio(), 9);
	EXPECT_EQ(thief.GetScoreRatio(), 1);
}

TEST_F(Identity, AFriendIsWhoComesFromHisDestinationOrHasTheKeyThatWasProvenThere)
{
	CFriendList& friends = *peer.transfers.friendlist;
	friends.AddFriend({.userHash = HashOf(5), .dest = home.GetDest(), .name = "Bob"});
	const CUpDownClient& thief = Introduce(elsewhere);
	elsewhere.Prove(peer, RSAIdentity(RSAIdentity::Create()));
	EXPECT_FALSE(thief.IsFriend());
	const CUpDownClient& bob = Introduce(home);
	// This proof comes from the friend's destination and ties the key to the entry, which is what
	// lets him be recognised elsewhere later.
	home.Prove(peer, identity);
	EXPECT_TRUE(bob.IsFriend());

	// A new list read from disk, so the key must have been saved and not only remembered.
	peer.transfers.friendlist = std::make_unique<CFriendList>(peer.transfers);
	peer.transfers.friendlist->LoadList();
	// Refers to the record in the list, so it shows what each round below changes.
	const FriendRecord& record = peer.transfers.friendlist->GetFriends().front()->GetRecord();
	// The order matters. The unbound proof comes first and must leave the entry at home; after the
	// bound one the entry has moved, and a comparison with home would fail.
	for (const IdentBinding binding : {IdentBinding::None, IdentBinding::WholeSigner}) {
		ScriptedPeer newHome(i2p);
		const CUpDownClient& moved = Introduce(newHome);
		newHome.Prove(peer, identity, binding);
		const bool isProven = binding == IdentBinding::WholeSigner;
		EXPECT_EQ(moved.IsFriend(), isProven);
		EXPECT_EQ(record.dest, isProven ? newHome.GetDest() : home.GetDest());
	}
}

TEST_F(Identity, WhoIsNoFriendAnyMoreIsNoneAfterAKillEither)
{
	CFriendList& friends = *peer.transfers.friendlist;
	friends.AddFriend({.userHash = HashOf(5), .dest = home.GetDest(), .name = "Bob"});
	friends.RemoveFriend(*friends.GetFriends().front());
	// Loaded beside the first list, which nobody has told to save or close. It sees what a killed
	// daemon would have left on disk.
	CFriendList restarted(peer.transfers);
	restarted.LoadList();
	EXPECT_TRUE(restarted.GetFriends().empty());
}

TEST_F(Identity, AFriendHasHisSlotAfterAKillToo)
{
	CFriendList& friends = *peer.transfers.friendlist;
	friends.AddFriend({.userHash = HashOf(5), .dest = home.GetDest(), .name = "Bob"});
	// The slot must be written by this call itself, since the list is read again without an
	// orderly end.
	friends.SetFriendSlot(*friends.GetFriends().front(), true);
	CFriendList restarted(peer.transfers);
	restarted.LoadList();
	EXPECT_TRUE(restarted.GetFriends().front()->GetRecord().hasSlot);
}

TEST_F(Identity, AFriendCannotRenameHimselfOverTheNameThatTheUserGaveHim)
{
	CFriendList& friends = *peer.transfers.friendlist;
	// Only the first name was given by the user. The second is a mere label, which the peer's own
	// name may replace.
	friends.AddFriend({.userHash = HashOf(1), .dest = home.GetDest(), .name = "Bob", .isNameGiven = true});
	friends.AddFriend({.userHash = HashOf(2), .dest = elsewhere.GetDest(), .name = "not yet known"});
	for (int session = 0; session < 2; ++session) {
		// Both peers name HashOf(5), which neither entry has, so the entries are found by
		// destination.
		const wxString ownName = Introduce(home).GetUserName();
		EXPECT_EQ(Introduce(elsewhere).GetUserName(), ownName);
		const auto& all = peer.transfers.friendlist->GetFriends();
		ASSERT_EQ(all.size(), 2U);
		EXPECT_EQ(all.front()->GetRecord().name, "Bob");
		EXPECT_EQ(all.back()->GetRecord().name, ownName);
		// The second round starts from the saved list, which shows that it also keeps which name
		// was given by the user.
		peer.transfers.friendlist = std::make_unique<CFriendList>(peer.transfers);
		peer.transfers.friendlist->LoadList();
	}
}

TEST_F(Identity, NobodyKeepsASourceAwayByNamingItsUserHash)
{
	(void)Introduce(elsewhere);
	// Has the same hash as the connected stranger but another destination. It must be taken as a
	// source of its own.
	const CClientRef told = MakeClient(peer.transfers, home.GetDest());
	told->SetUserHash(HashOf(5));
	EXPECT_TRUE(Queue().AddNewSource(file, *told));
	EXPECT_EQ(told->Download().GetRequestFile(), &file);
}

TEST_F(Identity, ASourceIsReachedThoughSomebodyHasNamedAWrongUserHash)
{
	const Peer honest(i2p, settings, 2);
	const CClientRef told = MakeClient(peer.transfers, honest.GetDest());
	told->SetUserHash(HashOf(5));
	told->SetConnectOptions(3); // to be called in hidden form, which takes the right hash
	ASSERT_TRUE(Queue().AddNewSource(file, *told));
	EXPECT_TRUE(told->Download().AskForDownload());
	// The first call uses the wrong hash and comes to nothing. The second must do without it.
	ASSERT_TRUE(i2p.loop.RunUntil([&] { return told->GetSocket() == nullptr; }));
	EXPECT_TRUE(told->Download().AskForDownload());
	// Ends on failure too, so that a refused call shows in the next line and doesn't use up the
	// whole wait.
	EXPECT_TRUE(i2p.loop.RunUntil([&] { return told->IsConnected() || told->GetSocket() == nullptr; }));
	EXPECT_TRUE(told->IsConnected());
	EXPECT_EQ(told->GetUserHash(), honest.node.network.own.userHash);
}
