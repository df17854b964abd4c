/*
 * Runs the task that brings a finished download from its temporary folder to the folder for
 * finished files, and checks what lies in both afterwards. The basic fixture uses folders where a
 * rename works; the derived one puts the target on another file system, so that the data must be
 * copied, which can be interrupted, run out of room or meet another copy. Refused names and files
 * that can't be removed are simulated by replacing a system call and by mounting. As the task runs
 * on the caller's thread, each test sees the finished state when Complete returns.
 */
#include "daemon/files/CompletionTask.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <system_error>
#include <thread>

#include <sched.h>
#include <sys/mount.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include "FlushedFiles.h"
#include "TaskResult.h"
#include "daemon/files/Disks.h"
#include "daemon/files/PartMetFiles.h"
#include "support/CapturedLog.h"
#include "support/FullDisk.h"
#include "support/OwnWorld.h"
#include "support/TempDir.h"

namespace fs = std::filesystem;

namespace {

CPath PathOf(const std::string& path)
{
	return CPath(wxString::FromUTF8(path));
}

// The set sorts the names, as a directory is read in no particular order. Each name is followed by
// a space, so an empty folder gives "" and the results for two folders can be joined.
std::string Files(const TempDir& dir)
{
	std::set<std::string> names;
	for (const auto& entry : fs::directory_iterator(dir.Path())) {
		names.insert(entry.path().filename());
	}
	std::string text;
	for (const std::string& name : names) {
		text += name + " ";
	}
	return text;
}

// Starts each test with the four files of one download. The members that `folders` is made from,
// `incoming` and `config`, must stay declared before it, as members are initialized in the order
// of their declaration.
struct CompletionTask : testing::Test {
	CompletionTask()
	{
		for (const char* name : {"001.part", "001.part.met", "001.part.met.bak", "001.part.met.seeds"}) {
			WriteWholeFile(temp.File(name), "data");
		}
	}

	/// The name under which the file arrives, "" when it doesn't.
	std::string Complete(const std::string& name, const std::stop_token& stop = {})
	{
		TaskResult<MovedFile> result;
		CCompletionTask task(
		    PathOf(temp.File("001.part.met")), PathOf(name), folders, isDeleted, result.Receiver());
		task.Run(stop);
		const MovedFile file = result.Take().value();
		// Kept for tests that ask for the reason, as the returned name is merely empty after a
		// failure.
		error = file.error;
		return file.path.IsOk() ? fs::path(file.path.GetNative()).filename().string() : "";
	}
	[[nodiscard]] std::error_code FindObstacle() const
	{
		return CCompletionTask::FindObstacle(PathOf(temp.File("001.part.met")), folders);
	}

	TempDir temp;
	TempDir incoming;
	CapturedLog log;
	std::shared_ptr<std::atomic<bool>> isDeleted = std::make_shared<std::atomic<bool>>(false);
	TempDir config;
	// The category's folder can't be made, because "away" above it doesn't exist, so files arrive
	// in `incoming` instead.
	FinishedFolders folders{.category = PathOf(incoming.File("away/films")),
	    .incoming = PathOf(incoming.File("")),
	    .settings = PathOf(config.File("")),
	    .disks = CDisks(wxString::FromUTF8(config.File("")))};
	std::error_code error; ///< why the last one could not be moved
};

/// For as long as it lives a rename to some names is refused, as by encrypted folders and old sticks.
class FussyDisk {
public:
	FussyDisk() { s_isThere = true; }
	~FussyDisk() { s_isThere = false; }
	FussyDisk(const FussyDisk&) = delete;
	FussyDisk& operator=(const FussyDisk&) = delete;

	// An empty std::errc, which is 0, lets the name pass. The length is counted in bytes, not
	// letters, and is checked first, so a name that is both too long and not ASCII is reported as
	// too long.
	static std::errc Check(const std::string& name)
	{
		constexpr std::size_t LONGEST = 143;
		// The bytes of a UTF-8 letter beyond ASCII are above 127, which makes them negative in a
		// signed char.
		const auto isAscii = [](char letter) { return letter >= 0; };
		return !s_isThere                           ? std::errc()
		       : name.size() > LONGEST              ? std::errc::filename_too_long
		       : std::ranges::all_of(name, isAscii) ? std::errc()
		                                            : std::errc::no_such_file_or_directory;
	}

private:
	static inline std::atomic<bool> s_isThere = false;
};

/// The finished files lie on another file system, where a rename leads nowhere.
struct CompletionTaskAcrossDisks : CompletionTask {
	// Replaces the folder by a link of the same path, so `folders` and the paths used by the tests
	// stay valid while the files really land in `memory`.
	CompletionTaskAcrossDisks()
	{
		fs::remove_all(incoming.Path());
		fs::create_directory_symlink(memory.Path(), incoming.Path());
	}

	TempDir memory{"/dev/shm"};
};

/// A file that can't be removed, for as long as this lives.
class HeldFile {
public:
	// Mounts the file onto itself, since a mount point can't be unlinked. The order matters: first
	// a mount namespace of its own, then private propagation for everything in it, and then the
	// mount, which would otherwise show up outside. Without the right to do so m_isHeld stays
	// false.
	explicit HeldFile(std::string path) : m_path(std::move(path))
	{
		try {
			LeaveTheOthers(CLONE_NEWNS); // what is mounted from now on stays between us
		} catch (const std::system_error&) {
			return;
		}
		m_isHeld = mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
		           mount(m_path.c_str(), m_path.c_str(), nullptr, MS_BIND, nullptr) == 0;
	}
	~HeldFile()
	{
		if (m_isHeld) {
			// Detaching works even while something still has the file open, so the file can be
			// removed afterwards.
			umount2(m_path.c_str(), MNT_DETACH);
		}
	}
	HeldFile(const HeldFile&) = delete;
	HeldFile& operator=(const HeldFile&) = delete;

	/// False where this user may not mount anything.
	[[nodiscard]] bool IsHeld() const { return m_isHeld; }

private:
	std::string m_path;
	bool m_isHeld = false;
};

} // namespace

/// Takes the place of the system's function in this program.
extern "C" int renameat2(int fromDir, const char* from, int toDir, const char* to, unsigned flags) noexcept
{
	// Only the last component of the target is checked, not its folders. A name that passes sets
	// errno to 0, and the real call then sets it itself if it fails.
	errno = static_cast<int>(FussyDisk::Check(fs::path(to).filename()));
	return errno != 0 ? -1 : static_cast<int>(syscall(SYS_renameat2, fromDir, from, toDir, to, flags));
}

// TakeFlushedFiles is called once beforehand with its result dropped, so that the later call tells
// about this download.
TEST_F(CompletionTask, MovesTheFileAndDeletesWhatBelongsToTheDownload)
{
	(void)TakeFlushedFiles();
	EXPECT_EQ(Complete("movie.avi"), "movie.avi");
	EXPECT_EQ(Files(temp), "");
	EXPECT_EQ(ReadWholeFile(incoming.File("movie.avi")), "data");
	EXPECT_TRUE(std::ranges::count(TakeFlushedFiles(), "001.part")) << "a power failure would empty it";
	EXPECT_EQ(log.Lines(), std::vector<std::string>{});
}

TEST_F(CompletionTask, NothingStaysOfAFileThatWasDeletedMeanwhile)
{
	*isDeleted = true;
	// The flag is shared with the task and is already set when it starts. No file of the download
	// may be left in either folder.
	EXPECT_EQ(Complete("movie.avi"), "");
	EXPECT_EQ(Files(temp) + Files(incoming), "");
}

TEST_F(CompletionTask, NeverReplacesAFile)
{
	WriteWholeFile(incoming.File("movie.avi"), "other");
	WriteWholeFile(incoming.File("movie(0).avi"), "other");
	// Numbers start at 0 and the first free one is taken: "movie.avi" and "movie(0).avi" exist, so
	// 1 is next.
	EXPECT_EQ(Complete("movie.avi"), "movie(1).avi");
	EXPECT_EQ(ReadWholeFile(incoming.File("movie.avi")), "other");
	EXPECT_TRUE(log.Contains("The file 'movie.avi' already exists, new file renamed to 'movie(1).avi'."));
}

TEST_F(CompletionTask, EveryNameIsMadeUsable)
{
	const std::string longName(300, 'x');
	// A name may have 255 bytes, with the ending kept: 251 + 4 for ".avi". In the last row cutting
	// 256 bytes to 255 removes the "-", and only then does the name end in ".part.met". The dot
	// must therefore be replaced after the cut, which gives 246 + 9 = 255.
	for (const auto& [name, expected] : std::vector<std::pair<std::string, std::string>>{
	         {"..", "Unknown"},
	         {"a:b?.avi", "ab.avi"},
	         {"book\u202Efdp.exe", "bookfdp.exe"}, // which reads as "bookexe.pdf"
	         {".profile", "_.profile"}, // file managers hide it, and a shell runs it where it lies in a home
	         {"film.avi~", "film.avi"}, // as the backups of editors are called, which nobody sees either
	         {"002.part.met", "002_part.met"}, // with downloads in the same folder it would become one
	         {longName + ".avi", longName.substr(0, 251) + ".avi"},
	         {longName.substr(0, 246) + ".part-.met", longName.substr(0, 246) + "_part.met"}, // when it is cut
	     }) {
		// The round before has moved the data away, so each name needs a new file.
		WriteWholeFile(temp.File("001.part"), "data");
		EXPECT_EQ(Complete(name), expected);
	}
	EXPECT_TRUE(log.Contains("The filename '..' is invalid and has been renamed to 'Unknown'."));
}

TEST_F(CompletionTask, ANameThatItsDiskRefusesIsMadeSimpler)
{
	const FussyDisk disk;
	const std::string longName(200, 'x');
	// The rows build on each other, as the files stay in the target folder. With at most 143
	// bytes, 139 + 4 fit first; then the name is taken and "(0)" costs three more letters, 136 + 3
	// + 4. The last row shortens to the same name and gets "(1)".
	for (const auto& [name, expected] : std::vector<std::pair<std::string, std::string>>{
	         {"caf\u00e9.txt", "caf_.txt"},
	         {longName + ".avi", longName.substr(0, 139) + ".avi"},
	         {longName + ".avi", longName.substr(0, 136) + "(0).avi"},
	         {longName + "\u00e9.avi", longName.substr(0, 136) + "(1).avi"},
	     }) {
		WriteWholeFile(temp.File("001.part"), "data");
		EXPECT_EQ(Complete(name), expected);
	}
	EXPECT_TRUE(log.Contains("The filename 'caf\u00e9.txt' is invalid and has been renamed to 'caf_.txt'."));
}

TEST_F(CompletionTask, NoNameMakesAFileOneOfTheSettings)
{
	// With the settings in the same folder, a file called like one of them would be read as such,
	// so its name gets a "_" in front.
	folders.settings = folders.incoming;
	EXPECT_EQ(Complete("shareddir.dat"), "_shareddir.dat");
}

TEST_F(CompletionTask, AFailureLeavesTheDownloadAsItWas)
{
	fs::remove(temp.File("001.part"));
	EXPECT_EQ(Complete("movie.avi"), "");
	// The backup of the .met file is gone even though the move failed; the .met file itself and
	// the seeds stay.
	EXPECT_EQ(Files(temp), "001.part.met 001.part.met.seeds ");
}

TEST_F(CompletionTaskAcrossDisks, CopiesTheFile)
{
	WriteWholeFile(incoming.File("movie.avi"), "other");
	// A foreign file that is named like an unfinished copy must survive, and it doesn't keep the
	// task from using "movie(0).avi".
	WriteWholeFile(incoming.File("movie(0).avi.new"), "other");
	EXPECT_EQ(Complete("movie.avi"), "movie(0).avi");
	EXPECT_EQ(ReadWholeFile(incoming.File("movie(0).avi")), "data");
	EXPECT_EQ(ReadWholeFile(incoming.File("movie(0).avi.new")), "other");
	EXPECT_EQ(Files(temp), "");
}

TEST_F(CompletionTaskAcrossDisks, TwoOfOneNameArriveWholeFromTwoFoldersAtTheSameTime)
{
	constexpr std::uintmax_t SIZE = 64'000'000;
	const TempDir second;
	WriteWholeFile(second.File("001.part"), "");
	fs::resize_file(temp.File("001.part"), SIZE);
	// One byte more tells the two files apart, so the sum of the sizes at the end proves that both
	// came whole and neither replaced the other: 64,000,000 + 64,000,001.
	fs::resize_file(second.File("001.part"), SIZE + 1);
	{
		const auto complete = [this](const TempDir& from) {
			CCompletionTask task(PathOf(from.File("001.part.met")), PathOf("movie.avi"), folders, isDeleted,
			    [](const MovedFile&) {});
			task.Run({});
		};
		// The jthread joins at the end of this block, so both copies are finished before the
		// folder is looked at.
		const std::jthread other([&] { complete(second); });
		complete(temp);
	}
	ASSERT_EQ(Files(memory), "movie(0).avi movie.avi ");
	EXPECT_EQ(fs::file_size(incoming.File("movie.avi")) + fs::file_size(incoming.File("movie(0).avi")),
	    2 * SIZE + 1);
}

TEST_F(CompletionTaskAcrossDisks, AFullDiskOrAStopLeavesNoHalfFile)
{
	{
		// The data has 4 bytes and 2 are allowed. FindObstacle must foresee the same error that
		// the copy then meets.
		const FullDisk full(2);
		EXPECT_EQ(FindObstacle(), std::errc::file_too_large);
		EXPECT_EQ(Complete("movie.avi"), "");
		EXPECT_EQ(error, std::errc::file_too_large);
	}
	EXPECT_EQ(FindObstacle(), std::error_code());
	std::stop_source stop;
	// The stop is requested before the task starts, so the copy must give up and leave the
	// original in place.
	stop.request_stop();
	EXPECT_EQ(Complete("movie.avi", stop.get_token()), "");
	EXPECT_EQ(Files(memory), "");
	EXPECT_EQ(Files(temp), "001.part 001.part.met 001.part.met.seeds ");
}

TEST_F(CompletionTaskAcrossDisks, AKillDuringTheCopyLeavesOneWholeFile)
{
	const std::string copy = incoming.File("movie.avi");
	// The kill comes either in the middle of the copy, with "da" under the temporary name that
	// NoteCopy returns, or after it, with the whole file under its final name and the original
	// still there. Both must end with one file, not with an additional "movie(0).avi".
	for (const bool isWhole : {false, true}) {
		WriteWholeFile(temp.File("001.part"), "data");
		const std::string half = NoteCopy(PathOf(temp.File("001.part.met")), PathOf(copy));
		WriteWholeFile(isWhole ? copy : half, isWhole ? "data" : "da");
		WriteWholeFile(temp.File(".001.part.met.copy.new"), "/dev/s"); // of an earlier note
		EXPECT_EQ(Complete("movie.avi"), "movie.avi");
		EXPECT_EQ(Files(memory), "movie.avi ");
		EXPECT_EQ(ReadWholeFile(copy), "data");
		EXPECT_EQ(Files(temp), "");
		// Frees the name for the second round.
		fs::remove(copy);
	}
}

TEST_F(CompletionTaskAcrossDisks, AnOriginalThatCannotBeRemovedIsRemovedByTheNextStart)
{
	{
		const HeldFile held(temp.File("001.part"));
		if (!held.IsHeld()) {
			GTEST_SKIP() << "this user may not mount anything";
		}
		EXPECT_EQ(Complete("movie.avi"), "movie.avi");
	}
	// The copy has arrived but the original couldn't go, so its .met file must remain. The second
	// run then recognizes the copy by the note and just cleans up, instead of making
	// "movie(0).avi".
	EXPECT_EQ(ListPartMets(PathOf(temp.File(""))).size(), 1U) << "the next start must find it";
	EXPECT_EQ(Complete("movie.avi"), "movie.avi");
	EXPECT_EQ(Files(memory), "movie.avi ");
	EXPECT_EQ(Files(temp), "");
}

TEST_F(CompletionTaskAcrossDisks, AnotherFileOfThatNameAndSizeIsNoCopy)
{
	const std::string copy = incoming.File("VTS_01_1.VOB");
	(void)NoteCopy(PathOf(temp.File("001.part.met")), PathOf(copy)); // killed before there was anything
	// "disc" is as long as "data", so neither the note nor the size may be taken as proof that
	// this is the copy.
	WriteWholeFile(copy, "disc");
	EXPECT_EQ(Complete("VTS_01_1.VOB"), "VTS_01_1(0).VOB");
	EXPECT_EQ(ReadWholeFile(incoming.File("VTS_01_1(0).VOB")), "data");
	EXPECT_EQ(ReadWholeFile(copy), "disc");
}

TEST_F(CompletionTaskAcrossDisks, AnotherDaemonMayCopyOneOfThatNameToTheSameFolder)
{
	const CPath target = PathOf(incoming.File("movie.avi"));
	const TempDir others;
	// The name of the half copy depends on the download as well as on the target, so two downloads
	// with the same target don't write to the same file.
	const std::string half = NoteCopy(PathOf(others.File("001.part.met")), target);
	WriteWholeFile(half, "half of theirs");
	EXPECT_EQ(Complete("movie.avi"), "movie.avi");
	EXPECT_EQ(ReadWholeFile(half), "half of theirs");
}
