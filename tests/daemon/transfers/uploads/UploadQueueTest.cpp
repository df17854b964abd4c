/*
 * Puts scripted peers in front of a running daemon and checks who gets an upload slot, who waits
 * and in what order. Most tests start from a crowd that has filled the five slots, then free a
 * slot, move the clock or let a peer leave, and compare the waiting list, written as a string of
 * digits. Time stands still unless a test adds to the node's clock. The daemon's timer runs the
 * queue while the event loop runs, so tests that don't run the loop call Process themselves after
 * moving the clock. Limits are static preferences, set after the daemon is built, because its
 * constructor sets some of them too.
 */
#include <gtest/gtest.h>

#include "daemon/net/Accounts.h"
#include "daemon/net/UploadBandwidthThrottler.h"
#include "daemon/transfers/downloads/SharedContent.h"
#include "daemon/transfers/messages/FileRequest.h"
#include "daemon/transfers/uploads/SharingDaemon.h"
#include "daemon/transfers/uploads/UploadMessages.h"
#include "daemon/transfers/uploads/UploadSession.h"
#include "libs/common/ByteOrder.h"
#include "libs/platform/Clock.h"
#include "support/CapturedLog.h"

using std::chrono::seconds;

namespace {

/// Peers who have all asked for the file, one a second.
struct Crowd {
	// With a limit of 10 and 2 per slot there are five slots, so of eight peers 1 to 5 upload and
	// 6 to 8 wait.
	explicit Crowd(uint8_t count)
	{
		// The daemon is a member and so already built here. Its constructor sets MaxUpload to 0,
		// which this must come after.
		CPreferences::MaxUpload = 10;
		CPreferences::SlotAllocation = 2;
		for (uint8_t i = 1; i <= count; ++i) {
			ScriptedDownloader& peer = peers.emplace_back(daemon, i);
			peer.Ask(OP_STARTUPLOADREQ, file);
			CUpDownClient& client = peer.AtDaemon();
			// The next peer may ask only when the daemon has dealt with this one, or the order of
			// arrival would not be the order of the numbers.
			EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] {
				return daemon.Queue().HasUploadSlot(client) || daemon.Queue().IsOnUploadQueue(client);
			}));
			// Different arrival times give different waiting times. After seven peers the sixth
			// has waited for two seconds and the seventh for one.
			daemon.peer.node.now += seconds(1);
		}
	}

	/// The numbers of those who wait, the first one first.
	[[nodiscard]] std::string Waiting() const
	{
		std::string numbers;
		for (const CClientRef& client : daemon.Queue().GetWaitingList()) {
			numbers += std::to_string(client->GetUserHash()[0]);
			// The length of the string equals the rank only while each number has one digit: in
			// "678" the 6 is added first and has rank 1. Crowds with waiting numbers from 10 on
			// can't use this.
			EXPECT_EQ(client->Upload().GetUploadQueueRank(), numbers.size());
		}
		return numbers;
	}
	// Numbers start at 1 and the deque at 0, so crowd[6] is peers[5]. The client is looked up by
	// destination on each call and must still be known to the daemon.
	CUpDownClient& operator[](std::size_t number) { return peers[number - 1].AtDaemon(); }

	SharingDaemon daemon;
	// Members are built in this order, so the file is shared before the constructor's body lets
	// anybody ask for it.
	CKnownFile& file = daemon.Share("song", "data");
	// A deque, because references to earlier peers stay valid when more are added at the end. It
	// comes last, so that the peers go before the daemon they refer to.
	std::deque<ScriptedDownloader> peers;
};

/// Five use their slots, the sixth waits for the song, and the seventh is before him: he wants a release.
struct ReleaseCrowd : Crowd {
	ReleaseCrowd() : Crowd(7)
	{
		release.SetAutoUpPriority(false);
		release.SetUploadPriority(PRIORITY_RELEASE);
		// Both ends of a range count, so {0, 0} asks for one byte. After this all five have really
		// used their slots.
		for (std::size_t i = 0; i < 5; ++i) {
			peers[i].AskForBlock(file, {0, 0});
			EXPECT_NE(peers[i].WaitFor(OP_SENDINGPART), "nothing");
		}
		// He asked for the song like the others and now names another file, which changes what he
		// waits for but leaves him in the queue.
		peers[6].Ask(OP_SETREQFILEID, release);
		EXPECT_NE(peers[6].WaitFor(OP_FILESTATUS), "nothing");
		daemon.peer.node.now += seconds(2);
	}

	// Built after the whole base, so all seven have already asked for the song when this file
	// appears.
	CKnownFile& release = daemon.Share("release", "news");
};

} // namespace

TEST(UploadQueue, SlotsFollowTheLimit)
{
	const SharingDaemon daemon;
	// Below a limit of 10 two slots are expected whatever each may take: 9 by 1 doesn't give nine.
	// From 10 on the limit is divided: 11 by 2 is 5.5 and counts as 6, while 1'000 by 2 would be
	// 500 and is held at 250. A zero in either place gives two.
	for (const auto& [limit, perSlot, slots] :
	    std::vector<std::tuple<uint16_t, uint16_t, std::size_t>>{{5, 2, 2}, {9, 1, 2}, {10, 2, 5}, {11, 2, 6},
	        {1'000, 2, 250}, {0, 2, 2}, {100, 0, 2}, {0, 0, 2}}) {
		CPreferences::MaxUpload = limit;
		CPreferences::SlotAllocation = perSlot;
		EXPECT_EQ(daemon.Queue().GetMaxSlots(), slots) << limit << " " << perSlot;
	}
}

TEST(UploadQueue, WhoComesFirstIsServedFirst)
{
	Crowd crowd(8);
	CUploadQueue& queue = crowd.daemon.Queue();
	EXPECT_EQ(queue.GetUploadingList().size(), 5U);
	EXPECT_EQ(crowd.Waiting(), "678");

	queue.RemoveFromUploadQueue(crowd[1]);
	queue.RemoveFromUploadQueue(crowd[2]);
	crowd.daemon.peer.node.now += seconds(1);
	// Two slots are free, but both calls fall into the same second, so only the sixth moves up.
	// The loop isn't run here, so the timer adds no further call.
	queue.Process(crowd.daemon.peer.transfers.Now());
	queue.Process(crowd.daemon.peer.transfers.Now());
	EXPECT_EQ(crowd.Waiting(), "78"); // one slot a second
	EXPECT_TRUE(queue.HasUploadSlot(crowd[6]));
}

TEST(UploadQueue, BannedPeersAndSuspendedFilesGetNoSlotButKeepTheirPlace)
{
	Crowd crowd(8);
	CUploadQueue& queue = crowd.daemon.Queue();
	// Frees one slot and lets the second pass that the queue needs before it gives out another.
	const auto giveSlotAway = [&](std::size_t number) {
		queue.RemoveFromUploadQueue(crowd[number]);
		crowd.daemon.peer.node.now += seconds(1);
		queue.Process(crowd.daemon.peer.transfers.Now());
	};
	crowd[6].Upload().Ban();
	giveSlotAway(1);
	// The seventh got the slot, although the banned sixth had waited longer. The sixth is still in
	// the list, but behind the eighth.
	EXPECT_EQ(crowd.Waiting(), "86");
	crowd[2].Upload().Ban(); // ends his slot
	EXPECT_FALSE(queue.HasUploadSlot(crowd[2]));
	EXPECT_EQ(crowd[2].Upload().GetUploadState(), US_BANNED);

	queue.SuspendUpload(crowd.file.GetFileHash());
	EXPECT_TRUE(queue.GetUploadingList().empty());
	// The third, fourth, fifth and seventh lose their slots and join the eighth and the sixth: 4 +
	// 2 = 6. The first was removed and the second banned, so neither counts.
	EXPECT_EQ(queue.GetWaitingCount(), 6U);
	crowd.daemon.peer.node.now += seconds(1);
	queue.Process(crowd.daemon.peer.transfers.Now());
	EXPECT_TRUE(queue.GetUploadingList().empty());
	queue.ResumeUpload(crowd.file.GetFileHash());
	crowd.daemon.peer.node.now += seconds(1);
	queue.Process(crowd.daemon.peer.transfers.Now());
	// Four held slots before the suspension, but after one second only one has a slot again.
	EXPECT_EQ(queue.GetUploadingList().size(), 1U);
}

TEST(UploadQueue, ScoresFollowPriorityAndFriendship)
{
	Crowd crowd(7);
	crowd.daemon.peer.node.now += seconds(98); // the last two have waited for 100 and 99 seconds
	// Both scores are for the same 100 seconds: 70 is 0.7 for each second at normal priority,
	// 25'000 is 250 for each at release priority.
	crowd.file.SetUploadPriority(PRIORITY_NORMAL);
	EXPECT_EQ(crowd[6].Upload().CalculateScore(), 70U);
	crowd.file.SetUploadPriority(PRIORITY_RELEASE);
	EXPECT_EQ(crowd[6].Upload().CalculateScore(), 25'000U);
	EXPECT_EQ(crowd[1].Upload().CalculateScore(), 0U); // he has a slot

	CFriendList& friends = *crowd.daemon.peer.transfers.friendlist;
	friends.AddFriend(crowd[7]);
	friends.SetFriendSlot(*friends.GetFriends().front(), true);
	// All five slots are taken, so nobody moves up, but the list is put into the order of the
	// scores, which now has the friend first.
	crowd.daemon.Queue().AddUpNextClient();
	EXPECT_EQ(crowd.Waiting(), "76");
}

TEST(UploadQueue, AFriendNeedNotWaitUntilOthersHaveHadEnough)
{
	Crowd crowd(8);
	ASSERT_TRUE(crowd[1].TakeCredits());
	crowd[1].GetCredits()->AddDownloaded(50'000'000); // one of those with a slot has earned it
	CFriendList& friends = *crowd.daemon.peer.transfers.friendlist;
	friends.AddFriend(crowd[8]);
	friends.SetFriendSlot(*friends.GetFriends().front(), true);
	// Three seconds would be enough for three slots if any were open. The friend gets one beyond
	// the five, and the sixth and seventh must still be waiting afterwards.
	for (int i = 0; i < 3; ++i) {
		crowd.daemon.peer.node.now += seconds(1);
		crowd.daemon.Queue().Process(crowd.daemon.peer.transfers.Now());
	}
	EXPECT_TRUE(crowd.daemon.Queue().HasUploadSlot(crowd[8]));
	EXPECT_EQ(crowd.Waiting(), "67") << "all slots that are for everybody are taken";
}

TEST(UploadQueue, AFriendGetsMoreOfTheLineThanStrangers)
{
	Crowd crowd(2);
	const CKnownFile& film = crowd.daemon.Share("film.zip", std::string(400'000, 'x'));
	CFriendList& friends = *crowd.daemon.peer.transfers.friendlist;
	friends.AddFriend(crowd[2]);
	friends.SetFriendSlot(*friends.GetFriends().front(), true);
	crowd.daemon.peer.node.network.throttler->SetLimit(200'000);
	// Both ask for the same 200'000 bytes, so neither has run out of work when the friend passes
	// 150'000. At that point the stranger must be below a third, about 50'000.
	for (ScriptedDownloader& peer : crowd.peers) {
		peer.AskForBlock(film, {0, 199'999});
	}
	const auto getSent = [&](std::size_t number) {
		return crowd[number].Upload().GetSession()->GetSentBytes();
	};
	EXPECT_TRUE(crowd.daemon.i2p.loop.RunUntil([&] { return getSent(2) > 150'000; }));
	EXPECT_LT(getSent(1), getSent(2) / 3);
}

TEST(UploadQueue, AFriendHasOneSlotHoweverManyDestinationsHeComesFrom)
{
	SharingDaemon daemon;
	const CKnownFile& file = daemon.Share("song", "data");
	const RSAIdentity identity(RSAIdentity::Create());
	CMD4Hash userHash;
	userHash[0] = 7;
	// Both destinations use this user hash and later prove the same key. The proof is what makes
	// them one person to the daemon.
	ScriptedDownloader here(daemon, userHash[0]);
	here.Introduce(daemon.peer, userHash);
	here.Prove(daemon.peer, identity);
	CFriendList& friends = *daemon.peer.transfers.friendlist;
	friends.AddFriend(here.AtDaemon());
	friends.SetFriendSlot(*friends.GetFriends().front(), true);
	here.Ask(OP_STARTUPLOADREQ, file);
	ASSERT_EQ(here.WaitFor(OP_ACCEPTUPLOADREQ), "");

	ScriptedDownloader there(daemon, userHash[0]);
	there.Introduce(daemon.peer, userHash);
	there.Prove(daemon.peer, identity);
	// Only the first destination was added as a friend. The second has the friend slot through its
	// proof alone, and the first is told that its upload is over.
	EXPECT_TRUE(there.AtDaemon().GetFriendSlot());
	EXPECT_EQ(here.WaitFor(OP_OUTOFPARTREQS), "");
	EXPECT_FALSE(daemon.Queue().HasUploadSlot(here.AtDaemon()));
}

TEST(UploadQueue, AGiverHasOneMoreSlotHoweverManyDestinationsHeComesFrom)
{
	Crowd crowd(5); // all slots that are for everybody
	CUploadQueue& queue = crowd.daemon.Queue();
	const RSAIdentity identity(RSAIdentity::Create());
	CMD4Hash userHash;
	userHash[0] = 7;
	std::deque<ScriptedDownloader> places;
	// Three destinations prove one identity, and each has given 50 MB. Each is first told its
	// rank, and only the following second can bring a slot beyond the five.
	for (int i = 0; i < 3; ++i) {
		ScriptedDownloader& place = places.emplace_back(crowd.daemon, userHash[0]);
		place.Introduce(crowd.daemon.peer, userHash);
		place.Prove(crowd.daemon.peer, identity);
		place.AtDaemon().GetCredits()->AddDownloaded(50'000'000);
		place.Ask(OP_STARTUPLOADREQ, crowd.file);
		EXPECT_EQ(place.WaitFor(OP_QUEUERANKING).size(), 12U);
		crowd.daemon.peer.node.now += seconds(1);
		queue.Process(crowd.daemon.peer.transfers.Now());
	}
	EXPECT_TRUE(queue.HasUploadSlot(places[0].AtDaemon()));
	// The first destination has the additional slot. The other two wait, both shown as 7 because
	// they share the user hash.
	EXPECT_EQ(crowd.Waiting(), "77");
}

TEST(UploadQueue, SomebodyWhoHasMovedKeepsHisPlace)
{
	Crowd crowd(7);
	ScriptedDownloader moved(crowd.daemon, 8);
	// The eighth has not asked for anything. He takes over the sixth's file and position, and the
	// sixth is left with no upload state.
	crowd.daemon.Queue().MovePlace(crowd[6], moved.AtDaemon());
	EXPECT_EQ(crowd.Waiting(), "87");
	EXPECT_EQ(moved.AtDaemon().Upload().GetUploadFile(), &crowd.file);
	EXPECT_EQ(crowd[6].Upload().GetUploadState(), US_NONE);

	ScriptedDownloader again(crowd.daemon, 9);
	again.Ask(OP_STARTUPLOADREQ, crowd.file); // before he has proven who he is
	EXPECT_EQ(again.WaitFor(OP_QUEUERANKING).size(), 12U);
	// This time the newcomer already waits with a place of his own. The two must become one: "97",
	// with the 9 neither listed twice nor left behind the 7.
	crowd.daemon.Queue().MovePlace(moved.AtDaemon(), again.AtDaemon());
	crowd.daemon.Queue().AddUpNextClient();
	EXPECT_EQ(crowd.Waiting(), "97");
}

TEST(UploadQueue, WhoCannotBeCalledAsASourceKeepsHisPlace)
{
	Crowd crowd(6);
	const TempDir temp;
	CPreferences::TempDir = CPath(wxString::FromUTF8(temp.Path().string()));
	CTransfers& transfers = crowd.daemon.peer.transfers;
	const SharedContent wanted(10);
	// Asserted, because the file is dereferenced two statements below.
	ASSERT_TRUE(transfers.downloadqueue->AddLink(wanted.Link()));
	const CClientRef source = crowd[6].GetRef();
	transfers.downloadqueue->AddConnectedClientAsSource(
	    *transfers.downloadqueue->GetFileByID(wanted.hash), *source);
	crowd.peers.back().Disconnect();
	ASSERT_TRUE(crowd.daemon.i2p.loop.RunUntil([&] { return source->GetSocket() == nullptr; }));
	// Each round calls him in vain and lets 61 seconds pass, until the daemon gives him up as a
	// source. His place as a downloader is checked only after that.
	while (source->Download().GetRequestFile() != nullptr) {
		EXPECT_TRUE(source->Download().AskForDownload());
		crowd.daemon.peer.node.now += seconds(61);
		transfers.listensocket->Process();
	}
	EXPECT_EQ(crowd.Waiting(), "6");
}

TEST(UploadQueue, OneVainCallCostsNobodyHisPlace)
{
	Crowd crowd(7);
	CUploadQueue& queue = crowd.daemon.Queue();
	const CTransfers& transfers = crowd.daemon.peer.transfers;
	const CClientRef absent = crowd[6].GetRef();
	crowd.peers[5].Disconnect();
	ASSERT_TRUE(crowd.daemon.i2p.loop.RunUntil([&] { return absent->GetSocket() == nullptr; }));
	// The sockets come before the queue, so what they do about a failed call is already known when
	// slots are given out.
	const auto pass = [&](seconds time) {
		crowd.daemon.peer.node.now += time;
		transfers.listensocket->Process();
		queue.Process(transfers.Now());
	};
	queue.RemoveFromUploadQueue(crowd[1]);
	pass(seconds(1));
	// His turn came while he was away, so he holds a slot although he has no connection. The next
	// two passes let the call to him fail.
	ASSERT_TRUE(queue.HasUploadSlot(*absent));
	pass(seconds(21));
	pass(seconds(61));
	EXPECT_TRUE(queue.HasUploadSlot(crowd[7])) << "nobody calls the absent one again and again";
	EXPECT_EQ(crowd.Waiting(), "6");

	queue.RemoveFromUploadQueue(crowd[2]);
	// He returns under the same user hash. As he kept his place in front, the slot that has just
	// become free is his.
	crowd.peers[5].Introduce(crowd.daemon.peer, absent->GetUserHash());
	crowd.peers[5].Ask(OP_STARTUPLOADREQ, crowd.file);
	EXPECT_EQ(crowd.peers[5].WaitFor(OP_ACCEPTUPLOADREQ), "");
}

TEST(UploadQueue, NobodyLosesHisPlaceToSomebodyWhoNamesHisUserHash)
{
	Crowd crowd(7);
	// This peer only names the user hash of the sixth and proves nothing, so he is a stranger with
	// a place of his own at the end.
	ScriptedDownloader twin(crowd.daemon, 6);
	twin.Ask(OP_STARTUPLOADREQ, crowd.file);
	EXPECT_EQ(twin.WaitFor(OP_QUEUERANKING).size(), 12U);
	EXPECT_EQ(crowd.Waiting(), "676");
	EXPECT_EQ(crowd[6].Upload().GetUploadQueueRank(), 1U);
}

TEST(UploadQueue, WhoHasNotAskedForLongComesLast)
{
	Crowd crowd(8);
	// By waiting time the sixth would be first. Only the seventh asks again after the pause, and
	// that puts him before both others.
	crowd.daemon.peer.node.now += std::chrono::minutes(15);
	crowd[7].Upload().SetLastUpRequest();
	crowd.daemon.Queue().AddUpNextClient();
	EXPECT_EQ(crowd.Waiting(), "768");
}

TEST(UploadQueue, AFullOneHasRoomForFriendsAndNoneForThoseWhoMayBeGone)
{
	Crowd crowd(7);
	// Those who already wait keep their places when the limit falls. It is the newcomers who are
	// turned away, unless they are friends.
	CPreferences::QueueSizePref = 0;
	for (const bool isFriend : {false, true}) {
		ScriptedDownloader& newcomer = crowd.peers.emplace_back(crowd.daemon, isFriend ? 9 : 8);
		if (isFriend) {
			crowd.daemon.peer.transfers.friendlist->AddFriend(newcomer.AtDaemon());
		}
		newcomer.Ask(OP_STARTUPLOADREQ, crowd.file);
		// One of the two is refused, so no particular answer is awaited, only that the daemon has
		// read the request.
		newcomer.WaitUntilRead();
	}
	EXPECT_EQ(crowd.Waiting(), "679");

	crowd.daemon.peer.node.now += std::chrono::minutes(16);
	crowd[7].Upload().SetLastUpRequest();
	crowd.daemon.Queue().AddUpNextClient();
	// The sixth and the friend have been silent for 16 minutes and lose their places. Being a
	// friend helps one to get in, not to stay.
	EXPECT_EQ(crowd.Waiting(), "7");
}

TEST(UploadQueue, WhoWaitsForAFileIsAnsweredAfterItWasRenamedOnTheDisk)
{
	Crowd crowd(6);
	// Copied before the reload, after which crowd.file is no longer used. The content hasn't
	// changed, so the hash also finds the file under its new name.
	const CMD4Hash hash = crowd.file.GetFileHash();
	rename(std::filesystem::path(crowd.daemon.settings.File("Shared/song")),
	    crowd.daemon.settings.File("Shared/tune"));
	crowd.daemon.peer.transfers.sharedfiles->Reload();
	ASSERT_TRUE(crowd.daemon.i2p.loop.RunUntil([&] { return crowd.daemon.Find("tune") != nullptr; }));
	// A datagram is matched to a waiting client by this destination.
	crowd[6].SetUDPDest(crowd[6].GetUserDest());
	CMemFile question;
	question.WriteHash(hash);
	WriteOwnCopy(question, {.parts = PartStatus(), .completeSources = 3}, OwnCopy::VERSION);
	question.Rewind();
	// Without the category switched on nothing would be logged, and the check for a missing
	// message would prove nothing.
	const EnabledCategory on(LogCategory::ClientUDP);
	const CapturedLog log;
	OnReaskFilePing(crowd.daemon.peer.transfers, crowd[6].GetUserDest(), question);
	EXPECT_FALSE(log.Contains("reqfile does not match"));
	EXPECT_EQ(crowd[6].Upload().GetUploadFile(), crowd.daemon.Find("tune"));
}

TEST(UploadQueue, WhoWaitsWithoutAConnectionComesForANewComment)
{
	Crowd crowd(6);
	CUpDownClient& waiting = crowd[6];
	waiting.SetUDPDest(waiting.GetUserDest());
	CMemFile question;
	question.WriteHash(crowd.file.GetFileHash());
	WriteOwnCopy(question, {}, OwnCopy::VERSION);
	const EnabledCategory on(LogCategory::ClientUDP);
	const auto isAnswered = [&] {
		// A new capture for each call, so that a message from an earlier question isn't taken for
		// this one. The question was read to its end and has to be rewound too.
		const CapturedLog log;
		question.Rewind();
		OnReaskFilePing(crowd.daemon.peer.transfers, waiting.GetUserDest(), question);
		return !log.Contains("not answered");
	};
	EXPECT_TRUE(isAnswered());
	crowd.file.SetCommentAndRating("Only the trailer", 2);
	waiting.Upload().SetCommentDirty();
	// Silence makes him connect, which is how the comment can reach him. Once it has been sent,
	// datagrams are answered again.
	EXPECT_FALSE(isAnswered());
	waiting.Upload().SendCommentInfo(crowd.file);
	EXPECT_TRUE(isAnswered());
}

TEST(UploadQueue, NobodyCatchesTheDatagramsOfAnotherByNamingHisDestination)
{
	Crowd crowd(7);
	const CI2PAddress dest = crowd[7].GetUserDest();
	crowd[6].SetUDPDest(dest); // a lie
	crowd[7].SetUDPDest(dest);
	// Moves the clock away from the time of his first request, so that the equality below can come
	// only from this datagram.
	crowd.daemon.peer.node.now += seconds(280);
	CMemFile question;
	question.WriteHash(crowd.file.GetFileHash());
	WriteOwnCopy(question, {}, OwnCopy::VERSION);
	question.Rewind();
	OnReaskFilePing(crowd.daemon.peer.transfers, dest, question);
	EXPECT_EQ(crowd[7].Upload().GetLastUpRequest(), crowd.daemon.peer.transfers.Now());
}

TEST(UploadQueue, OneDatagramForThousandsWhoWaitHoldsUpNobodyAndKeepsNoPlaces)
{
	SharingDaemon daemon;
	CKnownFile file(SmallFile("film", 1));
	CTransfers& transfers = daemon.peer.transfers;
	transfers.sharedfiles->SafeAddKnownFile(file);
	const CI2PAddress dest = CI2PAddress::FromBinary(CI2PAddress::Raw{1});
	CPreferences::QueueSizePref = 50;
	for (unsigned i = 0; i < 5'000; ++i) {
		const CClientRef client = MakeClient(transfers, CI2PAddress());
		// All 5'000 name the same destination, so the datagram can't tell which of them has sent
		// it.
		client->SetUDPDest(dest);
		transfers.clientlist->AddClient(*client);
		client->Upload().SetUploadFileID(&file);
		daemon.Queue().AddClientToQueue(*client);
	}
	const BitVector parts(1, true);
	CMemFile question;
	question.WriteHash(file.GetFileHash());
	WriteOwnCopy(question, {.parts = parts, .completeSources = 1}, OwnCopy::VERSION);
	question.Rewind();
	// Without this second a renewed request time would equal the old one, and the last check
	// couldn't tell them apart.
	daemon.peer.node.now += seconds(1);
	const std::chrono::microseconds start = platform::ThreadTime();
	OnReaskFilePing(transfers, dest, question);
	EXPECT_LT(platform::ThreadTime() - start, std::chrono::milliseconds(150));
	EXPECT_LT(
	    daemon.Queue().GetWaitingList().front()->Upload().GetLastUpRequest(), daemon.peer.transfers.Now());
	// The file is a local declared after the daemon, so it is destroyed first. The daemon has to
	// let go of it and of the clients who wait for it before that.
	transfers.sharedfiles->RemoveFile(file);
	transfers.clientlist->DeleteAll();
}

TEST(UploadQueue, WhoIsNeverThereWhenItIsHisTurnDoesNotKeepTheSlotsFromOthers)
{
	constexpr std::size_t SLOTS = 5;
	constexpr std::size_t GHOSTS = 20;
	Crowd crowd(SLOTS + GHOSTS + 1);
	CUploadQueue& queue = crowd.daemon.Queue();
	const CTransfers& transfers = crowd.daemon.peer.transfers;
	std::vector<CClientRef> ghosts;
	// Peers 6 to 25 are the ghosts, and number 26 is the honest one. They leave their connections
	// but keep a datagram destination, through which they can go on asking.
	for (std::size_t i = SLOTS; i < SLOTS + GHOSTS; ++i) {
		ghosts.push_back(crowd[i + 1].GetRef());
		ghosts.back()->SetUDPDest(ghosts.back()->GetUserDest());
		crowd.peers[i].Disconnect();
		ASSERT_TRUE(crowd.daemon.i2p.loop.RunUntil([&] { return !ghosts.back()->IsConnected(); }));
	}
	CMemFile question;
	question.WriteHash(crowd.file.GetFileHash());
	WriteOwnCopy(question, {}, OwnCopy::VERSION);
	for (std::size_t i = 1; i <= SLOTS; ++i) {
		queue.RemoveFromUploadQueue(crowd[i]);
	}
	CUpDownClient& honest = crowd[SLOTS + GHOSTS + 1];
	unsigned second = 0;
	for (; !queue.HasUploadSlot(honest) && second < 7'200; ++second) {
		// Once a minute everybody asks again, the ghosts by datagram, so nobody falls behind
		// merely for being silent.
		if (second % 60 == 0) {
			honest.Upload().SetLastUpRequest();
			for (const CClientRef& ghost : ghosts) {
				question.Rewind();
				OnReaskFilePing(crowd.daemon.peer.transfers, ghost->GetUDPDest(), question);
			}
		}
		crowd.daemon.peer.node.now += seconds(1);
		transfers.listensocket->Process();
		queue.Process(transfers.Now());
		crowd.daemon.i2p.loop.RunPending();
	}
	// Twenty ghosts on five slots are four rounds, so a round may take 150 seconds on average. The
	// loop gives up after two hours.
	EXPECT_LT(second, 600U);
}

TEST(UploadQueue, WhoTakesLittleKeepsHisSlotFromOthersForTenMinutesAndNoHour)
{
	SharingDaemon daemon; // its two slots aren't more as long as nobody takes much
	CPreferences::SlotAllocation = 2;
	CUploadQueue& queue = daemon.Queue();
	CKnownFile& file = daemon.Share("film.zip", std::string(1'200'000, 'x'));
	std::deque<ScriptedDownloader> peers;
	for (const bool isWaiting : {false, false, true}) {
		ScriptedDownloader& peer = peers.emplace_back(daemon, isWaiting ? 3 : 1);
		peer.Ask(OP_STARTUPLOADREQ, file);
		EXPECT_NE(peer.WaitFor(isWaiting ? OP_QUEUERANKING : OP_ACCEPTUPLOADREQ), "nothing");
		daemon.peer.node.now += seconds(1);
	}
	uint64_t step = 0;
	for (; queue.HasUploadSlot(peers[0].AtDaemon()) && step < 80; ++step) {
		for (const std::size_t slow : {0, 1}) {
			// 14'000 bytes in ten seconds are 1'400 a second. Even 80 steps need only 1'120'000
			// bytes, so the ranges stay within the file of 1'200'000.
			peers[slow].AskForBlock(file, {step * 14'000, step * 14'000 + 13'999});
			EXPECT_NE(peers[slow].WaitFor(OP_SENDINGPART), "nothing");
		}
		daemon.peer.node.now += seconds(10);
		queue.Process(daemon.peer.transfers.Now());
	}
	// Sixty steps of ten seconds are the ten minutes.
	EXPECT_NEAR(static_cast<double>(step), 60, 1);
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] {
		// The condition itself moves the clock each time it is checked, and the daemon's timer
		// runs the queue in between.
		daemon.peer.node.now += seconds(1);
		return queue.HasUploadSlot(peers[2].AtDaemon());
	}));
}

TEST(UploadQueue, WhoHasGotTenMegabytesMakesRoomForTheNext)
{
	constexpr uint64_t BLOCK = UploadSession::MAX_BLOCK_SIZE;
	constexpr uint64_t BLOCKS = 20;
	SharingDaemon daemon;
	CPreferences::MaxUpload = 1; // two slots
	const CKnownFile& file = daemon.Share("film.zip", std::string(BLOCKS * BLOCK, 'x'));
	std::deque<ScriptedDownloader> peers;
	for (uint8_t i = 1; i <= 3; ++i) {
		peers.emplace_back(daemon, i).Ask(OP_STARTUPLOADREQ, file);
		EXPECT_NE(peers.back().WaitFor(i <= 2 ? OP_ACCEPTUPLOADREQ : OP_QUEUERANKING), "nothing");
		daemon.peer.node.now += seconds(1);
	}
	for (uint64_t i = 0; i < BLOCKS; ++i) {
		// The end belongs to the range, hence the - 1: the second block runs from BLOCK to 2 *
		// BLOCK - 1. All twenty are asked for without waiting for data.
		peers[0].AskForBlock(file, {i * BLOCK, (i + 1) * BLOCK - 1});
	}
	ASSERT_EQ(peers[0].WaitFor(OP_OUTOFPARTREQS), "");
	EXPECT_EQ(peers[2].WaitFor(OP_ACCEPTUPLOADREQ), "");
}

TEST(UploadQueue, WhoComesFirstForAReleaseGetsNothingElseBeforeOthers)
{
	ReleaseCrowd crowd;
	CUploadQueue& queue = crowd.daemon.Queue();
	ScriptedDownloader& cheat = crowd.peers[6];
	queue.RemoveFromUploadQueue(crowd[1]);
	EXPECT_EQ(cheat.WaitFor(OP_ACCEPTUPLOADREQ), "");

	// These are the four bytes of "news", so the slot does work for the file that earned it.
	cheat.AskForBlock(crowd.release, {0, 3});
	EXPECT_NE(cheat.WaitFor(OP_SENDINGPART), "nothing");
	cheat.AskForBlock(crowd.file, {0, 0});
	// The request for the song ends his slot before a byte of it is sent. The sixth then gets the
	// slot, and the seventh is back in the queue.
	EXPECT_EQ(cheat.CountUntil(OP_SENDINGPART, OP_OUTOFPARTREQS), 0U);
	EXPECT_TRUE(crowd.daemon.i2p.loop.RunUntil([&] { return queue.HasUploadSlot(crowd[6]); }));
	EXPECT_TRUE(queue.IsOnUploadQueue(crowd[7]));
}

TEST(UploadQueue, WhoIsAwayWhenHeComesFirstForAReleaseGetsNothingElseBeforeOthersEither)
{
	ReleaseCrowd crowd;
	CUploadQueue& queue = crowd.daemon.Queue();
	EventLoop& loop = crowd.daemon.i2p.loop;
	ScriptedDownloader& cheat = crowd.peers[6];
	const CClientRef there = crowd[7].GetRef();
	cheat.Disconnect();
	ASSERT_TRUE(loop.RunUntil([&] { return there->GetSocket() == nullptr; }));
	queue.RemoveFromUploadQueue(crowd[1]);
	cheat.Accept(); // the call for his slot
	cheat.Disconnect();
	ASSERT_TRUE(loop.RunUntil([&] { return queue.HasUploadSlot(crowd[6]); }));
	// He is still known and marked as passed over. The mark must not bring him a slot for another
	// file than the one that put him first.
	ASSERT_TRUE(there->Upload().place.wasSkipped);

	cheat.Introduce(crowd.daemon.peer, there->GetUserHash());
	cheat.Ask(OP_STARTUPLOADREQ, crowd.file);
	// His rank must arrive before any slot does. In the test of the vain call the returning peer
	// gets one, but he asks for the file he was waiting for.
	EXPECT_EQ(cheat.CountUntil(OP_ACCEPTUPLOADREQ, OP_QUEUERANKING), 0U);
}

TEST(UploadQueue, WhoHasHisPlaceMakesRoomForACrowd)
{
	Crowd crowd(8);
	CPreferences::MaxConnections = 42; // 40 for callers
	std::deque<ScriptedPeer> others;
	const auto call = [&](int count) {
		for (; count > 0; --count) {
			others.emplace_back(crowd.daemon.i2p).Connect(crowd.daemon.peer);
		}
	};
	CListenSocket& listener = *crowd.daemon.peer.transfers.listensocket;
	// Eight of the crowd and these 32 fill the 40 places exactly.
	call(32);
	ASSERT_TRUE(crowd.daemon.i2p.loop.RunUntil([&] {
		return listener.GetOpenSockets() == 40 && !crowd[6].GetSocket()->HasControl() &&
		       !crowd[7].GetSocket()->HasControl() && !crowd[8].GetSocket()->HasControl();
	}));
	call(3);
	crowd.daemon.peer.node.now += seconds(30);
	listener.UpdateAverageConnections(); // as every second
	EXPECT_EQ(crowd.Waiting(), "678");
	for (const std::size_t served : {6, 7, 8}) {
		EXPECT_FALSE(crowd[served].IsConnected()) << served;
	}
	// Three connections of those who wait were closed and three callers were let in: 40 - 3 + 3 =
	// 40.
	EXPECT_TRUE(crowd.daemon.i2p.loop.RunUntil([&] { return listener.GetOpenSockets() >= 40; }));
}

TEST(UploadQueue, InACrowdTheListOfSourcesIsShort)
{
	Crowd crowd(8);
	CAccounts& accounts = *crowd.daemon.peer.node.network.accounts;
	const std::chrono::milliseconds now = platform::MonotonicNow();
	// A thousand destinations, told apart by their first two bytes, have each been sent 2'000
	// bytes, two million in all.
	for (uint16_t i = 0; i < 1'000; ++i) {
		CI2PAddress::Raw raw{};
		StoreLittleEndian(raw.data(), i);
		const CI2PAddress other = CI2PAddress::FromBinary(raw);
		const CAccounts::Visit visit(accounts, other, CAccounts::Kind::Stream, now);
		accounts.OnSent(other, 2'000);
	}
	const PartStatus all(crowd.file.GetED2KPartCount(), true);
	// Seven peers say that they have the whole file, so seven could be named to the eighth, who
	// asks.
	for (std::size_t i = 1; i < 8; ++i) {
		crowd[i].Upload().ProcessExtendedInfo({.parts = all, .completeSources = 0});
	}
	CMemFile question;
	question.WriteUInt8(4); // its version
	question.WriteUInt16(0);
	question.WriteHash(crowd.file.GetFileHash());
	crowd.peers.back().Send({question, OP_PELDAPROT, OP_REQUESTSOURCES2});
	const std::size_t size = crowd.peers.back().WaitFor(OP_ANSWERSOURCES2).size();
	// The answer must be longer than four destinations and shorter than six, so not all seven are
	// in it.
	EXPECT_TRUE(size > 4 * CI2PAddress::RAW_SIZE && size < 6 * CI2PAddress::RAW_SIZE) << size;
}
