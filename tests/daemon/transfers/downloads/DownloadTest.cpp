/*
 * Drives downloads from an ed2k link to the finished file, against real folders and with the disk,
 * the program or the user getting in the way. Download or AddLink begins one, Receive and
 * ReceivePart feed it bytes of a SharedContent, and Tick and TickUntil let the program work until
 * its results are there. Restart and StartAfterKill put a new start of the program on the same
 * folders; what the tests do in their callbacks happens between the two runs, and files are looked
 * up by hash afterwards. CPreferences is static and shared, so several tests put TempDir back at
 * their end.
 */
#include "daemon/files/KnownFiles.h"
#include "daemon/files/PartMet.h"
#include "daemon/runtime/Obstacle.h"
#include "daemon/transfers/downloads/DownloadFolders.h"
#include "daemon/transfers/downloads/Downloader.h"
#include "data/SHA.h"
#include "data/Tag.h"
#include "support/FullDisk.h"
#include "support/Patience.h"
#include "support/SmallDisk.h"

namespace {

// Two full parts and a short third one. Sums such as PARTSIZE + 100'000 below therefore mean one
// full part and the last one.
constexpr std::size_t THREE_PARTS = 2 * PARTSIZE + 100'000;

// Cuts the link at its last two bars and closes it again: "a|b|c|/" becomes "a|b|c", then "a|b",
// then "a|b|/". The last field is gone and the rest is still a link.
std::string WithoutPartHashes(const SharedContent& content)
{
	return content.Link().BeforeLast('|').BeforeLast('|').utf8_string() + "|/";
}

/// Somebody else has written to the file.
void Damage(const std::filesystem::path& path)
{
	std::string bytes = ReadWholeFile(path);
	// The file needs at least six bytes. The position lies in part 0, so that is the part that
	// tests expect to lose.
	bytes[5] = '!';
	WriteWholeFile(path, bytes);
	// The size stays the same, so the date is what gives the change away. An hour's distance makes
	// it differ even if the clock of the file system is coarse.
	last_write_time(path, std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
}

/// What the program writes on its standard output, too.
class PrintedLines : public CapturedLog {
	// Lines for the log alone are dropped here, so Contains answers for the standard output and
	// not for the whole log.
	void OnLogLine(const wxString& text, const LogOptions& options) override
	{
		if (options.toStdout) {
			CapturedLog::OnLogLine(text, options);
		}
	}
};

/// The hash tree of a file with two parts can tell which of their blocks are right.
void LearnBlocks(CPartFile& file, const SharedContent& content)
{
	CAICHHashSet& hashes = file.GetAICHHashSet();
	const std::span<const uint8_t> bytes = AsBytes(content.bytes);
	// The content must be longer than one part, or this unsigned difference wraps around.
	const std::size_t rest = bytes.size() - PARTSIZE;
	// Each call fills the branch of one part with the hashes of its blocks. FindHash needs the
	// exact start and length of the part, hence the shorter length for the second.
	CreateHashFromInput(bytes.first(PARTSIZE), nullptr, hashes.GetRoot().FindHash(0, PARTSIZE));
	CreateHashFromInput(bytes.last(rest), nullptr, hashes.GetRoot().FindHash(PARTSIZE, rest));
	CSHA algorithm;
	// The root is worked out from both branches, so this has to follow the two calls above.
	ASSERT_TRUE(hashes.GetRoot().ReCalculateHash(algorithm, true));
	// Makes the tree count as confirmed, though no client was asked. A caller that wants less
	// trust in it sets another status afterwards.
	hashes.SetStatus(AICHSET_VERIFIED);
}

/// Deletes a new download while its first part is being hashed.
CPartFile& DeleteWhileHashing(Downloader& test, const SharedContent& content)
{
	// The reference that is returned holds just until the queue lets go of the file, which happens
	// once the hash has come back.
	CPartFile& file = test.Download(content);
	test.ReceivePart(file, content, 0);
	// A single Tick hands the part over for hashing. With more of them the result might be in
	// already, and Delete would have nothing to wait for.
	test.Tick();
	file.Delete();
	EXPECT_EQ(test.Queue().GetFileByID(content.hash), &file); // it waits for that
	return file;
}

/// A file that consists of a larger one's part hashes has its hash, too. It may come with an archive.
void SharePartHashes(Downloader& user, const SharedContent& content)
{
	// In ed2k the hash of a file with several parts is the MD4 of its part hashes in a row. A file
	// made of just these bytes is smaller than a part and is hashed directly, so it gets the same
	// hash: for two parts, 32 bytes share it with a file of PARTSIZE + 10.
	std::string hashes;
	for (const CMD4Hash& part : content.parts) {
		hashes.append(AsCharacters({part.GetHash(), MD4HASH_LENGTH}));
	}
	WriteWholeFile(user.incoming.File("Sums"), hashes);
	last_write_time(
	    user.incoming.Path() / "Sums", std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
	user.settings.Prefs().SetSharedFolders({CPath(wxString::FromUTF8(user.incoming.Path().string()))});
	CTransfers& transfers = user.peer.transfers;
	transfers.sharedfiles->Reload();
	// Callers rely on the small file being hashed and known when this returns, as that is what the
	// download must not be confused with.
	ASSERT_TRUE(
	    user.TickUntil([&] { return transfers.knownfiles->FindKnownFileByID(content.hash) != nullptr; }));
}

} // namespace

// The sizes cover a single byte, several blocks, exactly one part, a part with one byte over, and
// many full parts. Exact multiples of PARTSIZE and their neighbours are where counts of parts go
// wrong.
TEST_F(Downloader, WhatALinkNamesArrivesInTheIncomingDirectory)
{
	for (const std::size_t size :
	    {std::size_t{1}, std::size_t{300'000}, PARTSIZE, PARTSIZE + 1, 8 * PARTSIZE}) {
		const SharedContent content(size);
		CPartFile& file = Download(content);
		for (std::size_t start = 0; start < size; start += ZQBLOCKSIZE) {
			// The last piece is cut to what is left: for the file of one byte the minimum of
			// ZQBLOCKSIZE and 1 is 1.
			const std::size_t count = std::min<std::size_t>(ZQBLOCKSIZE, size - start);
			EXPECT_EQ(Receive(file, content, start, count), count);
			Tick();
		}
		ASSERT_TRUE(TickUntil([&] { return !file.IsPartFile(); })) << size;
		// Comparing inside EXPECT_TRUE keeps a failure from printing megabytes of content; the
		// size is shown instead.
		EXPECT_TRUE(ReadWholeFile(incoming.File("Some file.bin")) == content.bytes) << size;
		EXPECT_TRUE(log.Contains("Finished downloading: Some file.bin"));
		// The very same object goes over from the queue to the known and shared files, which is
		// why the reference may still be used after completion.
		EXPECT_EQ(peer.transfers.knownfiles->FindKnownFileByID(content.hash), &file);
		EXPECT_EQ(peer.transfers.sharedfiles->GetFileByID(content.hash), &file);
		EXPECT_EQ(Queue().GetFileCount(), 0U);
		// Makes room for the next size, which arrives under the same name.
		std::filesystem::remove(incoming.File("Some file.bin"));
	}
}

TEST_F(Downloader, WithoutPartHashesTheWholeFileIsProvedAtOnce)
{
	const SharedContent content(THREE_PARTS);
	ASSERT_TRUE(Queue().AddLink(wxString::FromUTF8(WithoutPartHashes(content))));
	CPartFile& file = WaitForFiles(content);
	// Without part hashes no single part can be checked, so the proof has to wait until the whole
	// file is there.
	EXPECT_TRUE(file.IsHashSetNeeded());
	for (const std::size_t part : {0, 1, 2}) {
		ReceivePart(file, content, part);
	}
	ASSERT_TRUE(TickUntil([&] { return !file.IsPartFile(); }));
	// Nobody has sent these hashes. They come from hashing the finished file, whose own hash then
	// confirms them.
	EXPECT_EQ(file.GetHashList(), content.parts);
	EXPECT_EQ(ReadWholeFile(incoming.File("Some file.bin")), content.bytes);
}

TEST_F(Downloader, GoesOnAfterARestartWithWhatWasThere)
{
	const SharedContent content(THREE_PARTS);
	CPartFile& first = Download(content);
	first.SetDownPriority(PRIORITY_HIGH);
	ReceivePart(first, content, 1);
	Receive(first, content, 0, 1000);
	// All bytes of the part have come, but the result of its hashing hasn't been taken in yet, as
	// no Tick has passed.
	EXPECT_FALSE(first.GetParts().IsProved(1)) << "nobody gets it before it is proved";
	ASSERT_TRUE(TickUntil([&] { return first.GetStatus() == PartFileStatus::Ready; }));
	EXPECT_TRUE(first.GetParts().IsProved(1));

	// A backup without a record beside it. The next start has to clear it away rather than make a
	// download of it.
	WriteWholeFile(temp.File("007.part.met.bak"), "of a download that has ended");
	Restart();
	// Waits until the saver of this folder has done its work; without it the next check could come
	// too early.
	EXPECT_TRUE(Queue().GetSaver(CPreferences::TempDir).Finish());
	EXPECT_FALSE(std::filesystem::exists(temp.File("007.part.met.bak")));
	CPartFile& file = *Queue().GetFileByID(content.hash);
	EXPECT_EQ(file.GetStatus(), PartFileStatus::Ready);
	EXPECT_EQ(file.GetDownPriority(), PRIORITY_HIGH);
	// Part 1 is complete and 1000 bytes of part 0 are there, so the rest of part 0 and the whole
	// short part 2 are missing.
	EXPECT_EQ(Missing(file), PARTSIZE - 1000 + 100'000);
	EXPECT_TRUE(file.GetParts().GetProved().get(1));
	ReceivePart(file, content, 0);
	ReceivePart(file, content, 2);
	ASSERT_TRUE(TickUntil([&] { return !file.IsPartFile(); }));
	EXPECT_EQ(ReadWholeFile(incoming.File("Some file.bin")), content.bytes);
}

TEST_F(Downloader, WhatCameJustBeforeTheEndOfTheProgramIsCheckedAtTheNextStart)
{
	SharedContent content(THREE_PARTS);
	CPartFile& first = Download(content);
	// The link was taken from the right bytes, so changing one now makes part 0 arrive wrong.
	content.bytes[1000] = '!';
	ReceivePart(first, content, 0);
	// No Tick comes between the last byte and the restart, so the old program can't have noticed
	// that the part is wrong.
	Restart();
	const CPartFile& file = *Queue().GetFileByID(content.hash);
	EXPECT_FALSE(file.GetParts().GetProved().get(0));
	// The check after the start rejects part 0. As nothing else had come, the whole file is
	// missing again.
	EXPECT_TRUE(TickUntil([&] { return Missing(file) == content.bytes.size(); }));
}

TEST_F(Downloader, BytesOnTheirWayToTheDiskOutliveTheProgram)
{
	const SharedContent content(THREE_PARTS);
	// Holds up the task with this name for as long as the object lives, so the bytes are still
	// waiting to be written when Restart begins.
	const Obstacle disk("Writing in " + CPreferences::TempDir.GetPrintable());
	ReceivePart(Download(content), content, 1);
	Restart();
	// Part 1 counts as present. What is missing is part 0 and the short part 2.
	EXPECT_EQ(Missing(*Queue().GetFileByID(content.hash)), PARTSIZE + 100'000);
	EXPECT_TRUE(TickUntil([&] { return Queue().GetFileByID(content.hash)->GetParts().GetProved().get(1); }));
}

TEST_F(Downloader, AFileThatWasChangedIsHashedAnew)
{
	const SharedContent content(THREE_PARTS);
	CPartFile& first = Download(content);
	ReceivePart(first, content, 0);
	ReceivePart(first, content, 1);
	// Both parts must be proved before the restart; otherwise the new start would check them
	// anyway and the changed date would show nothing.
	ASSERT_TRUE(TickUntil(
	    [&] { return first.GetParts().GetProved().get(0) && first.GetParts().GetProved().get(1); }));
	Restart([&] { Damage(temp.File("001.part")); });
	CPartFile& file = *Queue().GetFileByID(content.hash);
	EXPECT_EQ(file.GetStatus(), PartFileStatus::WaitingForHash);
	ASSERT_TRUE(TickUntil([&] { return file.GetStatus() == PartFileStatus::Ready; }));
	// The log counts parts from one: the damaged byte lies in part 0, and the message calls it
	// (1).
	EXPECT_TRUE(log.Contains("Found corrupted part (1) in 3 parts file Some file.bin"));
	// Part 0 is lost and part 2 never came, while the undamaged part 1 is kept although it was
	// hashed again.
	EXPECT_EQ(Missing(file), PARTSIZE + 100'000);
}

TEST_F(Downloader, AChangeIsStillFoundWhenTheProgramEndedBeforeAllWasHashed)
{
	const SharedContent content(THREE_PARTS);
	CPartFile& first = Download(content);
	ReceivePart(first, content, 0);
	ASSERT_TRUE(TickUntil([&] { return first.GetParts().GetProved().get(0); }));
	Restart([&] { Damage(temp.File("001.part")); });
	ASSERT_EQ(Queue().GetFileByID(content.hash)->GetStatus(), PartFileStatus::WaitingForHash);
	// Ends the program while the hashing is still due. If the first start had already stored the
	// new date, this one would see no change and would trust the damaged part.
	Restart();
	const CPartFile& file = *Queue().GetFileByID(content.hash);
	EXPECT_FALSE(file.GetParts().GetProved().get(0));
	EXPECT_TRUE(TickUntil([&] { return Missing(file) == content.bytes.size(); }));
}

TEST_F(Downloader, ACorruptPartIsFetchedAgainOnlyUntilItIsRight)
{
	SharedContent content(THREE_PARTS);
	CPartFile& file = Download(content);
	// Keeps the right byte for later. The link is already in use, so part 0 now arrives with a
	// byte that doesn't fit its hash.
	const char right = std::exchange(content.bytes[1000], '!');
	ReceivePart(file, content, 0);
	ASSERT_TRUE(TickUntil([&] { return file.GetParts().GetLostBytes() > 0; }));
	EXPECT_TRUE(log.Contains("Downloaded part 0 is corrupt in file: Some file.bin"));
	// The hash tells that something in the part is wrong but not where, so the full part counts as
	// missing again.
	EXPECT_EQ(Missing(file), THREE_PARTS);
	EXPECT_FALSE(file.GetParts().GetProved().get(0));

	content.bytes[1000] = right;
	CPreferences::ICH = true;
	// These 2000 bytes cover the wrong one at 1000. The rest of the old part still lies on the
	// disk, so after this short piece the part's hash fits and nothing more of it is fetched.
	Receive(file, content, 0, 2000);
	ASSERT_TRUE(TickUntil([&] { return file.GetParts().GetProved().get(0); }));
	EXPECT_TRUE(log.Contains("ICH: Recovered corrupted part 0 for Some file.bin"));
	EXPECT_EQ(Missing(file), THREE_PARTS - PARTSIZE);
}

TEST_F(Downloader, StaysPausedOverARestartUntilTheUserResumesIt)
{
	const SharedContent content(300'000);
	Download(content).PauseFile();
	EXPECT_EQ(Queue().GetFileByID(content.hash)->GetStatus(), PartFileStatus::Paused);
	Restart();
	CPartFile& file = *Queue().GetFileByID(content.hash);
	// The pause is kept on the disk and shows as stopped after the start. No data is taken until
	// ResumeFile.
	EXPECT_TRUE(file.IsStopped());
	EXPECT_FALSE(file.IsReadyForData());
	file.ResumeFile();
	EXPECT_TRUE(file.IsReadyForData());
}

TEST_F(Downloader, ADeletedOneLeavesNothingButItsHash)
{
	const SharedContent content(300'000);
	CPartFile& file = Download(content);
	Receive(file, content, 0, 300'000);
	// Steps by hand so that the loop ends right after a Tick. Delete then comes while the hash of
	// the whole file is still being worked out.
	while (file.GetStatus() != PartFileStatus::Completing) { // it is being hashed
		i2p.loop.RunPending();
		Tick(); // last: else the result may be there already
	}
	file.Delete();
	// The entry has to outlive the hashing, which still works with it. It leaves the queue when
	// the result is back.
	EXPECT_EQ(Queue().GetFileByID(content.hash), &file);
	ASSERT_TRUE(TickUntil([&] { return Queue().GetFileByID(content.hash) == nullptr; }));
	// The files are waited for separately, since the entry may leave the queue before the disk has
	// removed them.
	ASSERT_TRUE(TickUntil([&] { return std::filesystem::is_empty(temp.Path()); }));
	EXPECT_TRUE(peer.transfers.canceledfiles->IsCanceledFile(content.hash));
	EXPECT_TRUE(std::filesystem::is_empty(incoming.Path()));
}

TEST_F(Downloader, ADeletedOneThatHasJustArrivedGoes)
{
	const SharedContent content(1000);
	CPartFile& file = Download(content);
	{
		const Obstacle move("Completing in " + CPreferences::TempDir.GetPrintable());
		Receive(file, content, 0, 1000);
		// The suspended uploads are the sign that completing has got as far as the move, which the
		// obstacle then holds.
		ASSERT_TRUE(TickUntil([&] { return peer.transfers.uploadqueue->IsSuspended(content.hash); }));
	}
	// Waits for the disk alone. The file has been moved by now, while the queue still takes it for
	// an unfinished download.
	ASSERT_TRUE(ComesTrue([&] { return std::filesystem::is_empty(temp.Path()); })); // nobody has heard yet
	ASSERT_TRUE(std::filesystem::exists(incoming.File("Some file.bin")));
	// Delete comes between the move and the news of it, so the file has to be removed from the
	// incoming folder instead of the temporary one.
	file.Delete();
	ASSERT_TRUE(TickUntil([&] { return Queue().GetFileCount() == 0; }));
	EXPECT_TRUE(TickUntil([&] { return std::filesystem::is_empty(incoming.Path()); }));
}

TEST_F(Downloader, NobodyKnowsADeletedOneThatWasStillBeingHashed)
{
	const SharedContent content(THREE_PARTS);
	CPartFile& file = DeleteWhileHashing(*this, content);
	peer.transfers.clientlist->AddClient(*source);
	source->Upload().SetUploadFileID(&file); // he asks for it just now
	ASSERT_TRUE(TickUntil([&] { return Queue().GetFileByID(content.hash) == nullptr; }));
	EXPECT_EQ(peer.transfers.sharedfiles->GetFileByID(content.hash), nullptr);
	// The client must lose its pointer together with the file, or it would point to an object that
	// no longer exists.
	EXPECT_EQ(source->Upload().GetUploadFile(), nullptr);
}

TEST_F(Downloader, WhatWasSpoiledOfADeletedOneMattersToNobody)
{
	SharedContent content(PARTSIZE + 10);
	CPartFile& file = Download(content);
	LearnBlocks(file, content); // at once, so that the hash of a wrong part is followed by the next task
	// Turned round after the link and the tree were taken from the right bytes, so the part fits
	// neither its hash nor the hashes of its blocks.
	std::ranges::reverse(content.bytes);
	ReceivePart(file, content, 0);
	ASSERT_TRUE(TickUntil([&] { return file.GetData().GetGaps().IsComplete(0); }));
	file.Delete();
	EXPECT_EQ(Queue().GetFileByID(content.hash), &file) << "it is being hashed";
	ASSERT_TRUE(TickUntil([&] { return Queue().GetFileCount() == 0; }));
	// The bad result comes in after Delete. It must neither be reported nor start a recovery from
	// the hash tree, which would keep the file busy again.
	EXPECT_FALSE(log.Contains("is corrupt in file"));
	ASSERT_TRUE(TickUntil([&] { return std::filesystem::is_empty(temp.Path()); }));
}

TEST_F(Downloader, ADeletedOneDoesNotComeBackWhenTheProgramEndsWhileItIsHashed)
{
	const SharedContent content(THREE_PARTS);
	DeleteWhileHashing(*this, content);
	// The program ends before the result that Delete is waiting for. The deletion must not be lost
	// with it, or the files would be loaded as a download again.
	Restart();
	EXPECT_EQ(Queue().GetFileByID(content.hash), nullptr);
	EXPECT_TRUE(std::filesystem::is_empty(temp.Path()));
}

TEST_F(Downloader, ANewOneThatFailsLeavesTheFilesOfOthersAlone)
{
	Download(SharedContent(1000));
	// The first download must be fully on the disk before the full one is simulated, or its own
	// files would fail too.
	EXPECT_TRUE(Queue().GetSaver(CPreferences::TempDir).Finish());
	{
		const FullDisk full(0);
		EXPECT_FALSE(Queue().AddLink(SharedContent(2000).Link()));
	}
	EXPECT_TRUE(Queue().GetSaver(CPreferences::TempDir).Finish());
	// Cleaning up after the failed one must keep to that one's own number. Under 001 it would take
	// the files of the first download.
	EXPECT_TRUE(std::filesystem::exists(temp.File("001.part")));
}

TEST_F(Downloader, ANewOneStaysInTheListUntilItsDiskTakesIt)
{
	const std::string stick = incoming.File("stick");
	// Neither the stick nor its Temp folder exists yet, so creating the files has to fail.
	CPreferences::TempDir = CPath(wxString::FromUTF8(stick + "/Temp"));
	const SharedContent content(1000);
	ASSERT_TRUE(Queue().AddLink(content.Link()));
	// The file is in the queue as soon as the link is accepted, before the disk has made anything
	// for it.
	const CPartFile& refused = *Queue().GetFileByID(content.hash);
	ASSERT_TRUE(TickUntil([&] { return refused.GetStatus() == PartFileStatus::Error; }));
	EXPECT_TRUE(log.Contains("ERROR: Failed to create partfile for 'Some file.bin' in '" + stick +
	                         "/Temp': No such file or directory"));
	Restart();
	ASSERT_NE(Queue().GetFileByID(content.hash), nullptr) << "the user was told that it begins";

	// Only the stick is created. The program makes the Temp folder in it by itself when it tries
	// again.
	std::filesystem::create_directory(stick);
	CPartFile& file = WaitForFiles(content);
	Receive(file, content, 0, 1000);
	// All bytes have come, but completing hasn't been waited for. The next run must find the
	// download and finish it without new data.
	Restart();
	EXPECT_EQ(Queue().GetFileCount(), 1U);
	ASSERT_TRUE(TickUntil([&] { return Queue().GetFileCount() == 0; }));
	EXPECT_EQ(ReadWholeFile(incoming.File("Some file.bin")), content.bytes);
	// Another start shows that the finished download was taken from the stored list too and
	// doesn't begin once more.
	Restart();
	EXPECT_EQ(Queue().GetFileCount(), 0U);
}

TEST_F(Downloader, ACompleteOneIsOnlyTakenFromTheList)
{
	const SharedContent content(1000);
	CPartFile& file = Download(content);
	Receive(file, content, 0, 1000);
	ASSERT_TRUE(TickUntil([&] { return !file.IsPartFile(); }));
	EXPECT_TRUE(TickUntil([&] {
		// Reads the list anew from the configuration folder, so it shows what is on the disk and
		// not what this run has in memory.
		return CKnownFileList(peer.transfers.configDir).FindKnownFileByID(content.hash) != nullptr;
	})) << "after a kill it would be hashed again";
	// After completion Delete merely clears the entry from the queue. The shared object and the
	// file of the user stay.
	file.Delete();
	EXPECT_EQ(Queue().GetFileByID(content.hash), nullptr);
	EXPECT_EQ(peer.transfers.sharedfiles->GetFileByID(content.hash), &file);
	EXPECT_TRUE(std::filesystem::exists(incoming.File("Some file.bin")));
}

TEST_F(Downloader, AKillWhileACompleteOneIsMovedCostsNoByteOfIt)
{
	// Stays until the end of the test, so the move can't finish and the record is seen as a kill
	// at this moment would leave it.
	const Obstacle move("Completing in " + CPreferences::TempDir.GetPrintable());
	const SharedContent content(1000);
	Receive(Download(content), content, 0, 1000);
	EXPECT_TRUE(TickUntil([&] {
		const std::string record = ReadWholeFile(temp.File("001.part.met"));
		// The record may be absent or empty while it is being replaced, so that is ruled out
		// before it is parsed. An empty list of gaps means that no byte would be fetched again.
		return !record.empty() && ReadPartMet(AsBytes(record)).gaps->empty();
	}));
}

TEST_F(Downloader, WhatCannotBeMovedIsTriedAgainByItself)
{
	const SharedContent content(1000);
	CPartFile& file = Download(content);
	const std::string stick = incoming.File("stick");
	CPreferences::IncomingDir = CPath(wxString::FromUTF8(stick + "/films"));
	// The file belongs to category 0, which has a folder of its own, so changing the general
	// setting alone would not be enough.
	peer.transfers.preferences.GetCategory(0).incomingDir = CPreferences::IncomingDir;
	Receive(file, content, 0, 1000);
	ASSERT_TRUE(TickUntil([&] { return file.GetStatus() == PartFileStatus::Error; }));
	EXPECT_TRUE(log.Contains("Unexpected error while completing Some file.bin: it can't be moved to '" +
	                         stick + "/films' (No such file or directory)"));
	EXPECT_FALSE(file.IsStopped());
	const std::size_t lines = log.Lines().size();
	// Six hours in two steps leave time for further attempts. They fail as the first one did, but
	// must not fill the log with the same message.
	Tick(std::chrono::hours(3));
	Tick(std::chrono::hours(3));
	EXPECT_EQ(file.GetStatus(), PartFileStatus::Error);
	EXPECT_EQ(log.Lines().size(), lines) << "once is enough";

	// Changes the complete file while it waits. The next attempt must notice that and hash it
	// again instead of moving spoiled bytes.
	Damage(temp.File("001.part"));
	std::filesystem::create_directory(stick);
	// The file has a single part, so one wrong byte costs all 1000 bytes and the download is empty
	// again.
	ASSERT_TRUE(TickUntil([&] { return file.GetStatus() == PartFileStatus::Empty; }));
	Receive(file, content, 0, 1000);
	ASSERT_TRUE(TickUntil([&] { return !file.IsPartFile(); }));
	EXPECT_TRUE(file.IsStopped()) << "nobody becomes a source of a complete file";
	EXPECT_EQ(ReadWholeFile(stick + "/films/Some file.bin"), content.bytes);
}

TEST_F(Downloader, AFullDiskOnlyCostsTime)
{
	const SharedContent content(1000);
	CPartFile& file = Download(content);
	CPreferences::CheckDiskspace = true;
	// Asks for more free room than there is, so the disk counts as full without having to be
	// filled.
	CPreferences::MinFreeDiskSpace = UINT32_MAX;
	Receive(file, content, 0, 1000);
	// Runs the event loop without a Tick of the program's clock, so the status has to follow from
	// the arrival of the data.
	ASSERT_TRUE(i2p.loop.RunUntil([&] { return file.GetStatus() == PartFileStatus::Insufficient; }));
	EXPECT_TRUE(log.Contains("WARNING: Not enough free disk-space! Pausing file: Some file.bin"));
	Tick(std::chrono::hours(2));
	EXPECT_EQ(file.GetStatus(), PartFileStatus::Insufficient);
	// The limit is low enough now. The download goes on by itself within a minute, with the bytes
	// that had already come.
	CPreferences::MinFreeDiskSpace = 1;
	Tick(std::chrono::minutes(1));
	ASSERT_TRUE(TickUntil([&] { return !file.IsPartFile(); }));
	EXPECT_EQ(ReadWholeFile(incoming.File("Some file.bin")), content.bytes);
}

TEST_F(Downloader, WhatTheUserDoesWhileADiskHangsSurvivesAKill)
{
	const SharedContent stopped(1000);
	const SharedContent deleted(2000);
	// Held by a pointer so that it can be taken away in the middle of the callback below, after
	// the kill and before the new start.
	auto disk = std::make_unique<Obstacle>("Creating in " + CPreferences::TempDir.GetPrintable());
	for (const SharedContent* content : {&stopped, &deleted}) {
		EXPECT_TRUE(Queue().AddLink(content->Link()));
	}
	Tick();
	// Both downloads have no files on the disk yet, so the new name, the stop and the deletion
	// have to be kept somewhere else to survive.
	Queue().GetFileByID(stopped.hash)->SetFileName(CPath("New name"));
	Queue().GetFileByID(stopped.hash)->StopFile();
	Queue().GetFileByID(deleted.hash)->Delete();
	Tick(std::chrono::minutes(1));
	peer.transfers.canceledfiles->SaveChanges(); // as every second
	StartAfterKill([&] {
		disk.reset();
		EXPECT_TRUE(ComesTrue([&] { // nobody hears of the files
			// 002 is the number of the deleted one, whose link came second. Its backup shows that
			// the disk has carried out the old order although the program is gone.
			return std::filesystem::exists(temp.File("002.part.met.bak"));
		}));
	});
	EXPECT_TRUE(Queue().GetFileByID(deleted.hash)->IsStopped()) << "its disk has made it after all";
	const CPartFile* file = Queue().GetFileByID(stopped.hash);
	ASSERT_NE(file, nullptr);
	EXPECT_TRUE(file->IsStopped());
	EXPECT_EQ(file->GetFileName(), CPath("New name"));
}

TEST_F(Downloader, TheSystemsLogNamesNoDownload)
{
	const SharedContent content(PARTSIZE + 500);
	CPartFile& begun = Download(content);
	ReceivePart(begun, content, 0);
	// The first part has to be proved, since otherwise the file would not be shared and Reload
	// would have no reason to mention it.
	ASSERT_TRUE(TickUntil([&] { return begun.IsShareable(); }));
	// Listens from here on, so just the lines that Reload prints are looked at.
	const PrintedLines printed;
	peer.transfers.sharedfiles->Reload();
	// The number of the record stands for the download; its real name must not reach the output.
	EXPECT_TRUE(printed.Contains("001.part.met"));
	EXPECT_FALSE(printed.Contains("Some file"));
}

TEST_F(Downloader, WhatASlowDiskHasIsNotBegunAnew)
{
	const SharedContent content(PARTSIZE + 500);
	CPartFile& begun = Download(content);
	ReceivePart(begun, content, 0);
	ASSERT_TRUE(TickUntil([&] { return begun.IsShareable(); }));
	Restart();
	auto disk = std::make_unique<Obstacle>("Creating in " + CPreferences::TempDir.GetPrintable());
	// Plays the start of a program whose disk hangs: both lists are built afresh and the folder is
	// loaded while the obstacle holds it up.
	peer.transfers.sharedfiles = std::make_unique<CSharedFileList>(peer.transfers);
	peer.transfers.downloadqueue = std::make_unique<CDownloadQueue>(peer.transfers);
	Queue().LoadPartFiles(CPreferences::TempDir);
	Tick(std::chrono::minutes(1));
	// The same link is accepted again because the queue can't know yet that the slow disk holds
	// this download.
	ASSERT_TRUE(Queue().AddLink(content.Link())) << "the user misses it in the list";
	Tick();
	disk.reset();
	const CPartFile& file = *Queue().GetFileByID(content.hash);
	ASSERT_TRUE(TickUntil([&] { return file.GetStatus() != PartFileStatus::Allocating; }));
	// The entry from the link has taken over the files of 001: the proved first part is there, and
	// only the 500 bytes after it are missing.
	EXPECT_EQ(Missing(file), 500U);
	EXPECT_EQ(peer.transfers.sharedfiles->GetFileByID(content.hash), &file)
	    << "others can have the first part";
	EXPECT_FALSE(std::filesystem::exists(temp.File("002.part")));
}

TEST_F(Downloader, ADiskWithoutRoomForOneMoreFileIsNotAskedAllTheTime)
{
	CThreadScheduler::Terminate(); // its threads don't see the disk
	// Bytes are not what runs short: the disk has room for 100 parts, and the download needs 1000
	// bytes.
	const SmallDisk disk(temp.Path(), 100 * PARTSIZE, 1);
	CThreadScheduler::Start();
	if (!disk.IsMounted()) {
		GTEST_SKIP() << "this user may not mount a disk";
	}
	const SharedContent content(1000);
	EXPECT_TRUE(Queue().AddLink(content.Link()));
	const CPartFile& file = *Queue().GetFileByID(content.hash);
	EXPECT_TRUE(TickUntil([&] { return file.GetStatus() == PartFileStatus::Error; }));
	// Two failed attempts are what it takes to get to the error. A new attempt in each Tick would
	// leave more lines than that.
	EXPECT_EQ(
	    std::ranges::count_if(log.Lines(),
	        [](const std::string& line) { return line.starts_with("ERROR: Failed to create partfile"); }),
	    2);
}

TEST_F(Downloader, TheDiskThatHasADownloadCountsForIt)
{
	CPartFile& file = Download(SharedContent(1000));
	// The folder for new downloads now points to a place that doesn't exist. The free room has to
	// be measured where this download lies, or neither change of status below would come.
	const CPath folder = std::exchange(CPreferences::TempDir, CPath("/nowhere")); // for new ones
	CPreferences::CheckDiskspace = true;
	CPreferences::MinFreeDiskSpace = UINT32_MAX;
	EXPECT_TRUE(TickUntil([&] { return file.GetStatus() == PartFileStatus::Insufficient; }));
	// The user can't overrule the limit as long as the disk is below it.
	EXPECT_FALSE(file.ResumeFile());
	CPreferences::MinFreeDiskSpace = 1;
	EXPECT_TRUE(TickUntil([&] { return file.GetStatus() == PartFileStatus::Empty; }));
	CPreferences::TempDir = folder;
}

TEST_F(Downloader, TheUserMayUseTheRoomThatIsTooLittleForAll)
{
	const CMD4Hash hash = Download(SharedContent(1000)).GetFileHash();
	// An emptied file has taken no room yet, so the download still needs its full 1000 bytes.
	Restart([&] { std::filesystem::resize_file(temp.File("001.part"), 0); });
	CPartFile& file = *Queue().GetFileByID(hash);
	// A negative number means that nothing may be used, so even the user can't go on.
	file.OnFreeSpace(-1);
	EXPECT_FALSE(file.ResumeFile());
	// 500 bytes are left for a download that needs 1000. It doesn't go on by itself, but the user
	// may decide to use them.
	file.OnFreeSpace(500);
	EXPECT_EQ(file.GetStatus(), PartFileStatus::Insufficient);
	EXPECT_TRUE(file.ResumeFile());
	EXPECT_EQ(file.GetStatus(), PartFileStatus::Empty);
}

TEST_F(Downloader, AFolderIsForgottenWithItsLastDownload)
{
	const SharedContent content(1000);
	CPartFile& file = Download(content);
	const std::string list = (peer.transfers.configDir + "tempdirs.dat").utf8_string();
	EXPECT_NE(ReadWholeFile(list), "");
	Receive(file, content, 0, 1000);
	ASSERT_TRUE(TickUntil([&] { return !file.IsPartFile(); }));
	// The folder has to leave the stored list soon after its last download is finished, not just
	// at an orderly end of the program.
	EXPECT_TRUE(TickUntil([&] { return ReadWholeFile(list).empty(); }))
	    << "a kill would leave a folder whose downloads are missed";
}

TEST_F(Downloader, ACopiedHomeKeepsToTheFoldersThatWereCopied)
{
	const std::string first = temp.File("first");
	const std::string copy = temp.File("copy");
	for (const std::string& home : {first, copy}) {
		std::filesystem::create_directories(home + "/Temp");
	}
	const std::string list = copy + "/tempdirs.dat";
	// Three cases: a folder that has a copy in the new home, one outside the old home, and one
	// inside it that was not copied.
	WriteWholeFile(list, first + "/Temp\n/media/disk\n" + first + "/Other\n");
	CDownloadFolders::FollowMove(CPath(wxString::FromUTF8(first)), wxString::FromUTF8(copy + "/"));
	// Just the folder with a copy is replaced, and it moves to the end of the list. The other two
	// stay as they were. The list is written with CR LF between the lines and none after the last.
	EXPECT_EQ(ReadWholeFile(list), "/media/disk\r\n" + first + "/Other\r\n" + copy + "/Temp");
}

TEST_F(Downloader, ADownloadComesBackWithTheDiskThatItLiesOn)
{
	const CPath folder = CPreferences::TempDir;
	const std::filesystem::path disk = temp.Path();
	const std::filesystem::path away = incoming.File("away");
	const CMD4Hash hash = Download(SharedContent(1000)).GetFileHash();
	// New downloads go elsewhere, so the old folder is looked for solely because a download was
	// begun there.
	CPreferences::TempDir = CPreferences::IncomingDir; // for new ones
	Restart([&] {                                      // what is left of a disk is an empty folder
		// The folder exists but is empty, as a mount point without its disk. That it can be opened
		// must not pass for the downloads being there.
		std::filesystem::rename(disk, away);
		std::filesystem::create_directory(disk);
	});
	EXPECT_EQ(Queue().GetFileByID(hash), nullptr);
	EXPECT_TRUE(log.Contains("The downloads in '" + disk.string() + "' are missing."));
	std::filesystem::remove(disk);
	std::filesystem::rename(away, disk);
	// The folder is looked at again while the program runs, and the download is loaded as soon as
	// its files are back.
	ASSERT_TRUE(TickUntil([&] { return Queue().GetFileByID(hash) != nullptr; })) << "without another start";

	Queue().GetFileByID(hash)->Delete();
	Restart([&] { std::filesystem::remove_all(disk); });
	// The one line dates from the first start. With its last download deleted the folder is no
	// longer expected, so its absence adds no second line.
	EXPECT_EQ(std::ranges::count_if(
	              log.Lines(), [](const std::string& line) { return line.starts_with("The downloads in "); }),
	    1)
	    << "a folder without downloads is the user's to delete";
	CPreferences::TempDir = folder;
}

TEST_F(Downloader, IsInItsCategoryAgainWhenOneWasRemovedWithoutItsDisk)
{
	const auto category = [](const char* title) {
		return CCategory{.incomingDir = CPreferences::IncomingDir, .title = title, .comment = {}};
	};
	CPreferences& prefs = settings.Prefs();
	// The new categories get the numbers 1, 2 and 3, as 0 is there from the beginning.
	for (const char* title : {"Films", "Music", "Books"}) {
		ASSERT_TRUE(prefs.CreateCategory(category(title)));
	}
	CPartFile& film = Download(SharedContent(1000));
	film.SetCategory(1);
	CPartFile& song = Download(SharedContent(1001));
	song.SetCategory(2);
	// Taken now, because the references to the two files don't hold over the restart.
	const std::vector hashes{film.GetFileHash(), song.GetFileHash()};
	Restart([&] {
		// Happens while no download is loaded, so nobody can correct their stored numbers. Music
		// moves from 2 to 1 and is then renamed to Songs, so neither the old number nor the old
		// title is enough to find it.
		prefs.RemoveCat(1);
		EXPECT_TRUE(prefs.UpdateCategory(1, category("Songs")));
	});
	// Category 1 was removed, so the film falls back to 0. Keeping its number would put it among
	// the songs, which went from 2 to 1.
	EXPECT_EQ(Queue().GetFileByID(hashes[0])->GetCategory(), 0) << "not in the one that has its number now";
	EXPECT_EQ(Queue().GetFileByID(hashes[1])->GetCategory(), 1);
}

TEST_F(Downloader, GoesOnInTheNewFolderWhenTheOldOneWasCopied)
{
	const SharedContent content(1000);
	Download(content);
	const CPath copy(incoming.File("copy"));
	Restart([&] {
		std::filesystem::copy(temp.Path(), copy.GetNative(), std::filesystem::copy_options::recursive);
		CPreferences::TempDir = copy;
	});
	// Both folders now hold the same download under the same hash. The one that is set as the
	// temporary folder has to win.
	EXPECT_EQ(Queue().GetFileByID(content.hash)->GetFilePath(), copy) << "the old one may be deleted soon";
}

TEST_F(Downloader, SaysWhereAFileIsWhenTheFolderOfItsCategoryIsAway)
{
	const TempDir disk;
	const CPath films(disk.File("mounted/films"));
	// The folder has to exist while the category is created. It disappears afterwards together
	// with its parent, as an unmounted disk does.
	std::filesystem::create_directories(films.GetNative());
	ASSERT_TRUE(settings.Prefs().CreateCategory({.incomingDir = films, .title = "Films", .comment = {}}));
	std::filesystem::remove_all(disk.File("mounted"));
	const SharedContent content(1000);
	CPartFile& file = Download(content);
	file.SetCategory(1);
	Receive(file, content, 0, 1000);
	ASSERT_TRUE(TickUntil([&] { return !file.IsPartFile(); }));
	// The general incoming folder takes the file when the one of its category can't be used, so
	// this ends without an error.
	EXPECT_EQ(ReadWholeFile(incoming.File("Some file.bin")), content.bytes);
	EXPECT_TRUE(log.Contains("Some file.bin is in '" + incoming.Path().string() + "', because '" +
	                         films.GetNative() + "' can't be used now."));
}

TEST_F(Downloader, AKillRightAfterAClickLosesNothing)
{
	const SharedContent content(1000);
	Download(content);
	const auto clickAndKill = [&](const std::function<void(CPartFile&)>& click) -> const CPartFile& {
		CPartFile& file = *Queue().GetFileByID(content.hash);
		// Stores the file just before the click, so the change can't ride along with a save that
		// was due anyway.
		file.SavePartFile();
		Queue().SetBusy(file);
		Tick(std::chrono::seconds(10));
		click(file); // just after it was stored for another reason
		// One Tick is all the time that the change has to reach the disk. StartAfterKill gives no
		// orderly end that could make up for it.
		Tick();
		StartAfterKill([] {});
		return *Queue().GetFileByID(content.hash);
	};
	EXPECT_TRUE(clickAndKill(&CPartFile::PauseFile).IsPaused());
	// Builds on the call before, which has left the download paused. The calls share one download,
	// so their order matters.
	EXPECT_FALSE(clickAndKill(&CPartFile::ResumeFile).IsPaused());
	const auto rename = [](CPartFile& file) { file.SetFileName(CPath("New name")); };
	EXPECT_EQ(clickAndKill(rename).GetFileName().GetRaw(), "New name");
	const auto hasten = [](CPartFile& file) { file.SetDownPriority(PRIORITY_HIGH); };
	EXPECT_EQ(clickAndKill(hasten).GetDownPriority(), PRIORITY_HIGH);
	const auto collectSources = [](CPartFile& file) { file.SetAutoSwapA4AF(true); };
	EXPECT_TRUE(clickAndKill(collectSources).IsAutoSwapA4AF());
}

TEST_F(Downloader, WhatWasCancelledWithoutItsDiskComesBackWithItAndIsStopped)
{
	const std::filesystem::path disk = temp.Path();
	const std::filesystem::path away = incoming.File("away");
	const SharedContent content(1000);
	CPartFile& file = Download(content);
	// The files must be complete on the disk before it is taken away, or there would be nothing to
	// come back.
	EXPECT_TRUE(Queue().GetSaver(CPreferences::TempDir).Finish());
	std::filesystem::rename(disk, away);
	// The files are out of reach, so all that can be kept is that the user has cancelled this
	// hash.
	file.Delete();
	Restart([&] { std::filesystem::rename(away, disk); });
	CPartFile* const back = Queue().GetFileByID(content.hash);
	ASSERT_NE(back, nullptr) << "it may be a backup that the user has brought back";
	EXPECT_TRUE(back->IsStopped());
	back->ResumeFile();
	// The resumption must outweigh the remembered cancellation for good; otherwise each start
	// would stop the download again.
	Restart();
	EXPECT_FALSE(Queue().GetFileByID(content.hash)->IsStopped()) << "the user wants it after all";
}

TEST_F(Downloader, OfTwoForOneFileTheFullerOneGoesOn)
{
	const SharedContent content(THREE_PARTS);
	ReceivePart(Download(content), content, 0);
	const PrintedLines printed;
	Restart([&] { // a friend has begun the same
		// Gives the real download a higher number than the false one, so that being found first
		// doesn't decide which of them goes on.
		for (const char* const ending : {".part", ".part.met"}) {
			std::filesystem::rename(temp.File("001") + ending, temp.File("014") + ending);
		}
		// With this gone nothing is left under the number 001 that could be taken for a third
		// download.
		std::filesystem::remove(temp.File("001.part.met.bak"));
		PartMet met = *LoadPartMet(CPath(wxString::FromUTF8(temp.File("014.part.met"))));
		met.gaps.emplace(); // he has all of it, but hardly anything was copied
		// The record claims a complete file, but a single byte is on the disk. What is really
		// there has to count, not the list of gaps.
		WriteWholeFile(temp.File("003.part"), "x");
		WriteWholeFile(temp.File("003.part.met"), std::string(AsCharacters(WritePartMet(met))));
	});
	// The one with part 0 has won. Had the claim of the other been believed, nothing would be
	// missing.
	EXPECT_EQ(Missing(*Queue().GetFileByID(content.hash)), THREE_PARTS - PARTSIZE);
	EXPECT_FALSE(printed.Contains(content.hash.Encode().utf8_string())) << "others may read it";
}

TEST_F(Downloader, NobodyMissesTheOldPlaceOfADisk)
{
	const CPath folder = CPreferences::TempDir;
	const std::string newPlace = incoming.File("new place");
	const CMD4Hash hash = Download(SharedContent(1000)).GetFileHash();
	// The first round moves the folder and the second is a plain restart. The old place must be
	// forgotten in both, not just at the start that finds the move.
	for (const bool isFirst : {true, false}) {
		Restart([&] {
			if (isFirst) {
				std::filesystem::rename(temp.Path(), newPlace);
				CPreferences::TempDir = CPath(wxString::FromUTF8(newPlace));
			}
		});
		EXPECT_NE(Queue().GetFileByID(hash), nullptr);
	}
	EXPECT_FALSE(log.Contains("The downloads in "));
	std::filesystem::rename(newPlace, temp.Path());
	CPreferences::TempDir = folder;
}

TEST_F(Downloader, WhoeverWasCopiedAwayFromADiskLeavesTheOthersThere)
{
	const CPath folder = CPreferences::TempDir;
	const std::string away = incoming.File("away");
	const CMD4Hash copied = Download(SharedContent(1000)).GetFileHash();
	const CMD4Hash other = Download(SharedContent(1001)).GetFileHash();
	const TempDir newPlace;
	Restart([&] {
		for (const char* file : {"001.part", "001.part.met"}) {
			// Just the first download is copied. The second exists nowhere but in the old folder,
			// which is moved away next.
			std::filesystem::copy(temp.File(file), newPlace.File(file));
		}
		std::filesystem::rename(temp.Path(), away);
		CPreferences::TempDir = CPath(wxString::FromUTF8(newPlace.Path().string()));
	});
	EXPECT_NE(Queue().GetFileByID(copied), nullptr);
	EXPECT_EQ(Queue().GetFileByID(other), nullptr);
	// One more start without the old disk. The folder has to stay on the list over it, or the last
	// start would not look there.
	Restart();
	Restart([&] { std::filesystem::rename(away, temp.Path()); });
	EXPECT_NE(Queue().GetFileByID(other), nullptr);
	CPreferences::TempDir = folder;
}

TEST_F(Downloader, EndsWhenTheUserHasTheFileFromSomewhereElse)
{
	const SharedContent content(1000);
	CPartFile& file = Download(content);
	Receive(file, content, 0, 500);
	// The same bytes under another name, so the hash is what connects this file with the download.
	WriteWholeFile(incoming.File("A copy"), content.bytes);
	last_write_time(
	    incoming.Path() / "A copy", std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
	settings.Prefs().SetSharedFolders({CPath(wxString::FromUTF8(incoming.Path().string()))});
	peer.transfers.sharedfiles->Reload();
	ASSERT_TRUE(TickUntil([&] { return Queue().GetFileByID(content.hash) == nullptr; }));
	ASSERT_NE(peer.transfers.sharedfiles->GetFileByID(content.hash), nullptr);
	EXPECT_FALSE(peer.transfers.sharedfiles->GetFileByID(content.hash)->IsPartFile());
	// The download has ended because the user has the file, so its hash must not be remembered as
	// something he didn't want.
	EXPECT_FALSE(peer.transfers.canceledfiles->IsCanceledFile(content.hash));
}

TEST_F(Downloader, DoesNotEndForAFileWithItsPartHashes)
{
	const SharedContent content(PARTSIZE + 10);
	CPartFile& file = Download(content);
	Receive(file, content, 0, 500);
	SharePartHashes(*this, content);
	// The shared file has the same hash but just 32 bytes. The size has to be compared too, or the
	// download would be given up for a file with other content.
	ASSERT_EQ(Queue().GetFileByID(content.hash), &file);
	EXPECT_FALSE(file.IsDeletePending());
}

TEST_F(Downloader, BeginsAndEndsBesideAFileWithItsPartHashes)
{
	const SharedContent content(PARTSIZE + 10);
	SharePartHashes(*this, content);
	ASSERT_TRUE(Queue().AddLink(content.Link()));
	CPartFile& file = WaitForFiles(content);
	// With the part hashes each part can be proved on its own, although another file is already
	// known under this hash.
	ASSERT_TRUE(file.TakeHashSet(content.parts));
	ReceivePart(file, content, 0);
	ReceivePart(file, content, 1);
	ASSERT_TRUE(TickUntil([&] { return !file.IsPartFile(); }));
	EXPECT_EQ(ReadWholeFile(file.GetFilePath().JoinPaths(file.GetFileName()).GetNative()), content.bytes);
	// Both files have the same hash, but the list has room for one of them. The finished download
	// has to take the place of the small one.
	EXPECT_EQ(peer.transfers.sharedfiles->GetFileByID(content.hash), &file) << "others want this one";
}

TEST_F(Downloader, DoesNotEndForAnotherFileWithTheNameSizeAndDateOfItsOldRecord)
{
	const SharedContent content(1000);
	HashedFile disc1 = SmallFile("VTS_01_1.VOB", 0, std::time(nullptr) - 3600, 1000);
	// The record now ties this name, size and date to the hash of the download, although the file
	// on the disk will hold something else.
	disc1.fileHash = content.hash; // an older version has stored it, and the user has deleted it since
	peer.transfers.knownfiles->AddKnownFile(std::make_unique<CKnownFile>(disc1), false);
	CPartFile& file = Download(content);
	Receive(file, content, 0, 500);
	const std::filesystem::path disc2 = incoming.Path() / disc1.name.GetNative();
	WriteWholeFile(disc2.string(), std::string(1000, 'x'));
	// The seconds of the record are converted to the clock of the file system, so that both dates
	// are equal and the record seems to fit.
	last_write_time(disc2, std::filesystem::file_time_type(std::chrono::file_clock::from_sys(
	                           std::chrono::system_clock::from_time_t(disc1.modified))));
	settings.Prefs().SetSharedFolders({CPath(wxString::FromUTF8(incoming.Path().string()))});
	peer.transfers.sharedfiles->Reload();
	ASSERT_TRUE(TickUntil([&] { return log.Contains("All new files are hashed."); }));
	// A fitting record alone must not end the download, since the 1000 bytes on the disk are
	// different ones.
	EXPECT_EQ(Queue().GetFileByID(content.hash), &file);
}

TEST_F(Downloader, TheHashTreeSavesTheGoodBlocksOfACorruptPart)
{
	SharedContent content(PARTSIZE + 10);
	CPartFile& file = Download(content);
	LearnBlocks(file, content);
	// Spoils the first byte of the second block, so exactly one block of the part is wrong.
	const char right = std::exchange(content.bytes[ZQBLOCKSIZE], '!');
	ReceivePart(file, content, 0);
	ASSERT_TRUE(TickUntil([&] { return log.Contains("AICH successfully recovered "); }));
	// Of part 0 just the spoiled block is fetched again. The other 10 bytes are part 1, which
	// hasn't come yet.
	EXPECT_EQ(Missing(file), ZQBLOCKSIZE + 10);
	content.bytes[ZQBLOCKSIZE] = right;
	Receive(file, content, ZQBLOCKSIZE, ZQBLOCKSIZE);
	Receive(file, content, PARTSIZE, 10);
	ASSERT_TRUE(TickUntil([&] { return !file.IsPartFile(); }));
	EXPECT_EQ(ReadWholeFile(incoming.File("Some file.bin")), content.bytes);
}

TEST_F(Downloader, ACorruptPartStillComesFromOneSourceWhenItsHashTreeIsOnlyHearsay)
{
	for (const EAICHStatus status : {AICHSET_TRUSTED, AICHSET_VERIFIED}) {
		// The two rounds use different lengths, and so different hashes, because the first
		// download is still in the queue during the second.
		SharedContent content(PARTSIZE + (status == AICHSET_TRUSTED ? 10 : 20));
		CPartFile& file = Download(content);
		LearnBlocks(file, content);
		file.GetAICHHashSet().SetStatus(status);
		content.bytes[ZQBLOCKSIZE] = '!';
		ReceivePart(file, content, 0);
		// The good blocks are kept with either status. With 10 bytes in the second part, one block
		// and these 10 bytes are missing.
		ASSERT_TRUE(
		    TickUntil([&] { return Missing(file) == content.bytes.size() - PARTSIZE + ZQBLOCKSIZE; }));
		// Blocks saved by a tree that is merely trusted are no proof, so the part stays marked as
		// corrupt. A verified tree clears the mark.
		EXPECT_EQ(file.GetParts().IsCorrupt(0), status == AICHSET_TRUSTED);
	}
}

TEST_F(Downloader, TheHashTreeOfALiarAccusesNobody)
{
	const SharedContent content(PARTSIZE + 10);
	SharedContent lie(content);
	// Flips a bit in each byte, so no block of the lie can fit the right one.
	std::ranges::for_each(lie.bytes, [](char& byte) { byte ^= 1; });
	CPartFile& file = Download(content);
	LearnBlocks(file, lie); // its hash came with a link
	source = MakeClient(peer.transfers, CI2PAddress::FromBinary(CI2PAddress::Raw{1}));
	Receive(file, lie, 0, ZQBLOCKSIZE);
	source = MakeClient(peer.transfers, CI2PAddress::FromBinary(CI2PAddress::Raw{2}));
	// The first client has sent a wrong block that fits the false tree, and the second sends right
	// ones that don't. Judged by the tree alone, the honest client would be to blame.
	ReceivePart(file, content, 0, ZQBLOCKSIZE);
	ASSERT_TRUE(TickUntil([&] { return log.Contains("AICH successfully recovered "); }));
	EXPECT_FALSE(log.Contains("Banned client "));
	// Sends the right bytes again in each round, because the false tree may throw good blocks away
	// until the part's own hash proves them.
	EXPECT_TRUE(TickUntil([&] {
		ReceivePart(file, content, 0);
		return file.GetParts().IsProved(0);
	}));
	// The part's hash has proved bytes that the tree calls wrong, so the tree is given up.
	EXPECT_EQ(file.GetAICHHashSet().GetStatus(), AICHSET_ERROR);
}

TEST_F(Downloader, OneThatIsPausedAfterAFailureSaysThatItIsNotTriedAgain)
{
	const SharedContent content(1000);
	CPartFile& file = Download(content);
	CPreferences::IncomingDir = CPath(wxString::FromUTF8(incoming.File("stick/films")));
	peer.transfers.preferences.GetCategory(0).incomingDir = CPreferences::IncomingDir;
	Receive(file, content, 0, 1000);
	ASSERT_TRUE(TickUntil([&] { return file.GetStatus() == PartFileStatus::Error; }));
	file.PauseFile();
	// While paused the download isn't tried again, so the pause is shown in place of the error.
	EXPECT_EQ(file.GetStatus(), PartFileStatus::Paused);
	EXPECT_TRUE(file.ResumeFile());
	// The failure was kept behind the pause. Resuming shows it again, as the folder is still
	// missing.
	EXPECT_EQ(file.GetStatus(), PartFileStatus::Error);
}

TEST_F(Downloader, ADiskThatFailsForAWhileOnlyCostsTime)
{
	const SharedContent content(THREE_PARTS);
	ASSERT_TRUE(Queue().AddLink(wxString::FromUTF8(WithoutPartHashes(content))));
	CPartFile& file = WaitForFiles(content);
	const auto move = [&](const char* from, const char* to) {
		std::filesystem::rename(temp.File(from), temp.File(to));
	};
	// Without its file the next write must fail, while the folder itself stays usable.
	move("001.part", "away");
	ReceivePart(file, content, 0);
	ASSERT_TRUE(TickUntil([&] { return file.GetStatus() == PartFileStatus::Error; }));
	EXPECT_TRUE(log.Contains("Error while saving part-file: "));
	move("away", "001.part");
	// The bytes were kept in memory through the failure and are written once the file is back,
	// without being sent again.
	ASSERT_TRUE(TickUntil([&] { return Missing(file) < content.bytes.size(); }));

	move("001.part", "away");
	EXPECT_TRUE(file.TakeHashSet(content.parts)); // now it can be checked
	const std::size_t lines = log.Lines().size();
	// A new line in the log shows that the attempt to read the part has failed.
	ASSERT_TRUE(TickUntil([&] { return log.Lines().size() > lines; }));
	EXPECT_TRUE(file.IsReadyForData()) << "a failed read proves nothing";
	move("away", "001.part");
	// The part was not thrown away for the failed read, and it is hashed again once the file is
	// back.
	EXPECT_TRUE(TickUntil([&] { return file.GetParts().GetProved().get(0); }));
}

TEST_F(Downloader, WhatTheUserWantsWhileTheFileIsHashedHoldsAfterwards)
{
	for (const bool isResumed : {true, false}) {
		// One byte more in the first round gives the two downloads different hashes, since both
		// stay in the same queue.
		SharedContent content(THREE_PARTS + (isResumed ? 1 : 0));
		ASSERT_TRUE(Queue().AddLink(wxString::FromUTF8(WithoutPartHashes(content))));
		CPartFile& file = WaitForFiles(content);
		// The wrong byte makes the hash of the whole file fail, so the file goes back from
		// completing to downloading, where the wish of the user matters.
		content.bytes[1000] = '!';
		for (const std::size_t part : {0, 1, 2}) {
			ReceivePart(file, content, part);
		}
		ASSERT_TRUE(TickUntil([&] { return file.GetStatus() == PartFileStatus::Completing; }));
		isResumed ? file.StopFile() : file.PauseFile();
		if (isResumed) {
			file.ResumeFile();
		}
		ASSERT_TRUE(TickUntil([&] { return file.GetStatus() != PartFileStatus::Completing; }));
		// What was chosen last during the hashing holds: resumed after a stop it takes data again,
		// paused it doesn't.
		EXPECT_EQ(file.IsReadyForData(), isResumed);
	}
}
