/*
 * Runs an upload daemon against scripted peers and checks what they get, when they lose their slot
 * and who has to wait. Each test builds a SharingDaemon, shares or registers files, and then
 * usually lets a peer obtain a slot, ask for blocks and wait for a given message. Two clocks are
 * involved: the tests push node.now forward by hand to let slots age, while the accounts behind
 * MustWait are asked with the real monotonic time. Network, hashing and disk work advance through
 * the event loop, so a test runs the loop until a condition holds before it relies on the result.
 */
#include <gtest/gtest.h>
#include <zlib.h>

#include "daemon/transfers/downloads/Downloader.h"
#include "daemon/transfers/uploads/SharingDaemon.h"
#include "daemon/transfers/uploads/UploadMessages.h"
#include "daemon/transfers/uploads/UploadSession.h"
#include "libs/platform/Clock.h"
#include "support/CapturedLog.h"

namespace {

// Strings the numbers 0, 1, 2 and so on together and cuts the result to size: 11 gives
// "01234567891". Since the text changes from place to place, data sent from a wrong offset fails
// the comparison, which a file of equal letters would not show.
std::string Text(std::size_t size)
{
	std::string text;
	for (int i = 0; text.size() < size; ++i) {
		text += std::to_string(i);
	}
	return text.substr(0, size);
}

// The size is an upper bound for the unpacked data. zlib takes it through length as the room
// available and puts the real number of bytes there; if the room is too small, it returns an error
// and the expectation fails.
std::string Unpack(const std::string& packed, std::size_t size)
{
	std::string bytes(size, '\0');
	uLongf length = size;
	EXPECT_EQ(uncompress(reinterpret_cast<Bytef*>(bytes.data()), &length,
	              reinterpret_cast<const Bytef*>(packed.data()), packed.size()),
	    Z_OK);
	return bytes.substr(0, length);
}

/// Each begins one byte behind the one before.
BlockRequest OverlappingBlocks(const CKnownFile& file, uint64_t count, uint64_t length)
{
	BlockRequest request{.file = file.GetFileHash(), .blocks = {}};
	for (uint64_t i = 0; i < count; ++i) {
		// Both ends of a range belong to it, hence the -1: with a length of 10,000 the third block
		// is {2, 10001}. A length of 0 would put the end before the start.
		request.blocks.push_back({i, i + length - 1});
	}
	return request;
}

/// Whether he has used up his share of our time.
bool MustWait(const SharingDaemon& daemon, CAccounts::Kind kind, const ScriptedDownloader& peer)
{
	// The pause is looked up by kind and by the peer's destination. It is measured in real time,
	// so moving node.now does not change the moment passed in here.
	return daemon.peer.node.network.accounts->GetPause(kind, peer.GetDest(), platform::MonotonicNow()) >
	       std::chrono::milliseconds(0);
}

} // namespace

TEST(Uploads, APeerGetsTheBytesThatHeAsksFor)
{
	SharingDaemon daemon;
	const std::string content = Text(200'000);
	const CKnownFile& archive = daemon.Share("song.zip", content);
	ScriptedDownloader peer(daemon, 7);
	peer.Ask(OP_SETREQFILEID, archive);
	EXPECT_EQ(peer.WaitFor(OP_FILESTATUS).size(), 24U);
	peer.GetSlot(archive);

	// The end is inclusive: 25,099 - 100 + 1 = 25,000 bytes, which arrive as two messages of
	// 12,500.
	peer.AskForBlock(archive, {100, 25'099});
	std::string received;
	while (received.size() < 25'000) {
		const std::string message = peer.WaitFor(OP_SENDINGPART);
		CMemFile in(AsBytes(message));
		const PlainData data = ReadPlainData(in);
		// The parts have to come in order without gaps, at 100 and then at 12,600. A wrong start
		// ends the test, because the bytes are simply appended.
		ASSERT_EQ(data.start, 100 + received.size());
		EXPECT_EQ(data.bytes.size(), 12'500U);
		received.append(data.bytes.begin(), data.bytes.end());
	}
	EXPECT_EQ(received, content.substr(100, 25'000));

	// The extra "x" gives the file another hash and shifts the content by one, so its bytes 1 to
	// 184,320 are the first 184,320 of content.
	const CKnownFile& text = daemon.Share("song.txt", "x" + content);
	peer.AskForBlock(text, {1, 184'320}); // of another file, which is worth compressing
	std::string packed;
	// The real size is known only from the first message; 1 lets the loop begin.
	uint32_t packedSize = 1;
	while (packed.size() < packedSize) {
		const std::string message = peer.WaitFor(OP_COMPRESSEDPART);
		CMemFile in(AsBytes(message));
		const PackedData data = ReadPackedData(in);
		// Every message names the start of the whole block and not its own place in the packed
		// data, so the value stays 1 while the pieces are joined.
		ASSERT_EQ(data.blockStart, 1U);
		packedSize = data.packedSize;
		packed.append(data.bytes.begin(), data.bytes.end());
	}
	EXPECT_EQ(Unpack(packed, 184'320), content.substr(0, 184'320));
	// The slot was given for the archive. Asking for a block of another file is enough to make
	// that one the file being uploaded.
	EXPECT_EQ(peer.AtDaemon().Upload().GetUploadFile(), &text);
}

TEST(Uploads, NobodyReadsWhatHeMayNotHave)
{
	SharingDaemon daemon;
	const CKnownFile& file = daemon.Share("film.zip", std::string(600'000, 'x'));
	const CKnownFile& moving = daemon.Share("moving", "data");
	daemon.Queue().SuspendUpload(moving.GetFileHash());
	CKnownFile strange;
	strange.SetFileHash(CMD4Hash(AsBytes("0123456789ABCDEF").data()));
	ScriptedDownloader peer(daemon, 7);
	const EnabledCategory clients(LogCategory::Client);
	// Ranges include their end, so both bad ones miss by a single byte: {599990, 600000} wants
	// byte 600,000 of a file whose last one is 599,999, and {0, 552960} is 552,961 bytes long.
	for (const auto& [wanted, block, reason] :
	    std::vector<std::tuple<const CKnownFile*, ByteRange, std::string>>{
	        {&file, {600'000 - 10, 600'000}, "Asked for data up to 600001 beyond end of file (600000)"},
	        {&file, {0, 552'960}, "Client requested too large block (552961 > 552960)"},
	        {&strange, {0, 10}, "requested file not found"},
	        {&moving, {0, 3}, "requested file is being moved"},
	    }) {
		const CapturedLog log;
		daemon.peer.node.now += std::chrono::seconds(1);
		// The slot is for the good file in each round, so the refusal can come only from the block
		// request. As each refusal takes the slot away, every round has to get a new one.
		peer.GetSlot(file);
		peer.AskForBlock(*wanted, block);
		EXPECT_EQ(peer.WaitFor(OP_OUTOFPARTREQS), "") << reason;
		EXPECT_TRUE(log.Contains(reason)) << reason;
		EXPECT_FALSE(daemon.Queue().HasUploadSlot(peer.AtDaemon()));
	}
	EXPECT_EQ(peer.AtDaemon().Upload().GetTransferredUp(), 0U);
}

TEST(Uploads, ABadRequestDoesNotCostWhatWasAskedForBefore)
{
	SharingDaemon daemon;
	// The file is exactly one block of the largest size, so the first request covers all of it,
	// and the second, one byte longer, is refused.
	const CKnownFile& file = daemon.Share("film.zip", std::string(UploadSession::MAX_BLOCK_SIZE, 'x'));
	ScriptedDownloader peer(daemon, 7);
	peer.GetSlot(file);
	UploadBandwidthThrottler& throttler = *daemon.peer.node.network.throttler;
	throttler.EndThread(); // nothing leaves
	const CUpDownClient& client = peer.AtDaemon();
	peer.AskForBlock(file, {0, UploadSession::MAX_BLOCK_SIZE - 1});
	peer.AskForBlock(file, {0, UploadSession::MAX_BLOCK_SIZE});
	// Waits until the socket has been given the good block. With the throttler stopped it stays
	// there, which is the state in which the bad request must not do harm.
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return !client.GetSocket()->NeedsFileData(); }));
	// The condition must not come true within 50 ms: as long as the good block has not left, the
	// refusal may not take the slot.
	EXPECT_FALSE(daemon.i2p.loop.RunUntil(
	    [&] { return !daemon.Queue().HasUploadSlot(client); }, std::chrono::milliseconds(50)));
	throttler.StartThread();
	// "nothing" stands for a message that did not come. The data has to arrive although the slot
	// is ended afterwards because of the second request.
	EXPECT_NE(peer.WaitFor(OP_SENDINGPART), "nothing");
	EXPECT_EQ(peer.WaitFor(OP_OUTOFPARTREQS), "");
}

TEST(Uploads, AChangedFileIsHashedAgainInsteadOfSent)
{
	SharingDaemon daemon;
	daemon.Share("song", "la");
	ScriptedDownloader peer(daemon, 7);
	// Looks the file up by name each time, since hashing again replaces the entry; a reference
	// taken at the start would still mean the old content.
	const auto getSlot = [&] {
		daemon.peer.node.now += std::chrono::seconds(1);
		peer.GetSlot(*daemon.Find("song"));
	};
	const auto changeAndAsk = [&](const std::string& content, std::chrono::hours age) {
		// The new content is written beside the shared file and renamed over it, so the path
		// changes from old to new in one step. The ages of one and two hours keep the dates apart,
		// which matters for "do re" and "mi fa": both have five bytes, so the size does not tell
		// them apart.
		const std::filesystem::path song = daemon.Write("new song", content);
		last_write_time(song, last_write_time(song) - age);
		rename(song, daemon.settings.File("Shared/song"));
		peer.AskForBlock(*daemon.Find("song"), {0, 0});
		EXPECT_EQ(peer.WaitFor(OP_OUTOFPARTREQS), "");
		// Hashing goes on in the loop. The next getSlot dereferences what Find returns, so the
		// file has to be listed again before this returns.
		EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return daemon.Find("song") != nullptr; }));
	};
	getSlot();
	changeAndAsk("do re", std::chrono::hours(1));
	getSlot();
	peer.AskForBlock(*daemon.Find("song"), {0, 1});
	// Only the end is compared, because the data follows a header in the message.
	EXPECT_TRUE(peer.WaitFor(OP_SENDINGPART).ends_with("do"));
	changeAndAsk("mi fa", std::chrono::hours(2)); // while it is open
}

TEST(Uploads, AFileThatHasChangedUnderItsOldDateIsHashedAgain)
{
	SharingDaemon daemon;
	const CKnownFile& old = daemon.Share("song", "la");
	ScriptedDownloader peer(daemon, 7);
	peer.GetSlot(old);
	const std::filesystem::path song = daemon.settings.File("Shared/song");
	const auto date = last_write_time(song);
	WriteWholeFile(song, "lo"); // a program that changes titles leaves size and date as they are
	// Size and write time now equal those of the hashed file. On POSIX systems the change time of
	// the inode still differs, as setting the write time back cannot restore it.
	last_write_time(song, date);
	peer.AskForBlock(old, {0, 0});
	// Comparing addresses is what shows the new hashing: the name alone would also be found if the
	// old entry had stayed.
	EXPECT_TRUE(daemon.i2p.loop.RunUntil(
	    [&] { return daemon.Find("song") != nullptr && daemon.Find("song") != &old; }));
}

TEST(Uploads, AFileOnADiskWithoutSteadyTimesIsHashedAgainOnlyOnce)
{
	SharingDaemon daemon;
	const CKnownFile& file = daemon.Share("song", "la");
	ScriptedDownloader peer(daemon, 7);
	peer.GetSlot(file);
	const EnabledCategory files(LogCategory::KnownFiles);
	for (const bool isFirst : {true, false}) {
		const CapturedLog log;
		// Changing the permissions alters the state of the file on disk but neither its bytes, its
		// size nor its write time. The first such change leads to a new hashing, the second does
		// not, and the peer gets his byte both times.
		const auto mode = isFirst ? std::filesystem::perms::owner_read : std::filesystem::perms::owner_all;
		std::filesystem::permissions(daemon.settings.File("Shared/song"), mode);
		peer.AskForBlock(file, isFirst ? ByteRange{0, 0} : ByteRange{1, 1});
		EXPECT_NE(peer.WaitFor(OP_SENDINGPART), "nothing");
		EXPECT_EQ(log.Contains("Hashing new unknown shared file 'song'"), isFirst);
		// The first round ends only when the hashing has found that the content is known. Without
		// that wait, the second round could run while the file is still being checked.
		EXPECT_TRUE(
		    !isFirst || daemon.i2p.loop.RunUntil([&] { return log.Contains("already on the list"); }));
	}
}

TEST(Uploads, AFileThatTheUserRenamesMeanwhileIsNotHashedAgain)
{
	constexpr uint64_t BLOCK = UploadSession::MAX_BLOCK_SIZE;
	SharingDaemon daemon;
	CKnownFile& file = daemon.Share("film.zip", std::string(2 * BLOCK, 'x'));
	ScriptedDownloader peer(daemon, 7);
	peer.GetSlot(file);
	UploadBandwidthThrottler& throttler = *daemon.peer.node.network.throttler;
	throttler.EndThread(); // nothing leaves: the second block is read and waits
	peer.AskForBlock(file, {0, BLOCK - 1});
	// The second block begins right behind the first. The condition of the run that follows is
	// never true, so it just gives the loop 200 ms to read both.
	peer.AskForBlock(file, {BLOCK, 2 * BLOCK - 1});
	(void)daemon.i2p.loop.RunUntil([] { return false; }, std::chrono::milliseconds(200));
	const EnabledCategory files(LogCategory::KnownFiles);
	// Captured from just before the renaming, so that a hashing under the new name could not be
	// missed.
	const CapturedLog log;
	EXPECT_TRUE(daemon.peer.transfers.sharedfiles->RenameFile(file, CPath("movie.zip")));
	throttler.StartThread();
	// Two whole blocks count as transferred only when the one that was waiting during the renaming
	// has left too. The log is examined after that, when a late check of the file would have
	// shown.
	EXPECT_TRUE(
	    daemon.i2p.loop.RunUntil([&] { return file.GetStatistic().GetSession().transferred == 2 * BLOCK; }));
	EXPECT_FALSE(log.Contains("Hashing new unknown shared file 'movie.zip'"));
}

TEST(Uploads, WhoeverWantsAFileThatHasGoneGetsTheNextOneAtOnce)
{
	SharingDaemon daemon;
	const CKnownFile& song = daemon.Share("song", "la");
	const CKnownFile& film = daemon.Share("film", "frames");
	ScriptedDownloader peer(daemon, 7);
	peer.GetSlot(song);
	std::filesystem::remove(daemon.settings.File("Shared/song"));
	peer.AskForBlock(song, {0, 0});
	// Two messages are due: the slot ends, and the peer learns by hash which file is gone, so that
	// he stops asking for it.
	EXPECT_EQ(peer.WaitFor(OP_OUTOFPARTREQS), "");
	EXPECT_EQ(peer.WaitFor(OP_FILEREQANSNOFIL), AsCharacters({song.GetFileHash().GetHash(), MD4HASH_LENGTH}));
	daemon.peer.node.now += std::chrono::seconds(1);
	// One second later he must get a slot for another file; a missing file that was not his fault
	// brings no longer wait.
	peer.GetSlot(film);
}

TEST(Uploads, ASlotThatTakesAMomentHoldsUpNoOther)
{
	SharingDaemon daemon;
	const CKnownFile& song = daemon.Share("song", "la");
	ScriptedDownloader peer(daemon, 7);
	// node.now stands still during all ten rounds, so a slot may not depend on time having passed
	// since the last one.
	for (uint64_t picture = 0; picture < 10; ++picture) { // in no time
		peer.GetSlot(song);
		peer.AskForBlock(song, {0, 0});
		EXPECT_NE(peer.WaitFor(OP_SENDINGPART), "nothing");
		peer.Send(CPacket(OP_CANCELTRANSFER, 0, OP_EDONKEYPROT));
		// The daemon must have taken the slot back before the next round, or GetSlot would meet
		// the old one.
		EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return !daemon.Queue().HasUploadSlot(peer.AtDaemon()); }));
	}
}

TEST(Uploads, AFileThatGetsAnotherNameWhileItIsReadStillArrives)
{
	SharingDaemon daemon;
	CKnownFile& file = daemon.Share("song", "la");
	ScriptedDownloader peer(daemon, 7);
	peer.GetSlot(file);
	const std::string folder = daemon.settings.File("Shared/");
	std::filesystem::rename(folder + "song", folder + "tune");
	// Handed over directly instead of through the network, so the test does not run the loop
	// between the request and the new name. On disk the file is already called "tune" while the
	// daemon still knows it as "song".
	peer.AtDaemon().Upload().AddReqBlocks({.file = file.GetFileHash(), .blocks = {{0, 1}}});
	file.SetFileName(CPath("tune"));
	EXPECT_TRUE(peer.WaitFor(OP_SENDINGPART).ends_with("la"));
}

TEST(Uploads, AFileThatIsBeingMovedIsWaitedFor)
{
	SharingDaemon daemon;
	const CKnownFile& file = daemon.Share("film", "frames");
	ScriptedDownloader peer(daemon, 7);
	// While uploads of the file are suspended, a request is neither accepted nor refused: the peer
	// gets a place in the queue, and his slot after ResumeUpload.
	daemon.Queue().SuspendUpload(file.GetFileHash());
	peer.Ask(OP_STARTUPLOADREQ, file);
	EXPECT_EQ(peer.WaitFor(OP_QUEUERANKING).size(), 12U);
	daemon.Queue().ResumeUpload(file.GetFileHash());
	daemon.peer.node.now += std::chrono::seconds(1);
	EXPECT_EQ(peer.WaitFor(OP_ACCEPTUPLOADREQ), "");
	daemon.Queue().SuspendUpload(file.GetFileHash());
	EXPECT_EQ(peer.WaitFor(OP_OUTOFPARTREQS), ""); // or he would wait for data
	// Suspending in the middle of a slot puts him back in the queue instead of dropping him, so he
	// need not ask again.
	EXPECT_TRUE(daemon.Queue().IsOnUploadQueue(peer.AtDaemon()));
}

TEST(Uploads, ADownloadGivesWhatItHas)
{
	SharingDaemon daemon;
	const TempDir temp;
	CPreferences::TempDir = CPath(wxString::FromUTF8(temp.Path().string()));
	CDownloadQueue& downloads = *daemon.peer.transfers.downloadqueue;
	// One byte more than a part makes two parts, the second of a single byte. Only the first is
	// supplied below, so the file can be shared but stays incomplete.
	const SharedContent content(PARTSIZE + 1);
	ASSERT_TRUE(downloads.AddLink(content.Link()));
	CPartFile& file = *downloads.GetFileByID(content.hash);
	const CClientRef source = MakeClient(daemon.peer.transfers, CI2PAddress());
	file.BufferReceivedData(0, AsBytes(content.bytes).first(PARTSIZE), *source, PARTSIZE);
	// Process has to be called again and again with a later time until the first part is accepted;
	// only then does the list of shared files know the download.
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] {
		daemon.peer.node.now += std::chrono::milliseconds(300);
		downloads.Process(daemon.peer.transfers.Now());
		return daemon.peer.transfers.sharedfiles->GetFileByID(content.hash) != nullptr;
	}));

	ScriptedDownloader peer(daemon, 7);
	const auto ask = [&](const ByteRange& block) {
		daemon.peer.node.now += std::chrono::seconds(1);
		peer.GetSlot(file);
		peer.AskForBlock(file, block);
	};
	// 104 - 5 + 1 = 100 bytes, which are the last 100 of the message.
	ask({5, 104});
	const std::string message = peer.WaitFor(OP_SENDINGPART);
	EXPECT_EQ(message.substr(message.size() - 100), content.bytes.substr(5, 100));

	const CapturedLog log;
	const EnabledCategory clients(LogCategory::Client);
	// The first of these two bytes is the last of the complete part, the second belongs to the
	// missing one. A block that is only partly there is refused as a whole.
	peer.AskForBlock(file, {PARTSIZE - 1, PARTSIZE});
	EXPECT_TRUE(daemon.i2p.loop.RunUntil(
	    [&] { return log.Contains("Asked for incomplete block (9727999 - 9728000)"); }));
	// The daemon still counts the first part as complete, but the disk now ends after 1,000 bytes,
	// so reading 2,000 to 2,999 must fail at the file itself.
	std::filesystem::resize_file(temp.File("001.part"), 1'000);
	ask({2'000, 2'999});
	EXPECT_TRUE(
	    daemon.i2p.loop.RunUntil([&] { return log.Contains("Failed to read from requested partfile"); }));
	EXPECT_EQ(peer.WaitFor(OP_FILEREQANSNOFIL), AsCharacters({content.hash.GetHash(), MD4HASH_LENGTH}))
	    << "he waits for it, and asks for no other file";
}

TEST(Uploads, ADownloadThatWasDeletedAfterItsEndIsNotOfferedAnyMore)
{
	SharingDaemon daemon;
	const TempDir temp;
	CPreferences::TempDir = CPath(wxString::FromUTF8(temp.Path().string()));
	CPreferences::IncomingDir = CPath(wxString::FromUTF8(daemon.settings.File("Incoming")));
	CDownloadQueue& downloads = *daemon.peer.transfers.downloadqueue;
	const SharedContent content(PARTSIZE + 1);
	ASSERT_TRUE(downloads.AddLink(content.Link()));
	CPartFile& file = *downloads.GetFileByID(content.hash);
	const CClientRef source = MakeClient(daemon.peer.transfers, CI2PAddress());
	file.BufferReceivedData(0, AsBytes(content.bytes), *source, PARTSIZE + 1);
	// With both parts supplied the download finishes while the loop runs; it is over when the
	// object no longer calls itself a part file.
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] {
		daemon.peer.node.now += std::chrono::milliseconds(300);
		downloads.Process(daemon.peer.transfers.Now());
		return !file.IsPartFile();
	}));
	// Succeeds only if the finished file has reached the incoming folder, so it checks the move as
	// well as deleting the file.
	ASSERT_TRUE(std::filesystem::remove(daemon.settings.File("Incoming/Some file.bin")));
	daemon.peer.transfers.sharedfiles->Reload();
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return daemon.peer.transfers.sharedfiles->GetCount() == 0; }));

	ScriptedDownloader peer(daemon, 7);
	// The object outlives its place in the shared list, and the daemon must not answer from it.
	// The second question is there to mark the end: its refusal shows that the first has been
	// dealt with, and no hash set may have come before it.
	peer.Ask(OP_HASHSETREQUEST, file);
	peer.Ask(OP_SETREQFILEID, file);
	EXPECT_EQ(peer.CountUntil(OP_HASHSETANSWER, OP_FILEREQANSNOFIL), 0U);
}

TEST(Uploads, WhoeverHasGoneKeepsNoSlotFromTheNext)
{
	// The peer may go in two ways: his stream stays open with nobody behind it, or the daemon
	// notices the end and has no socket for him.
	for (const bool isStreamOpen : {true, false}) {
		SharingDaemon daemon;
		CPreferences::MaxUpload = 1; // two slots
		const CKnownFile& file = daemon.Share("song", "data");
		std::deque<ScriptedDownloader> peers;
		// The first two get the slots, the third and fourth wait in that order. All of them ask
		// for a block, which sets the time of the last request.
		for (uint8_t i = 1; i <= 4; ++i) {
			peers.emplace_back(daemon, i).Ask(OP_STARTUPLOADREQ, file);
			EXPECT_NE(peers.back().WaitFor(i <= 2 ? OP_ACCEPTUPLOADREQ : OP_QUEUERANKING), "nothing");
			peers.back().AskForBlock(file, {0, 0});
			daemon.peer.node.now += std::chrono::seconds(1);
		}
		// The reference keeps the client alive after its connection has gone, so its state can
		// still be examined.
		const CClientRef gone = peers[2].AtDaemon().GetRef();
		const std::chrono::milliseconds lastRequest = gone->Upload().GetLastUpRequest();
		if (isStreamOpen) {
			peers[2].Vanish();
		} else {
			peers[2].Disconnect();
			ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return gone->GetSocket() == nullptr; }));
		}
		peers[0].Send(CPacket(OP_CANCELTRANSFER, 0, OP_EDONKEYPROT));
		// The third is next in line and gets the free slot although he is no longer there.
		ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return daemon.Queue().HasUploadSlot(*gone); }));
		// The fourth must be accepted after 11 seconds, well before the 121 seconds after which
		// the slot of the missing peer has to be gone.
		daemon.peer.node.now += std::chrono::seconds(11);
		EXPECT_EQ(peers[3].WaitFor(OP_ACCEPTUPLOADREQ), "");
		peers[3].AskForBlock(file, {0, 0});
		EXPECT_NE(peers[3].WaitFor(OP_SENDINGPART), "nothing");

		daemon.peer.node.now += std::chrono::seconds(121);
		ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return !daemon.Queue().HasUploadSlot(*gone); }));
		// Neither getting nor losing a slot may count as a request.
		EXPECT_EQ(gone->Upload().GetLastUpRequest(), lastRequest) << "he has asked for nothing since";
	}
}

TEST(Uploads, ASlowPeerKeepsHisSlotUntilEverythingHasReachedHim)
{
	constexpr uint64_t BLOCK = UploadSession::MAX_BLOCK_SIZE;
	constexpr uint64_t BLOCKS = 60; // more than the system keeps for a stream
	SharingDaemon daemon;
	const CKnownFile& file = daemon.Share("film.zip", std::string(BLOCKS * BLOCK, 'x'));
	ScriptedDownloader peer(daemon, 7);
	peer.GetSlot(file);
	// Slowed down only after the slot was given, so that the greeting and the request do not
	// suffer from it.
	daemon.i2p.router.SetFaults({.bytesPerSecond = 5'000});
	for (uint64_t i = 0; i < BLOCKS; ++i) {
		peer.AskForBlock(file, {i * BLOCK, (i + 1) * BLOCK - 1});
	}
	const CUpDownClient& client = peer.AtDaemon();
	uint64_t sent = 0;
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] {
		daemon.i2p.loop.RunFor(std::chrono::milliseconds(100));
		daemon.Queue().Process(daemon.peer.transfers.Now());
		return std::exchange(sent, client.Upload().GetTransferredUp()) == sent && sent > 0;
	}));
	// Four minutes are well over the 121 seconds after which an unused slot is lost in other
	// tests. This one is kept, because data already handed to the stream is still on its way to
	// the peer.
	daemon.peer.node.now += std::chrono::minutes(4);
	daemon.Queue().Process(daemon.peer.transfers.Now());
	EXPECT_TRUE(daemon.Queue().HasUploadSlot(client));
}

TEST(Uploads, WhoeverTakesNothingLosesHisSlot)
{
	SharingDaemon daemon;
	// Ten bytes beyond one block leave room for ten different blocks of full size: the last begins
	// at 9 and ends one byte before the last of the file.
	const CKnownFile& file = daemon.Share("film.zip", std::string(UploadSession::MAX_BLOCK_SIZE + 10, 'x'));
	ScriptedDownloader peer(daemon, 7);
	peer.GetSlot(file);
	daemon.peer.node.network.throttler->EndThread(); // nothing leaves
	for (uint64_t start = 0; start < 10; ++start) {
		peer.AskForBlock(file, {start, start + UploadSession::MAX_BLOCK_SIZE - 1});
	}
	const CUpDownClient& client = peer.AtDaemon();
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return !client.GetSocket()->NeedsFileData(); }));
	// Every look at the condition moves the clock by a minute, so the slot ages until the daemon
	// takes it back, however long the requests need to arrive.
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] {
		daemon.peer.node.now += std::chrono::minutes(1); // some of his questions may still be under way
		return !daemon.Queue().HasUploadSlot(client);
	}));
}

TEST(Uploads, TwoWhoTakeNextToNothingDoNotKeepOthersFromTheLine)
{
	SharingDaemon daemon;
	CPreferences::MaxUpload = 1; // two slots
	const CKnownFile& file = daemon.Share("film.zip", std::string(30'000, 'x'));
	std::deque<ScriptedDownloader> peers;
	for (uint8_t i = 1; i <= 3; ++i) {
		peers.emplace_back(daemon, i).Ask(OP_STARTUPLOADREQ, file);
		EXPECT_NE(peers.back().WaitFor(i <= 2 ? OP_ACCEPTUPLOADREQ : OP_QUEUERANKING), "nothing");
		daemon.peer.node.now += std::chrono::seconds(1);
	}
	for (ScriptedDownloader& greedy : {std::ref(peers[0]), std::ref(peers[1])}) {
		// Each takes 1,000 bytes and then asks for nothing more, so having received something does
		// not make a slot secure.
		greedy.AskForBlock(file, {0, 999});
		EXPECT_NE(greedy.WaitFor(OP_SENDINGPART), "nothing");
	}
	daemon.peer.node.now += std::chrono::seconds(50);
	daemon.Queue().Process(daemon.peer.transfers.Now());
	EXPECT_FALSE(daemon.Queue().HasUploadSlot(peers[2].AtDaemon())) << "they may still be slow to begin";
	// 50 + 11 = 61 seconds after their blocks, the two have to make room; after 50 the third was
	// still waiting.
	daemon.peer.node.now += std::chrono::seconds(11);
	EXPECT_EQ(peers[2].WaitFor(OP_ACCEPTUPLOADREQ), "");
}

TEST(Uploads, ManyWhoTakeNextToNothingDoNotKeepTheirSlotsFromOthers)
{
	constexpr uint8_t GREEDY = 8;
	SharingDaemon daemon;
	CPreferences::MaxUpload = 1; // two slots
	const CKnownFile& file = daemon.Share("film.zip", std::string(30'000, 'x'));
	std::deque<ScriptedDownloader> peers;
	// Nine peers, with the honest one last. Waiting until each request has been read fixes their
	// order in the queue.
	for (uint8_t i = 0; i <= GREEDY; ++i) {
		peers.emplace_back(daemon, i + 1).Ask(OP_STARTUPLOADREQ, file);
		peers.back().WaitUntilRead();
		daemon.peer.node.now += std::chrono::seconds(1);
	}
	const CUpDownClient& honest = peers.back().AtDaemon();
	int seconds = 0;
	for (; !daemon.Queue().HasUploadSlot(honest) && seconds < 3'600; ++seconds) {
		for (uint8_t i = 0; i < GREEDY; ++i) {
			const UploadSession* slot = peers[i].AtDaemon().Upload().GetSession();
			// Asks only while nothing has been sent in this slot, so each greedy peer takes 1,000
			// bytes once per slot. Without a slot there is no session.
			if (slot != nullptr && slot->GetSentBytes() == 0) {
				peers[i].AskForBlock(file, {0, 999});
				EXPECT_NE(peers[i].WaitFor(OP_SENDINGPART), "nothing");
			}
		}
		daemon.peer.node.now += std::chrono::seconds(1);
		daemon.Queue().Process(daemon.peer.transfers.Now());
		daemon.i2p.loop.RunPending();
	}
	// Eight greedy peers in two slots make four turns. At the roughly one minute per turn of the
	// test before, that is about 240 seconds. The cap of 3,600 in the loop lets a failure end with
	// a number.
	EXPECT_LT(seconds, 300);
}

TEST(Uploads, AStrangersQuestionsLeaveMostOfTheLineToFileData)
{
	SharingDaemon daemon;
	HashedFile hashed = SmallFile("film.iso", 9, 0x01020304, 4'000'000'000);
	// 4,000,000,000 / 9,728,000 is 411, plus one for the rest: 412 hashes of 16 bytes, 6,592 in
	// all. The film needs no data on disk, since only its hashes are asked for.
	hashed.partHashes.assign(hashed.size / PARTSIZE + 1, HashOf(1));
	CKnownFile film(hashed);
	daemon.peer.transfers.sharedfiles->SafeAddKnownFile(film);
	const CKnownFile& song = daemon.Share("song.zip", std::string(400'000, 'x'));
	daemon.peer.node.network.throttler->SetLimit(200'000);
	ScriptedDownloader stranger(daemon, 1);
	ScriptedDownloader honest(daemon, 2);
	for (int i = 0; i < 2'000; ++i) {
		stranger.Ask(OP_HASHSETREQUEST, film); // 22 bytes, for 6,600
	}
	honest.GetSlot(song);
	const std::size_t before = stranger.CountReceivedBytes();
	honest.AskForBlock(song, {0, 399'999});
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return honest.CountReceivedBytes() > 400'000; }));
	EXPECT_GT(before, 0U);
	// 2,000 answers would be about 13 MB. While the honest peer gets his 400,000 bytes, the
	// stranger may receive less than 250,000 of them. The check of before makes sure that he was
	// being answered at all.
	EXPECT_LT(stranger.CountReceivedBytes() - before, 250'000U);
	// The list was given a local object that is destroyed before the daemon, so it has to be taken
	// out first.
	daemon.peer.transfers.sharedfiles->RemoveFile(film);
}

TEST(Uploads, ThousandsCannotAskForDearRecoveryDataBeforeItHasCostTheFirstOneAnything)
{
	SharingDaemon daemon;
	HashedFile hashed = SmallFile("film.iso", 9, 0x01020304, 50'000'000'000);
	hashed.aichRoot = CAICHHash();
	CKnownFile film(hashed);
	daemon.peer.transfers.sharedfiles->SafeAddKnownFile(film);
	ScriptedDownloader first(daemon, 1);
	const ScriptedDownloader second(daemon, 2);
	CMemFile question;
	question.WriteHash(film.GetFileHash());
	question.WriteUInt64(0);
	hashed.aichRoot->Write(question);
	// Writing leaves the position at the end; the handler has to read from the start.
	question.Rewind();
	OnAICHRequest(first.AtDaemon(), question);
	// Only the first has asked, yet the second has to wait: the expected cost is charged at once
	// and holds back others too, not just the one who caused it.
	EXPECT_TRUE(MustWait(daemon, CAccounts::Kind::Stream, second));
	daemon.peer.transfers.sharedfiles->RemoveFile(film);
}

TEST(Uploads, WhoHasBlocksReadAndGivesTheSlotBackEachTimeHasToWait)
{
	constexpr std::size_t FILES = 20;
	SharingDaemon daemon;
	for (std::size_t i = 0; i < FILES; ++i) {
		// Each file holds its own number, which gives it a hash of its own and at least the one
		// byte that is asked for below.
		daemon.Write("song " + std::to_string(i), std::to_string(i));
	}
	CSharedFileList& shared = *daemon.peer.transfers.sharedfiles;
	shared.Reload();
	ASSERT_TRUE(daemon.i2p.loop.RunUntil([&] { return shared.CopyFileList().size() == FILES; }));
	const ScriptedDownloader peer(daemon, 1);
	CUpDownClient& client = peer.AtDaemon();
	for (CKnownFile* file : shared.CopyFileList()) {
		// The slot is given back as soon as a block has been ordered, without the loop running in
		// between. The work of reading must still be charged, or taking a new slot each time would
		// make it free.
		client.Upload().SetUploadFileID(file);
		daemon.Queue().AddClientToQueue(client);
		ASSERT_TRUE(daemon.Queue().HasUploadSlot(client));
		client.Upload().GetSession()->AddBlocks(
		    {.file = file->GetFileHash(), .blocks = {{.start = 0, .end = 0}}}, daemon.peer.transfers.Now());
		daemon.Queue().RemoveFromUploadQueue(client);
	}
	EXPECT_TRUE(MustWait(daemon, CAccounts::Kind::Stream, peer));
}

TEST(Uploads, WhoHasHundredsOfBlocksReadThatGoOutAtOnceHasToWaitAndWhoTakesLongOnesHasNot)
{
	SharingDaemon daemon;
	const std::string data(20'000, 'x');
	const CKnownFile& film = daemon.Share("film.zip", data);
	// The tail makes the hash differ from that of the film, whose 20,000 bytes are the same.
	const CKnownFile& disk = daemon.Share("disk.img", data + "packs well");
	// Takes a new peer number for each case, so that no pause from an earlier one is counted.
	// Returns true as soon as a pause is seen, and false if all blocks have been read ahead and
	// sent without one.
	const auto mustWaitFor = [&](const CKnownFile& file, uint8_t number, uint64_t length) {
		ScriptedDownloader peer(daemon, number);
		peer.GetSlot(file);
		UploadSide& upload = peer.AtDaemon().Upload();
		upload.AddReqBlocks(OverlappingBlocks(file, UploadSession::MAX_WAITING_BLOCKS, length));
		bool mustWait = false;
		EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] {
			mustWait = MustWait(daemon, CAccounts::Kind::Chosen, peer);
			return mustWait || !upload.GetSession()->HasReadAhead();
		}));
		return mustWait;
	};
	EXPECT_FALSE(mustWaitFor(film, 1, 10'000));
	// On a busy machine each pause may be too short to be seen here; together they take their time.
	const auto isHeldBack = [&](const CKnownFile& file, uint8_t number, uint64_t length) {
		const std::chrono::milliseconds start = platform::MonotonicNow();
		return mustWaitFor(file, number, length) ||
		       platform::MonotonicNow() - start > std::chrono::seconds(3);
	};
	// Single bytes cost a reading each and bring next to nothing to send. Long blocks of the disk
	// image are costly in another way: they are packed first and shrink to very little.
	EXPECT_TRUE(isHeldBack(film, 2, 1));
	EXPECT_TRUE(isHeldBack(disk, 3, 10'000));
}

TEST(Uploads, WhoWantsHundredsOfSingleBytesIsNotHeldUpByTheLimit)
{
	SharingDaemon daemon;
	const CKnownFile& film = daemon.Share("film.zip", std::string(20'000, 'x'));
	ScriptedDownloader peer(daemon, 7);
	peer.GetSlot(film);
	UploadSide& upload = peer.AtDaemon().Upload();
	upload.AddReqBlocks(OverlappingBlocks(film, UploadSession::MAX_WAITING_BLOCKS, 1));
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return !upload.GetSession()->HasReadAhead(); }));
	// Asks about a moment two minutes ahead: once all the blocks have gone out, nothing but his
	// own silence is left, so the slot counts as unused by then.
	EXPECT_FALSE(upload.GetSession()->IsInUse(daemon.peer.transfers.Now() + std::chrono::minutes(2)));
}

TEST(Uploads, WhoWaitsForTheEndOfAFileIsHeldUpByTheLimit)
{
	SharingDaemon daemon;
	const CKnownFile& song = daemon.Share("song.zip", std::string(50'000, 'x'));
	// At 2,000 bytes per second the 50,000 take about 25 seconds, so most of the block is still
	// held back when the first bytes have gone.
	daemon.peer.node.network.throttler->SetLimit(2'000);
	ScriptedDownloader peer(daemon, 7);
	peer.GetSlot(song);
	peer.AskForBlock(song, {0, 49'999});
	const UploadSession& session = *peer.AtDaemon().Upload().GetSession();
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return session.GetSentBytes() > 0; }));
	// The same question as in the test before, with the opposite answer: here it is the limit that
	// delays the data, which must not be counted against the peer.
	EXPECT_TRUE(session.IsInUse(daemon.peer.transfers.Now() + std::chrono::minutes(2)));
}

TEST(Uploads, WhoDoesNotUseHisSlotGetsAnotherOneWhenHeAsks)
{
	SharingDaemon daemon;
	const CKnownFile& file = daemon.Share("song", "data");
	ScriptedDownloader peer(daemon, 7);
	peer.GetSlot(file);
	daemon.peer.node.now += std::chrono::seconds(121);
	EXPECT_EQ(peer.WaitFor(OP_OUTOFPARTREQS), "");
	// Ten more minutes show that the slot does not come back by itself; only a new request brings
	// one.
	for (int minute = 0; minute < 10; ++minute) {
		daemon.peer.node.now += std::chrono::minutes(1);
		daemon.Queue().Process(daemon.peer.transfers.Now());
	}
	EXPECT_FALSE(daemon.Queue().HasUploadSlot(peer.AtDaemon()));
	peer.GetSlot(file);
}

TEST(Uploads, WhoseQuestionWaitsForOurDownloadLimitKeepsHisSlot)
{
	SharingDaemon daemon;
	ScriptedDownloader peer(daemon, 7);
	peer.GetSlot(daemon.Share("song", "data"));
	// The daemon reads nothing more from this peer, so a request of his could not be noticed. His
	// silence is then no reason to take the slot.
	peer.AtDaemon().GetSocket()->SetDownloadLimit(0); // he sends us a film meanwhile
	daemon.peer.node.now += std::chrono::minutes(4);
	daemon.Queue().Process(daemon.peer.transfers.Now());
	EXPECT_TRUE(daemon.Queue().HasUploadSlot(peer.AtDaemon()));
}

TEST(Uploads, WhoUsesHisCreditsElsewhereStillPaysForHisSlot)
{
	SharingDaemon daemon;
	const CKnownFile& file = daemon.Share("song", "data");
	ScriptedPeer home(daemon.i2p);
	ScriptedPeer elsewhere(daemon.i2p);
	const RSAIdentity identity{RSAIdentity::Create()};
	home.Introduce(daemon.peer, HashOf(5));
	home.Prove(daemon.peer, identity);
	CUpDownClient& client = *daemon.peer.transfers.clientlist->FindClientByDest(home.GetDest());
	// Kept here because the client is about to lose these credits, and the upload has to be found
	// on them at the end.
	const std::shared_ptr<CClientCredits> credits = client.GetCredits();
	ASSERT_NE(credits, nullptr);
	CMemFile wish;
	wish.WriteHash(file.GetFileHash());
	home.Send({wish, OP_EDONKEYPROT, OP_STARTUPLOADREQ});
	EXPECT_EQ(home.WaitFor(OP_ACCEPTUPLOADREQ), "");
	// The same user hash and the same key on a second connection: proving them there takes the
	// credits away from the first.
	elsewhere.Introduce(daemon.peer, HashOf(5));
	elsewhere.Prove(daemon.peer, identity);
	EXPECT_EQ(client.GetCredits(), nullptr);
	CMemFile info;
	WritePeldaInfo(info, {.userHash = HashOf(5), .nick = "Now without a key", .udpDest = {}});
	home.Send({info, OP_PELDAPROT, OP_PELDAINFO});
	home.WaitUntilRead();
	EXPECT_NE(client.GetCredits(), nullptr) << "others, which cost him nothing";
	home.Send(WriteBlockRequest({.file = file.GetFileHash(), .blocks = {{0, 3}}}, false));
	EXPECT_NE(home.WaitFor(OP_SENDINGPART), "nothing");
	// The bytes are charged to the credits with which the slot was obtained, not to the ones the
	// client holds now.
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return credits->GetUploadedTotal() > 0; }));
}

TEST(Uploads, WhoProvesOnlyDuringHisSlotThatHeHasGivenPaysForItToo)
{
	SharingDaemon daemon;
	const CKnownFile& file = daemon.Share("song", "data");
	ScriptedDownloader peer(daemon, 5);
	peer.GetSlot(file);
	CUpDownClient& client = peer.AtDaemon();
	ASSERT_NE(client.GetCredits(), nullptr) << "of somebody without a key";
	CMemFile info;
	WritePeldaInfo(info,
	    {.userHash = client.GetUserHash(), .nick = "Now with a key", .udpDest = {}, .hasIdentity = true});
	peer.Send({info, OP_PELDAPROT, OP_PELDAINFO});
	peer.Prove(daemon.peer, RSAIdentity(RSAIdentity::Create()));
	ASSERT_TRUE(client.IsIdentified());
	peer.AskForBlock(file, {0, 3});
	EXPECT_NE(peer.WaitFor(OP_SENDINGPART), "nothing");
	// Asks the client for its credits afresh each time, as the proof may have replaced those it
	// had when the slot began.
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return client.GetCredits()->GetUploadedTotal() > 0; }));
}

TEST(Uploads, NobodyCanQueueBlocksWithoutEnd)
{
	SharingDaemon daemon;
	const CKnownFile& file = daemon.Share("film.zip", std::string(500'000, 'x'));
	ScriptedDownloader peer(daemon, 7);
	peer.GetSlot(file);
	const CapturedLog log;
	const EnabledCategory messages(LogCategory::RemoteClientProtocol);
	// All blocks come in one call, before the loop can work any of them off, so exactly the three
	// beyond the limit are refused, with one line in the log for each.
	peer.AtDaemon().Upload().AddReqBlocks(
	    OverlappingBlocks(file, UploadSession::MAX_WAITING_BLOCKS + 3, 400'000));
	EXPECT_EQ(std::ranges::count_if(log.Lines(),
	              [](const std::string& line) { return line.ends_with("asks for too many blocks at once"); }),
	    3);
}

TEST(Uploads, SomebodyWhoCannotBeCalledHasAnotherOneAskForOurCall)
{
	SharingDaemon daemon;
	const CMD4Hash file = daemon.Share("song.txt", "la la la").GetFileHash();
	daemon.peer.node.network.own.kadId = CUInt128(1);
	ScriptedDownloader peer(daemon, 7);
	const EnabledCategory on(LogCategory::Client);
	const CapturedLog log;
	// Our number is 1, so with all bits turned round it ends in FE. The request of caller 5
	// carries that value, the one of caller 4 ends in FF and is meant for somebody else.
	for (const auto& [caller, idEnd] : {std::pair<uint8_t, uint8_t>{4, 0xFF}, {5, 0xFE}}) {
		CMemFile out;
		for (int i = 0; i < 16; ++i) { // all bits of our number in Kad turned round
			// The number goes out as four groups of four bytes with the lowest byte of each group
			// first, which puts the last byte of the number at index 12.
			out.WriteUInt8(i == 12 ? idEnd : 0xFF);
		}
		for (int i = 0; i < 16; ++i) {
			// Turns the bytes round within each group of four: 0 to 3 are taken as 3, 2, 1, 0 and
			// then 4 to 7 as 7, 6, 5, 4.
			out.WriteUInt8(file[i / 4 * 4 + 3 - i % 4]);
		}
		out.WriteAddress(CI2PAddress::FromBinary(CI2PAddress::Raw{caller}));
		peer.Send({out, OP_PELDAPROT, OP_CALLBACK});
	}
	peer.WaitUntilRead();
	EXPECT_TRUE(log.Contains("Trying to connect to 5"));
	// The request of caller 4 was sent first, so once the one of 5 has been acted on, it is not
	// merely late.
	EXPECT_FALSE(log.Contains("Trying to connect to 4"));
}
