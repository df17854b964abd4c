// Downloads of whole daemons, while all that can go wrong does.

#include <cstdlib>
#include <filesystem>
#include <optional>
#include <random>
#include <thread>

#include "daemon/core/FileSource.h"
#include "daemon/core/SteeredDaemon.h"
#include "daemon/files/PartMet.h"
#include "daemon/files/PartMetFiles.h"
#include "daemon/remote/RemoteClient.h"
#include "daemon/transfers/downloads/ScriptedSource.h"
#include "support/Patience.h"
#include "support/SmallDisk.h"

using namespace std::chrono_literals;

namespace {

/// A trial gets longer when somebody runs it by hand with ORVEX_ROUNDS in his environment.
unsigned GetRounds(unsigned usual)
{
	const char* rounds = std::getenv("ORVEX_ROUNDS");
	return rounds == nullptr ? usual : static_cast<unsigned>(std::stoul(rounds));
}

std::size_t CountIn(const std::string& text, const std::string& what)
{
	std::size_t count = 0;
	for (std::size_t at = text.find(what); at != text.npos; at = text.find(what, at + 1)) {
		++count;
	}
	return count;
}

/// A network, a daemon in it that downloads, and the remote control of its user.
struct BadConditions : testing::Test {
	// Not part of the set-up, because the nodes come from a source or another daemon that the test
	// must start first.
	void Start(const std::string& nodes, Values settings = {})
	{
		daemon.emplace(i2p.router.GetPort(), nodes, KadDaemon::Files(), std::move(settings));
	}
	/// The first of these files, as a remote control sees it.
	CECTag Ask(const KadDaemon& whom, ECOpCode list)
	{
		// Each question logs in anew, so it also works after the daemon was restarted.
		RemoteClient remote(i2p.loop, whom.GetRemotePort());
		EXPECT_EQ(remote.LogIn(PASSWORD_DIGEST).GetOpCode(), EC_OP_AUTH_OK);
		const CECPacket files = remote.Ask(list);
		return files.GetChildren().empty() ? CECTag() : files.GetChildren().front();
	}
	[[nodiscard]] CPath GetRecord() const
	{
		return CPath(wxString::FromUTF8(daemon->File("Temp/001.part.met")));
	}
	/// What the download lacks, as it is stored.
	[[nodiscard]] CGapList GetStoredGaps(uint64_t size) const
	{
		CGapList gaps;
		// Without a record the whole file counts as missing. With one, it starts as complete and
		// gets just the gaps that the record lists.
		gaps.Init(size, true);
		const std::string bytes = ReadWholeFile(GetRecord().GetNative());
		if (!bytes.empty()) {
			gaps.Init(size, false);
			const PartMet met = ReadPartMet(AsBytes(bytes));
			for (const ByteRange& gap : met.gaps.value()) {
				gaps.AddGap(gap.start, gap.end);
			}
		}
		return gaps;
	}
	/// All bytes that the stored state doesn't call missing are on the disk, and right.
	void ExpectTrueRecord(const std::string& content) const
	{
		std::string stored = ReadWholeFile(PartDataPath(GetRecord()).GetNative());
		// The data file may be shorter than the content. The zeros added here are harmless inside
		// a gap, while outside one they show up as wrong bytes unless the content has zeros there
		// too.
		stored.resize(content.size());
		for (const ByteRange& gap : GetStoredGaps(content.size())) {
			// Gaps are filled with the right bytes, so a difference that remains is a byte which
			// the record wrongly claims to have.
			stored.replace(gap.start, gap.GetLength(), content, gap.start, gap.GetLength());
		}
		EXPECT_TRUE(stored == content);
	}

	const FastDaemons fast;
	I2PNetwork i2p{{}, KIND_MANNERS};
	// Last, so the daemon goes before the network that it talks to.
	std::optional<KadDaemon> daemon;
};

/// The disk comes before all threads: else only the master of the machine may mount one.
struct DiskForDownloads {
	static constexpr std::size_t SIZE = 30'000'000;

	const TempDir place;
	// It is mounted on the directory above, so it must be declared after it and destroyed before
	// it.
	const SmallDisk disk{place.Path(), SIZE};
};

struct SmallDiskConditions : DiskForDownloads, BadConditions {};

/// He sends block after block, at least so many bytes. All that he is asked for must lie in the gaps.
void SendBlocks(ScriptedSource& giver, uint64_t bytes, const CGapList& gaps)
{
	for (uint64_t sent = 0; sent < bytes;) {
		const std::vector<ByteRange> blocks = giver.WaitForBlocks();
		ASSERT_FALSE(blocks.empty());
		for (const ByteRange& block : blocks) {
			const auto gap = gaps.From(block.start);
			ASSERT_TRUE(gap != gaps.end() && gap->start <= block.start && gap->end >= block.end);
		}
		// One block is sent for each list of requests, and then the next list is checked. The sum
		// may pass the wanted number of bytes by less than one block.
		giver.SendBlock(blocks.front());
		sent += blocks.front().GetLength();
	}
}

} // namespace

TEST_F(BadConditions, OneSourceLiesOneStallsOneVanishes)
{
	const SharedContent content(PARTSIZE);
	// A copy that is still right when the liar gives its hashes; it is spoilt later, when it is
	// known which blocks the daemon wants.
	SharedContent lie = content;
	FileSource good(i2p.router.GetPort(), {{"film", content.bytes}});
	Start(good.MakeNodes());
	daemon->WaitForLog("Connected to Kad (ok)");

	ScriptedSource liar(i2p, lie);
	ScriptedSource silent(i2p, content);
	ScriptedSource gone(i2p, content);
	liar.nick = "Liar";
	// The link carries the tree hash as well, by which the daemon can tell the bad block from the
	// good ones in a part.
	daemon->Add(LinkOf(content, "film", {liar.GetDest(), silent.GetDest(), gone.GetDest()},
	    "h=" + content.TreeHash().GetString().utf8_string() + "|"));
	for (ScriptedSource* source : {&liar, &silent, &gone}) {
		source->BeCalled();
		source->AnswerQuestions();
	}
	liar.SendHashSet(content.parts);
	for (ScriptedSource* source : {&liar, &silent, &gone}) {
		source->GiveSlot();
		const std::vector<ByteRange> blocks = source->WaitForBlocks();
		ASSERT_EQ(blocks.size(), 3U);
		if (source == &liar) {
			// One changed bit in the liar's first block is enough to make the hash of the whole
			// part wrong.
			lie.bytes[blocks.front().start + 100] ^= 1;
			for (const ByteRange& block : blocks) {
				liar.SendBlock(block);
				EXPECT_FALSE(liar.WaitForBlocks().empty());
			}
		} else {
			// The other two stop in the middle of their first block: one stays connected and
			// silent, the other hangs up below. Their blocks must be asked for elsewhere.
			source->SendBlock({blocks[0].start, blocks[0].start + 50'000});
		}
	}
	gone.Disconnect();
	// The good source is named just now, so that the three bad ones are the first to be asked.
	daemon->Add(LinkOf(content, "film", {good.GetStreamDest()}));
	daemon->WaitForLog("Finished downloading: film");

	EXPECT_TRUE(daemon->GetDownload("film") == content.bytes);
	EXPECT_NE(daemon->GetLog().WaitFor("Banned client ").find("'Liar'"), std::string::npos);
	const std::string log = daemon->GetLog().GetText();
	EXPECT_EQ(CountIn(log, "Banned client "), 1U);
	// All but one block is recovered: 9.28 MB less 9.10 MB leaves 0.18 MB, the block with the
	// changed bit. Banning once means that the silent and the vanished source are not punished.
	EXPECT_EQ(CountIn(log, "AICH successfully recovered 9.10 MB of 9.28 MB from part 0 for film"), 1U);
	daemon->End();
	good.End();
}

TEST_F(BadConditions, AKillCostsNothingThatWasStoredHoweverTheRecordLooks)
{
	const SharedContent content(PARTSIZE);
	KadDaemon node(i2p.router.GetPort(), "");
	node.WaitForLog("Kad started.");
	Start(MakeNodes(node.GetId(), node.GetDestination()));
	daemon->WaitForLog("Connected to Kad (ok)");
	ScriptedSource giver(i2p, content);
	const std::string link = LinkOf(content, "film", {giver.GetDest()});
	daemon->Add(link);
	giver.BeCalled();
	giver.AnswerQuestions();
	giver.SendHashSet(content.parts);
	giver.GiveSlot();
	SendBlocks(giver, 10 * ZQBLOCKSIZE, GetStoredGaps(PARTSIZE));
	const std::filesystem::path record = GetRecord().GetNative();
	// Two things must hold before the kill: more than four of the ten blocks are recorded, and the
	// backup equals the record, so that a start from either gives the same gaps.
	ASSERT_TRUE(i2p.loop.RunUntil([&] {
		return GetStoredGaps(PARTSIZE).GetGapSize() < PARTSIZE - 4 * ZQBLOCKSIZE &&
		       ReadWholeFile(record) == ReadWholeFile(record.string() + ".bak");
	}));
	daemon->Kill();
	const CGapList gaps = GetStoredGaps(PARTSIZE);

	const std::string whole = ReadWholeFile(record);
	// The record is intact, missing, cut off after 100 bytes, or as long as before but full of
	// zeros. In each case the download must come back with the same number of finished bytes.
	for (const std::string& damage :
	    {whole, std::string(), whole.substr(0, 100), std::string(whole.size(), '\0')}) {
		WriteWholeFile(record, damage);
		// The empty string stands for a record that is missing, not for an empty one.
		if (damage.empty()) {
			std::filesystem::remove(record);
		}
		daemon->StartAtOnce();
		EXPECT_TRUE(i2p.loop.RunUntil([&] { // a busy disk may tell it after the start
			const CECTag download = Ask(*daemon, EC_OP_GET_DLOAD_QUEUE);
			return download.GetTagByNameSafe(EC_TAG_PARTFILE_SIZE_DONE).GetInt() ==
			       PARTSIZE - gaps.GetGapSize();
		}));
		// Killed again, so that no orderly end writes a new record before the next damage.
		daemon->Kill();
	}

	daemon->Add(link);
	daemon->StartAtOnce();
	giver.BeCalled();
	giver.AnswerQuestions();
	// No hash set is sent this time, so the daemon must manage with the one it got before the
	// kill.
	giver.GiveSlot();
	// Each request must lie in the gaps noted after the first kill: a block that was stored and is
	// asked for again fails the test.
	SendBlocks(giver, gaps.GetGapSize(), gaps);
	EXPECT_EQ(giver.WaitFor(OP_CANCELTRANSFER), ""); // there is nothing left to ask for
	daemon->WaitForLog("Finished downloading: film");
	EXPECT_TRUE(daemon->GetDownload("film") == content.bytes);
	daemon->End();
	node.End();
}

TEST_F(BadConditions, EndsAndKillsAtAnyMomentNeitherLoseTheDownloadNorSpoilIt)
{
	const unsigned kills = GetRounds(1);
	// With one kill these are (1 + 4) * 1,000,000 = 5,000,000 bytes; each further round adds
	// another million. The upload limit of the source stretches the transfer as well.
	const SharedContent content((kills + 4) * std::size_t{1'000'000}); // it doesn't end before the last kill
	FileSource source(i2p.router.GetPort(), {{"film.zip", content.bytes}}, // which nobody compresses
	    Values{{"Pelda/MaxUpload", "500"}});
	const std::string link = LinkOf(content, "film.zip", {source.GetStreamDest()});
	Start(source.MakeNodes());
	daemon->Add(link);
	daemon->WaitForLog("Downloading film.zip");
	// The first kill must find a record on the disk, or there would be no download to preserve.
	EXPECT_TRUE(i2p.loop.RunUntil([this] { return GetRecord().FileExists(); }));

	const unsigned seed = std::random_device()();
	std::mt19937 random(seed);
	for (unsigned kill = 0; kill < kills; ++kill) {
		// A failure names its seed, which gives the same pauses and the same choice between kill
		// and end again, though not the same timing of the threads.
		SCOPED_TRACE("seed " + std::to_string(seed) + ", kill " + std::to_string(kill));
		std::this_thread::sleep_for(random() % 8'000 * 1ms / FastDaemons::SPEED);
		random() % 2 == 0 ? daemon->Kill() : daemon->End();
		// Checked while no daemon runs, so record and data can't change between the two reads.
		ExpectTrueRecord(content.bytes);
		daemon->Add(link);
		daemon->StartAtOnce();
		EXPECT_EQ(
		    Ask(*daemon, EC_OP_GET_DLOAD_QUEUE).GetTagByNameSafe(EC_TAG_PARTFILE_NAME).GetStringDataSTL(),
		    "film.zip");
	}
	daemon->WaitForLog("Finished downloading: film.zip");
	EXPECT_TRUE(daemon->GetDownload("film.zip") == content.bytes);
	daemon->End();
	source.End();
}

TEST_F(SmallDiskConditions, AFullDiskPausesTheDownloadUntilThereIsRoom)
{
	if (!disk.IsMounted()) {
		GTEST_SKIP() << "this user may not mount a disk";
	}
	const SharedContent content(PARTSIZE);
	FileSource source(i2p.router.GetPort(), {{"film", content.bytes}});
	// Room remains for one part and 3,000,000 bytes, less what the file system takes for itself.
	WriteWholeFile(place.File("others"), std::string(SIZE - PARTSIZE - 3'000'000, ' '));
	// The temporary directory moves to the small disk, so GetRecord, which looks in the usual
	// place, is of no use here.
	Start(source.MakeNodes(), {{"Pelda/TempDir", place.Path().string()}});
	daemon->Add(LinkOf(content, "film", {source.GetStreamDest()}));
	daemon->WaitForLog("WARNING: Not enough free disk-space! Pausing file: film");
	const auto isPaused = [&] {
		constexpr uint64_t INSUFFICIENT = 5;
		return Ask(*daemon, EC_OP_GET_DLOAD_QUEUE).GetTagByNameSafe(EC_TAG_PARTFILE_STATUS).GetInt() ==
		       INSUFFICIENT;
	};
	EXPECT_TRUE(isPaused());
	// Making room is all that happens: no command resumes the download, it has to notice the space
	// by itself.
	std::filesystem::remove(place.File("others"));
	daemon->WaitForLog("Finished downloading: film");
	EXPECT_TRUE(daemon->GetDownload("film") == content.bytes);
	// The source tells how much it sent in total. Up to six blocks above the size may have been
	// under way at the pause; more would mean that stored data was fetched again.
	const uint64_t sent =
	    Ask(source, EC_OP_GET_SHARED_FILES).GetTagByNameSafe(EC_TAG_KNOWNFILE_XFERRED_ALL).GetInt();
	EXPECT_LE(sent, PARTSIZE + 6 * ZQBLOCKSIZE); // only what was on its way
	daemon->End();
	source.End();
}

TEST_F(SmallDiskConditions, ADownloadThatBeginsOnAFullDiskWaitsForRoomAlsoAfterARestart)
{
	if (!disk.IsMounted()) {
		GTEST_SKIP() << "this user may not mount a disk";
	}
	const SharedContent content(300'000);
	FileSource source(i2p.router.GetPort(), {{"film", content.bytes}});
	// This leaves at most 50,000 bytes for a download of 300,000, so it can't get going.
	WriteWholeFile(place.File("others"), std::string(SIZE - 50'000, ' '));
	Start(source.MakeNodes(), {{"Pelda/TempDir", place.Path().string()}});
	const std::string link = LinkOf(content, "film", {source.GetStreamDest()});
	daemon->Add(link);
	const auto isWaiting = [&] {
		constexpr uint64_t INSUFFICIENT = 5;
		return Ask(*daemon, EC_OP_GET_DLOAD_QUEUE).GetTagByNameSafe(EC_TAG_PARTFILE_STATUS).GetInt() ==
		       INSUFFICIENT;
	};
	EXPECT_TRUE(ComesTrue(isWaiting));
	// A kill gives no chance to save anything at the end, and still the download must be there and
	// wait again.
	daemon->Kill();
	daemon->StartAtOnce();
	EXPECT_TRUE(ComesTrue(isWaiting));
	std::filesystem::remove(place.File("others"));
	daemon->Add(link); // for its source
	daemon->WaitForLog("Finished downloading: film");
	EXPECT_TRUE(daemon->GetDownload("film") == content.bytes);
	daemon->End();
	source.End();
}

TEST(MissingDisk, NothingIsPutInItsPlaceAndAllGoesOnWhenItIsBack)
{
	const TempDir place;
	// Optional, so that the test can unmount the disk midway while the directory below it remains.
	std::optional<SmallDisk> disk(std::in_place, place.Path(), 1'000'000);
	if (!disk->IsMounted()) {
		GTEST_SKIP() << "this user may not mount a disk";
	}
	EventLoop loop;
	const Router router(0, FAST_MANNERS);
	// The first start has the disk in place and learns of the incoming directory on it. The second
	// start, after the unmounting, finds just the empty mount point.
	SteeredDaemon daemon(loop, router, {{"Pelda/IncomingDir", place.File("Incoming")}});
	daemon.End();
	disk.reset();
	daemon.Start();
	EXPECT_NE(daemon.GetLog().find("The disk with the incoming directory"), std::string::npos);
	const auto createCategory = [&] {
		CECTag category(EC_TAG_CATEGORY, 0U);
		category.AddTag(CECTag(EC_TAG_CATEGORY_TITLE, wxString("Films")));
		category.AddTag(CECTag(EC_TAG_CATEGORY_PATH, wxString::FromUTF8(place.File("Films"))));
		return daemon.Ask(EC_OP_CREATE_CATEGORY, std::move(category)).GetOpCode();
	};
	// The category's directory would have to be made on the bare mount point, so the request must
	// fail rather than create it there.
	EXPECT_EQ(createCategory(), EC_OP_FAILED);
	daemon.Set(
	    EC_TAG_PREFS_DIRECTORIES, CECTag(EC_TAG_DIRECTORIES_TEMP, wxString::FromUTF8(place.File("Temp"))));
	EXPECT_TRUE(std::filesystem::is_empty(place.Path())) << "it would be hidden when the disk is back";

	// Nothing is mounted again: a file in the directory is enough to make it count as present, and
	// the same request now succeeds without a restart.
	WriteWholeFile(place.File("film"), "on the disk, which is back"); // or the user does without it
	EXPECT_EQ(createCategory(), EC_OP_NOOP);
	EXPECT_EQ(daemon.GetLog().find("until the next start"), std::string::npos);
	daemon.End();
}
