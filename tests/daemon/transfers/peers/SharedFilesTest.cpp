/*
 * Checks who may see a daemon's shared files, what he is told, and how much that may cost. Alice
 * asks Bob through RequestSharedFileList, and the answer is complete when OwesSharedFiles turns
 * false; her results are then counted in her search list. Where the order or number of messages
 * matters, a ScriptedPeer sends the questions. The settings belong to both daemons, and the
 * accounts keep what each destination has been sent.
 */
#include <gtest/gtest.h>

#include "daemon/servers/SearchFile.h"
#include "daemon/servers/SearchList.h"
#include "daemon/transfers/ScriptedPeer.h"
#include "daemon/transfers/peers/PeerMessages.h"
#include "data/ProtocolNumbers.h"
#include "libs/platform/Clock.h"
#include "support/CapturedLog.h"

namespace {

struct SharedFolders {
	SharedFolders()
	{
		settings.Prefs().GetCategory(0).incomingDir = CPath(wxString::FromUTF8(settings.File("Incoming")));
		settings.Prefs().SetSharedFolders({CPath(wxString::FromUTF8(settings.File("Music")))});
	}

	Settings settings;
};

struct TwoPeers : SharedFolders {
	TwoPeers()
	{
		CPreferences::Nick = "Somebody";
		bob->TryToConnect();
		// EXPECT and not ASSERT, which returns from its function and can't be used in a
		// constructor.
		EXPECT_TRUE(i2p.loop.RunUntil([&] { return bob->IsConnected(); }));
	}

	/// Bob has a file there.
	void Share(const std::string& directory)
	{
		file.SetFileName(CPath("song"));
		file.SetFileSize(7);
		// Sixteen characters, just the length of the hash.
		file.SetFileHash(CMD4Hash(AsBytes("0123456789ABCDEF").data()));
		file.SetFilePath(CPath(wxString::FromUTF8(settings.File(directory))));
		bobs.transfers.sharedfiles->SafeAddKnownFile(file);
	}

	/// What Alice has learned of Bob's files.
	[[nodiscard]] std::size_t CountResults() const
	{
		// Results are filed under a search number made from the client's ECID, so these are Bob's
		// alone.
		return alice.servers.searchlist->results
		    .GetSearchResults(CSearchResults::SearchIdOfClient(bob->GetECID()))
		    .size();
	}

	// Declared before the peers, so that it is destroyed after Bob's list to which Share adds it.
	// As there is one such file, Share is meant for one call per test.
	CKnownFile file;
	I2PNetwork i2p;
	Peer alice{i2p, settings, 1};
	Peer bobs{i2p, settings, 2};
	const CClientRef bob = alice.Know(bobs);
};

} // namespace

TEST(SharedFiles, APeerSeesThemByDirectory)
{
	TwoPeers peers;
	const CapturedLog log;
	peers.Share("Music");
	peers.bob->RequestSharedFileList();
	ASSERT_TRUE(peers.i2p.loop.RunUntil([&] { return !peers.bob->OwesSharedFiles(); }));

	EXPECT_EQ(peers.CountResults(), 1U);
	// All three are named, also those in which no file lies.
	for (const char* name : {"Music", "Incoming", "!Incomplete Files"}) {
		EXPECT_TRUE(log.Contains(std::string("shares directory ") + name)) << name;
	}
	EXPECT_FALSE(log.Contains(peers.settings.File(""))); // nobody sees where they are
	// The results go with the client they came from.
	peers.bob->SafeDelete();
	EXPECT_EQ(peers.CountResults(), 0U);
}

TEST(SharedFiles, WhoLooksThroughVeryManyGetsWhatFitsAndKeepsHisConnection)
{
	// Stands before peers so that the files outlive Bob's list. 200 names of 1,800 characters make
	// 360,000 for each answer, and nearly three million for the eight.
	std::deque<CKnownFile> files(200);
	TwoPeers peers;
	for (std::size_t i = 0; i < files.size(); ++i) {
		files[i].SetFileName(CPath(wxString('x', 1'800)));
		files[i].SetFileSize(7);
		files[i].SetFileHash(HashOf(static_cast<uint8_t>(i)));
		files[i].SetFilePath(CPath(wxString::FromUTF8(peers.settings.File("Music"))));
		peers.bobs.transfers.sharedfiles->SafeAddKnownFile(files[i]);
	}
	ScriptedPeer asker(peers.i2p);
	asker.Introduce(peers.bobs, HashOf(7));
	peers.bobs.node.network.accounts->SetLine(100'000'000, platform::MonotonicNow());
	peers.bobs.node.network.throttler->EndThread(); // he takes them slowly
	CMemFile question;
	question.WriteString("Music", EncodingNone);
	for (int i = 0; i < 8; ++i) {
		asker.Send({question, OP_EDONKEYPROT, OP_ASKSHAREDFILESDIR});
	}
	// All eight questions are handled while the throttler stands still, so the answers pile up
	// before any can leave.
	peers.i2p.loop.RunPending();
	peers.bobs.node.network.throttler->StartThread();
	// Marks the end: when its answer comes, all eight lists must have come before it.
	asker.Send(CPacket(OP_PUBLICIP_REQ, 0, OP_PELDAPROT));
	EXPECT_EQ(asker.CountUntil(OP_ASKSHAREDFILESDIRANS, OP_PUBLICIP_ANSWER), 8U);
}

TEST(SharedFiles, StrangersWhoAskForTheWholeListAgainAndAgainHoldUpNobody)
{
	std::deque<CKnownFile> files(10'000);
	TwoPeers peers;
	CTransfers& bobs = peers.bobs.transfers;
	for (std::size_t i = 0; i < files.size(); ++i) {
		CMD4Hash hash = HashOf(static_cast<uint8_t>(i));
		// One byte can't tell 10,000 files apart. File 300 gets 44 and a second byte of 1, file 44
		// has 0 there.
		hash[1] = static_cast<uint8_t>(i / 256);
		files[i].SetFileName(CPath(wxString('x', 100)));
		files[i].SetFileSize(7);
		files[i].SetFileHash(hash);
		bobs.sharedfiles->SafeAddKnownFile(files[i]);
	}
	ScriptedPeer other(peers.i2p); // takes no large files
	other.Introduce(peers.bobs, HashOf(7));
	{
		CAccounts& accounts = *peers.bobs.node.network.accounts;
		// The visit lasts only for this block, in which ten million bytes are booked to the second
		// asker.
		const CAccounts::Visit visit(
		    accounts, other.GetDest(), CAccounts::Kind::Stream, platform::MonotonicNow());
		accounts.OnSent(other.GetDest(), 10'000'000);
	}
	// Twenty rounds with two askers are 40 lists of 10,000 files, so 500 ms leaves 12.5 ms for
	// each.
	const std::chrono::microseconds start = platform::ThreadTime();
	for (int i = 0; i < 20; ++i) {
		for (const CI2PAddress& asker : {peers.alice.GetDest(), other.GetDest()}) {
			CMemFile question;
			OnAskSharedFiles(*bobs.clientlist->FindClientByDest(asker), question);
		}
	}
	EXPECT_LT(platform::ThreadTime() - start, std::chrono::milliseconds(500));
}

TEST(SharedFiles, VeryManyFoldersAreNamedAsFarAsAPeerCanReceiveThem)
{
	SharedFolders shared;
	std::vector<CPath> folders;
	// Over three million characters of names, more than one answer may hold.
	for (int i = 0; i < 3'000; ++i) {
		folders.emplace_back("/" + wxString('x', 1'000) + std::to_string(i));
	}
	shared.settings.Prefs().SetSharedFolders(folders);
	I2PNetwork i2p;
	Peer daemon{i2p, shared.settings, 1};
	ScriptedPeer asker(i2p);
	asker.Introduce(daemon, HashOf(7));
	asker.Send(CPacket(OP_ASKSHAREDDIRS, 0, OP_EDONKEYPROT));
	const std::string answer = asker.WaitFor(OP_ASKSHAREDDIRSANS);
	EXPECT_LT(answer.size(), CPacketReader::MAX_PAYLOAD);
	CMemFile in(AsBytes(answer));
	wxString last;
	// Reads as many names as the count promises. The last one must be there although others were
	// left out, and no bytes may remain, so the count fits what was really written.
	for (uint32_t left = in.ReadUInt32(); left > 0; --left) {
		last = in.ReadString(true);
	}
	EXPECT_EQ(last, "!Incomplete Files");
	EXPECT_EQ(in.GetAvailable(), 0);
	asker.WaitUntilRead();
}

TEST(SharedFiles, OnlyWhomTheUserWantsMaySeeThem)
{
	TwoPeers peers;
	CTransfers& bobs = peers.bobs.transfers;
	const CClientRef alice = peers.bobs.Find(peers.alice);
	const auto isDenied = [&](uint8_t policy) {
		CPreferences::SeeShare = policy;
		// A new log for each question, so that an earlier refusal isn't found again. A refusal
		// ends the wait as well.
		const CapturedLog log;
		peers.bob->RequestSharedFileList();
		EXPECT_TRUE(peers.i2p.loop.RunUntil([&] { return !peers.bob->OwesSharedFiles(); }));
		return log.Contains("denied access to shared directories/files list");
	};
	EXPECT_FALSE(isDenied(0));
	EXPECT_TRUE(isDenied(1));
	EXPECT_TRUE(isDenied(2));
	// As a friend Alice gets through under policy 1, while 2 still refuses her.
	bobs.friendlist->AddFriend(*alice);
	EXPECT_FALSE(isDenied(1));
	EXPECT_TRUE(isDenied(2));
}

TEST(SharedFiles, NobodyWritesToTheFootOfTheWindowByAskingForThem)
{
	TwoPeers peers;
	ScriptedPeer stalker(peers.i2p);
	stalker.Introduce(peers.bobs, HashOf(7));
	const CapturedLog log;
	CMemFile name;
	name.WriteString("I know where you live", EncodingNone);
	// The last of the three isn't a question but a refusal that answers nothing.
	for (const uint8_t question : {OP_ASKSHAREDFILES, OP_ASKSHAREDDIRS, OP_ASKSHAREDDENIEDANS}) {
		stalker.Send(CPacket(question, 0, OP_EDONKEYPROT));
	}
	stalker.Send({name, OP_EDONKEYPROT, OP_ASKSHAREDFILESDIR});
	stalker.WaitUntilRead();
	// Shows that the directory name was really read, without which the missing alarm would prove
	// little.
	EXPECT_TRUE(log.Contains("I know where you live"));
	EXPECT_FALSE(log.HasAlarm());
}

TEST(SharedFiles, AFriendSeesAllWhateverOthersHaveCost)
{
	TwoPeers peers;
	peers.Share("Music");
	peers.bobs.transfers.friendlist->AddFriend(*peers.bobs.Find(peers.alice));
	CAccounts& accounts = *peers.bobs.node.network.accounts;
	const ScriptedPeer greedy(peers.i2p);
	// Ten million bytes are booked to a stranger under both kinds of account. Alice is a friend
	// and must get her list all the same.
	for (const auto kind : {CAccounts::Kind::Stream, CAccounts::Kind::Chosen}) {
		const CAccounts::Visit visit(accounts, greedy.GetDest(), kind, platform::MonotonicNow());
		accounts.OnSent(greedy.GetDest(), 10'000'000);
	}
	peers.bob->RequestSharedFileList();
	ASSERT_TRUE(peers.i2p.loop.RunUntil([&] { return !peers.bob->OwesSharedFiles(); }));
	EXPECT_EQ(peers.CountResults(), 1U);
}
