/*
 * Makes single system calls on chosen files hang with strace, and checks that the daemon goes on
 * with its other work. WithHangingDisk puts the tracer in front of a daemon that starts, Hang
 * attaches it to one that runs. A test then gives the daemon work, checks by a missing or
 * unfinished file that the call hangs, and calls EndHang, after which the held work must be
 * completed. That check has to come before EndHang. The last test delays nothing: it has strace
 * write down the calls of the main thread and looks for the user's folders in them.
 */
#include <algorithm>
#include <sstream>

#include "daemon/core/FileSource.h"
#include "daemon/core/SteeredDaemon.h"
#include "daemon/files/PartMet.h"
#include "libs/common/Bytes.h"

using namespace std::chrono_literals;

namespace {

/// Writes a file that is old enough to be hashed at once.
void Put(const TempDir& folder, const std::string& name, const SharedContent& content)
{
	WriteWholeFile(folder.File(name), content.bytes);
	last_write_time(folder.Path() / name, std::filesystem::file_time_type::clock::now() - 1h);
}

constexpr const char* TRACER = "/usr/bin/strace";

/// With these the tracer makes the disk hang at each such call for the file, until EndHang.
std::vector<std::string> HangAt(const std::string& call, const std::string& file)
{
	// The delay comes before the call is carried out, so nothing has changed on the disk while it
	// hangs. -f takes in all threads, also those that do the writing, and the path keeps calls for
	// other files free.
	return {"-f", "-qq", "--signal=none", "--trace-path=" + file, "--trace=" + call,
	    "--inject=" + call + ":delay_enter=1000s", "--output=/dev/null"};
}

/// Starts another program, whose disk hangs.
std::vector<std::string> WithHangingDisk(const std::string& call, const std::string& file)
{
	std::vector<std::string> command = HangAt(call, file);
	// -D makes the tracer a grandchild, so the process that the test starts becomes the daemon
	// itself and its number leads FindTracer to the right status. The leak check of the address
	// sanitizer is off because it doesn't work under a tracer.
	command.insert(command.begin(), {TRACER, "-D", "--env=ASAN_OPTIONS=detect_leaks=0"});
	return command;
}

/// Who holds up its calls; 0 for nobody.
int FindTracer(const SteeredDaemon& daemon)
{
	const std::string key = "TracerPid:";
	// The line has a tab between the key and a number such as 1234. stoi skips the tab and stops
	// at the line's end.
	const std::string status = ReadWholeFile("/proc/" + std::to_string(daemon.GetProcess()) + "/status");
	return std::stoi(status.substr(status.find(key) + key.size()));
}

/// The disk of a daemon that runs hangs from now on. None of the fast ones: its brief waits would take hours.
class Hang {
public:
	Hang(SteeredDaemon& daemon, const std::string& call, const std::string& file)
	    : m_tracer(TRACER, GetOptions(daemon, call, file))
	{
		// Attaching takes a moment, and a call made before it would get through.
		daemon.WaitUntil("The hang", [&] { return FindTracer(daemon) != 0; });
	}

private:
	static std::vector<std::string> GetOptions(
	    const SteeredDaemon& daemon, const std::string& call, const std::string& file)
	{
		std::vector<std::string> options = HangAt(call, file);
		options.push_back("--attach=" + std::to_string(daemon.GetProcess()));
		return options;
	}

	Program m_tracer;
};

/// He goes, and they go on.
void EndHang(const SteeredDaemon& daemon)
{
	const int tracer = FindTracer(daemon);
	// A kill of process 0 would hit the test's own process group. Once the tracer is dead, the
	// kernel lets the daemon go and the held calls are carried out.
	ASSERT_NE(tracer, 0);
	kill(tracer, SIGKILL);
}

/// A user who shares one file.
struct Giver {
	Giver(EventLoop& loop, const Router& router, const std::string& name, const SharedContent& content,
	    Values settings = {}, std::vector<std::string> launcher = {})
	    : daemon(loop, router, std::move(settings), std::move(launcher))
	{
		// The file is in the folder before it is shared, and listed before the link is made, so
		// whoever gets the link finds it ready for download.
		Put(folder, name, content);
		daemon.Share(folder.Path().string());
		daemon.WaitForFile(EC_OP_GET_SHARED_FILES, name);
		link = LinkOf(content, name, {daemon.GetDest(EC_TAG_OWN_TCP_DEST)});
	}

	// Stands before the daemon and so outlives it.
	TempDir folder;
	SteeredDaemon daemon;
	std::string link; ///< to his file
};

void Download(SteeredDaemon& daemon, const std::string& link)
{
	EXPECT_EQ(
	    daemon.Ask(EC_OP_ADD_LINK, CECTag(EC_TAG_STRING, wxString::FromUTF8(link))).GetOpCode(), EC_OP_NOOP);
}

/// What the main thread of a daemon does with files. The daemon writes it down for each thread.
class MainThreadCalls {
public:
	[[nodiscard]] std::vector<std::string> GetLauncher() const
	{
		// -ff writes one file per thread, named by its number. -y adds the path to file
		// descriptors, so that a read or write can be found by its folder too, and -s0 leaves out
		// the data, in which a path could turn up by chance.
		return {"/usr/bin/strace", "-D", "-ff", "-y", "-s0", "-qq", "--seccomp-bpf", "--signal=none",
		    "--trace=%file,read,write,pread64,pwrite64,ftruncate,fallocate,fsync,syncfs,getdents64,fstatfs",
		    "--output=" + m_dir.File("calls"), "--env=ASAN_OPTIONS=detect_leaks=0"};
	}
	void Watch(const SteeredDaemon& daemon)
	{
		// The main thread has the number of the process. A new start gives another one, so this
		// has to be called again after it.
		m_file = m_dir.File("calls." + std::to_string(daemon.GetProcess()));
	}
	/// Those that name the folder, or a file in it.
	[[nodiscard]] std::string FindIn(const TempDir& folder) const
	{
		std::istringstream calls(ReadWholeFile(m_file));
		std::string found;
		for (std::string line; std::getline(calls, line);) {
			found += line.find(folder.Path().string()) == line.npos ? "" : line + "\n";
		}
		return found;
	}

private:
	TempDir m_dir;
	std::string m_file;
};

/// Of an earlier run.
void PutDownload(const TempDir& folder, const std::string& name)
{
	PartMet met;
	met.fileHash = SharedContent(5000).hash;
	met.name = name;
	met.size = 5000;
	// The gap covers bytes 0 to 4999, the whole size, which fits the empty part file: nothing has
	// been loaded yet.
	met.gaps = {{0, 4999}};
	WriteWholeFile(folder.File("001.part"), "");
	WriteWholeFile(folder.File("001.part.met"), std::string(AsCharacters(WritePartMet(met))));
}

} // namespace

TEST(HangingDisk, HoldsUpOneDownloadAndNothingElse)
{
	const SharedContent stuck(200'000); // little enough to be written at once
	const SharedContent other(300'000);
	const SharedContent own(400'000);
	const FastDaemons fast;
	EventLoop loop;
	const Router router(0, FAST_MANNERS);
	Giver first(loop, router, "stuck", stuck);
	Giver second(loop, router, "other", other);
	const TempDir temp;
	Giver user(loop, router, "own", own, {{"Pelda/TempDir", temp.Path().string()}},
	    WithHangingDisk("write", temp.File("001.part")));

	Download(user.daemon, first.link);
	// All 200,000 bytes count as done as soon as they have arrived, though their write hangs. From
	// here on the disk is what holds the file up.
	user.daemon.WaitForFile(EC_OP_GET_DLOAD_QUEUE, "stuck", [&](const CECTag& file) {
		return file.GetTagByNameSafe(EC_TAG_PARTFILE_SIZE_DONE).GetInt() == stuck.bytes.size();
	});
	const TempDir goodDisk;
	// New downloads go to another folder from now on, while the stuck one stays where it began.
	user.daemon.Set(EC_TAG_PREFS_DIRECTORIES,
	    CECTag(EC_TAG_DIRECTORIES_TEMP, wxString::FromUTF8(goodDisk.Path().string())));
	Download(user.daemon, second.link);
	Download(second.daemon, user.link);
	user.daemon.WaitUntil(
	    "The other download", [&] { return user.daemon.GetDownload("other").size() == other.bytes.size(); });
	second.daemon.WaitForDownload("own");
	EXPECT_TRUE(user.daemon.GetDownload("stuck").empty()) << "it didn't hang, or all did";

	EndHang(user.daemon);
	user.daemon.WaitForDownload("stuck");
	EXPECT_TRUE(user.daemon.GetDownload("stuck") == stuck.bytes);
	EXPECT_TRUE(user.daemon.GetDownload("other") == other.bytes);
	EXPECT_TRUE(second.daemon.GetDownload("own") == own.bytes);
	for (Giver* giver : {&first, &second, &user}) {
		giver->daemon.End();
	}
}

TEST(HangingDisk, HoldsUpOneUploadAndNothingElse)
{
	const SharedContent stuck(100'000); // one block
	const SharedContent other(300'000);
	const FastDaemons fast;
	EventLoop loop;
	const Router router(0, FAST_MANNERS);
	const TempDir incoming;
	Put(incoming, "stuck", stuck);
	Giver giver(loop, router, "other", other, {{"Pelda/IncomingDir", incoming.Path().string()}});
	giver.daemon.WaitForFile(EC_OP_GET_SHARED_FILES, "stuck");
	// The first run hashes the file without a tracer. With one, that reading would hang already
	// and the file couldn't be offered.
	giver.daemon.End();
	giver.daemon.StartWith(WithHangingDisk("read", incoming.File("stuck"))); // it has been hashed
	SteeredDaemon first(loop, router);
	SteeredDaemon second(loop, router);

	Download(first, LinkOf(stuck, "stuck", {giver.daemon.GetDest(EC_TAG_OWN_TCP_DEST)}));
	// The stuck upload has to be there before the second one asks, else nothing would show that
	// they don't hinder each other.
	giver.daemon.WaitUntil(
	    "The upload", [&] { return !giver.daemon.Ask(EC_OP_GET_UPLOAD_QUEUE).GetChildren().empty(); });
	Download(second, giver.link);
	second.WaitForDownload("other");
	EXPECT_EQ(giver.daemon.Ask(EC_OP_GET_STATISTICS).GetOpCode(), EC_OP_STATISTICS);
	EXPECT_TRUE(first.GetDownload("stuck").empty()) << "it didn't hang, or all did";

	EndHang(giver.daemon);
	first.WaitForDownload("stuck");
	EXPECT_TRUE(first.GetDownload("stuck") == stuck.bytes);
	EXPECT_TRUE(second.GetDownload("other") == other.bytes);
	for (SteeredDaemon* daemon : {&giver.daemon, &first, &second}) {
		daemon->End();
	}
}

TEST(HangingDisk, AnEndMeanwhileLosesNothing)
{
	const SharedContent stuck(200'000); // little enough to be written at once
	const FastDaemons fast;
	EventLoop loop;
	const Router router(0, FAST_MANNERS);
	Giver giver(loop, router, "stuck", stuck);
	const TempDir temp;
	SteeredDaemon user(loop, router, {{"Pelda/TempDir", temp.Path().string()}},
	    WithHangingDisk("write", temp.File("001.part")));
	(void)user.GetDest(EC_TAG_OWN_TCP_DEST); // else he may ask too early, and again much later
	Download(user, giver.link);
	user.WaitForFile(EC_OP_GET_DLOAD_QUEUE, "stuck", [&](const CECTag& file) {
		return file.GetTagByNameSafe(EC_TAG_PARTFILE_SIZE_DONE).GetInt() == stuck.bytes.size();
	});
	// With the giver gone, what is written later has to come from the user's memory.
	giver.daemon.End();

	const std::string lastSetting = user.GetFolder() + "orvex.conf.bak";
	// Its appearance will mark the end of all other work, so it mustn't be there yet.
	ASSERT_FALSE(std::filesystem::exists(lastSetting));
	EXPECT_EQ(user.Ask(EC_OP_SHUTDOWN).GetOpCode(), EC_OP_NOOP);
	user.WaitUntil("The end of all else", [&] { return std::filesystem::exists(lastSetting); });
	EXPECT_FALSE(ReadWholeFile(temp.File("001.part")) == stuck.bytes)
	    << "the disk came first, or didn't hang";
	EndHang(user);
	user.WaitForEnd();
	EXPECT_TRUE(ReadWholeFile(temp.File("001.part")) == stuck.bytes);
	EXPECT_TRUE(std::filesystem::exists(temp.File("001.part.met.seeds"))) << "it has forgotten its source";

	user.Start();
	// Start uses the same launcher, so the tracer is back and has to be ended again. The giver is
	// gone, so the download is completed from what the first run wrote.
	EndHang(user);
	user.WaitForDownload("stuck");
	EXPECT_TRUE(user.GetDownload("stuck") == stuck.bytes);
	user.End();
}

TEST(HangingDisk, HoldsNobodyUpWhileTheContactsOfKadAreWritten)
{
	const FastDaemons fast;
	EventLoop loop;
	const Router router(0, FAST_MANNERS);
	SteeredDaemon other(loop, router);
	SteeredDaemon user(loop, router);
	const std::string contacts = user.GetFolder() + "nodes.dat";
	user.End();
	// The list is written under this name and takes the name nodes.dat after the fsync, so a
	// missing nodes.dat shows that the call still hangs.
	user.StartWith(WithHangingDisk("fsync", user.GetFolder() + ".nodes.dat.new"));
	(void)user.GetDest(EC_TAG_OWN_UDP_DEST); // else there is nothing to write yet
	for (int time = 0; time < 2; ++time) {   // each has them written
		user.JoinKadThrough(other);
	}
	EXPECT_FALSE(std::filesystem::exists(contacts)) << "it didn't hang";

	EndHang(user);
	user.WaitUntil("The file", [&] { return std::filesystem::exists(contacts); });
	user.End();
	other.End();
}

TEST(HangingDisk, HoldsNobodyUpWhoLeavesKad)
{
	EventLoop loop; // time passes as always: a brief wait would take hours in a fast daemon
	const Router router(0, FAST_MANNERS);
	SteeredDaemon user(loop, router);
	user.End();
	const std::string index = user.GetFolder() + "load_index.dat";
	// The earlier run may have left an index, and then its presence would prove nothing below.
	std::filesystem::remove(index);
	std::filesystem::remove(user.GetFolder() + "i2psessions.dat"); // this router takes a key back at once
	user.StartWith(WithHangingDisk("fsync", user.GetFolder() + ".load_index.dat.new"));
	const auto isInKad = [&user] { return (user.GetState().GetInt() & EC_STATE_KAD_RUNNING) != 0; };
	EXPECT_EQ(user.Ask(EC_OP_KAD_START).GetOpCode(), EC_OP_NOOP);
	user.WaitUntil("The start of Kad", isInKad);

	EXPECT_EQ(user.Ask(EC_OP_KAD_STOP).GetOpCode(), EC_OP_NOOP);
	EXPECT_FALSE(std::filesystem::exists(index)) << "it didn't hang";
	// The daemon accepts the wish at once but starts Kad when the index of the last stop is
	// written, which the two checks of isInKad show.
	EXPECT_EQ(user.Ask(EC_OP_KAD_START).GetOpCode(), EC_OP_NOOP);
	EXPECT_FALSE(isInKad()) << "it has begun with an old index";
	EndHang(user);
	user.WaitUntil("The next start of Kad", isInKad);
	EXPECT_TRUE(std::filesystem::exists(index));
	user.End();
}

TEST(HangingDisk, HoldsNobodyUpWhileTheLogIsWritten)
{
	EventLoop loop;
	const Router router;
	SteeredDaemon user(loop, router);
	const Hang hang(user, "write", user.GetFolder() + "logfile");
	Download(user, LinkOf(SharedContent(1000), "film one", {}));
	Download(user, LinkOf(SharedContent(2000), "film two", {}));
	user.WaitForFile(EC_OP_GET_DLOAD_QUEUE, "film two");
	EXPECT_EQ(user.GetLog().find("film"), std::string::npos) << "it didn't hang";
	EndHang(user);
	user.WaitUntil(
	    "All lines", [&] { return user.GetLog().find("Downloading film two") != std::string::npos; });
	// A missing line gives npos, the largest value, so the first one has to be there as well as to
	// come first.
	EXPECT_LT(user.GetLog().find("Downloading film one"), user.GetLog().find("Downloading film two"));
	user.End();
}

TEST(HangingDisk, HoldsNobodyUpWhenADownloadHasItsFiles)
{
	EventLoop loop;
	const Router router;
	const SharedContent film(1000);
	const std::string promise = "Promised/" + film.hash.Encode().utf8_string() + ".part.met";
	// Two moments at which a new download touches the disk: when the promise is taken away and
	// when .tempdirs.dat.new is flushed.
	for (const auto& [call, name] : std::vector<std::pair<std::string, std::string>>{
	         {"unlink", promise}, {"fsync", ".tempdirs.dat.new"}}) {
		SCOPED_TRACE(name);
		SteeredDaemon user(loop, router);
		const std::string file = user.GetFolder() + name;
		const Hang hang(user, call, file);
		Download(user, LinkOf(film, "film", {}));
		// The met file and the file of the held call together show that the daemon has come as far
		// as that call.
		user.WaitUntil("Its files", [&] {
			return std::filesystem::exists(user.GetFolder() + "Temp/001.part.met") &&
			       std::filesystem::exists(file);
		});
		Download(user, LinkOf(SharedContent(2000), "other film", {}));
		user.WaitForFile(EC_OP_GET_DLOAD_QUEUE, "other film");
		EXPECT_TRUE(std::filesystem::exists(file)) << "it didn't hang";
		EndHang(user);
		// In either case the file goes: by the unlink itself, or by its change of name after the
		// fsync.
		user.WaitUntil("The disk", [&] { return !std::filesystem::exists(file); });
		user.End();
	}
}

TEST(HangingDisk, HoldsNobodyUpWhoGetsAFileAndIsRemembered)
{
	EventLoop loop;
	const Router router(0, FAST_MANNERS);
	const SharedContent film(300'000);
	// Nobody compresses it, so that he is there for some seconds.
	Giver giver(loop, router, "film.zip", film, {{"Pelda/MaxUpload", "100"}});
	const std::string receivers = giver.daemon.GetFolder() + "lastpeers.dat";
	const Hang hang(giver.daemon, "write", giver.daemon.GetFolder() + ".lastpeers.dat.new");
	SteeredDaemon user(loop, router);
	Download(user, giver.link);
	user.WaitForDownload("film.zip");
	EXPECT_TRUE(user.GetDownload("film.zip") == film.bytes);
	EXPECT_FALSE(std::filesystem::exists(receivers)) << "it didn't hang";
	EndHang(giver.daemon);
	giver.daemon.WaitUntil("The file", [&] { return std::filesystem::exists(receivers); });
	user.End();
	giver.daemon.End();
}

TEST(HangingDisk, HoldsUpNeitherTheStartNorTheEnd)
{
	EventLoop loop; // time passes as always: a brief question would take hours in a fast daemon
	const Router router;
	const TempDir dead;
	PutDownload(dead, "old film");
	// %file stands for all calls that take a file name, so even a look into the folder hangs.
	SteeredDaemon user(loop, router, {{"Pelda/TempDir", dead.Path().string()}},
	    WithHangingDisk("%file", dead.Path().string()));
	const TempDir goodDisk;
	const auto useDisk = [&user](const TempDir& disk) {
		user.Set(EC_TAG_PREFS_DIRECTORIES,
		    CECTag(EC_TAG_DIRECTORIES_TEMP, wxString::FromUTF8(disk.Path().string())));
	};
	useDisk(goodDisk);
	Download(user, LinkOf(SharedContent(300'000), "new film", {}));
	user.WaitUntil("Its file", [&] { return std::filesystem::exists(goodDisk.File("001.part.met")); });
	// The setting names the dead disk again, so the next start has to find the new film elsewhere,
	// in a folder that is no longer set.
	useDisk(dead);

	// Found out now, because the status of the process can't be read once it has gone.
	const int tracer = FindTracer(user);
	ASSERT_NE(tracer, 0);
	EXPECT_EQ(user.Ask(EC_OP_SHUTDOWN).GetOpCode(), EC_OP_NOOP);
	user.WaitUntil("The end of all else",
	    [&] { return user.GetLog().find("A disk doesn't answer.") != std::string::npos; });
	kill(tracer, SIGKILL); // it doesn't see that the process has gone
	user.WaitForEnd();
	user.Start(); // to hang again
	user.WaitForFile(EC_OP_GET_DLOAD_QUEUE, "new film");
	// The old film lies on the dead disk and can appear after this; the new one was listed before
	// it.
	EndHang(user);
	user.WaitForFile(EC_OP_GET_DLOAD_QUEUE, "old film");
	user.End();
}

TEST(HangingDisk, TheMainThreadTouchesNoFileOfItsUser)
{
	const SharedContent film(200'000);
	const SharedContent song(100'000);
	const FastDaemons fast;
	EventLoop loop;
	const Router router(0, FAST_MANNERS);
	Giver giver(loop, router, "film", film);
	const TempDir temp;
	const TempDir incoming;
	const TempDir signature;
	const TempDir category;
	MainThreadCalls calls;
	SteeredDaemon user(loop, router,
	    {{"Pelda/TempDir", temp.Path().string()}, {"Pelda/IncomingDir", incoming.Path().string()},
	        {"Pelda/OnlineSignature", "1"}, {"Pelda/OnlineSignatureUpdate", "0"},
	        {"Pelda/OSDirectory", signature.Path().string()}, {"General/Count", "1"},
	        {"Cat#1/Title", "Films"}, {"Cat#1/Incoming", category.Path().string()}},
	    calls.GetLauncher());
	calls.Watch(user);
	(void)user.GetDest(EC_TAG_OWN_TCP_DEST); // else he may ask too early, and again much later

	const TempDir shared;
	Put(shared, "song", song);
	user.Share(shared.Path().string());
	user.WaitForFile(EC_OP_GET_SHARED_FILES, "song");
	Download(user, giver.link);
	user.WaitUntil("The film", [&] { return ReadWholeFile(incoming.File("film")) == film.bytes; });
	user.WaitUntil("Room for the next file",
	    [&] { return user.GetLog().find("Finished downloading: film") != std::string::npos; });
	user.WaitForFile(EC_OP_GET_SHARED_FILES, "film");
	Download(user, giver.link); // once more
	EXPECT_EQ(user.Ask(EC_OP_RELOAD_SHARED_FILES).GetOpCode(), EC_OP_NOOP);
	// It has no source and so stays unfinished, which gives the second run a download to load.
	Download(user, LinkOf(SharedContent(300'000), "never", {}));
	user.WaitUntil("Its file", [&] { // the film may still have the first number
		return std::ranges::any_of(std::filesystem::directory_iterator(temp.Path()),
		    [](const auto& file) { return file.path().extension() == ".met"; });
	});
	// A new signature shows that the daemon wrote one while it was watched.
	std::filesystem::remove(signature.File("orvexsig.dat"));
	user.WaitUntil("The signature", [&] { return std::filesystem::exists(signature.File("orvexsig.dat")); });
	const auto expectNone = [&] {
		for (const TempDir* folder : {&temp, &incoming, &shared, &signature, &category}) {
			EXPECT_EQ(calls.FindIn(*folder), "");
		}
	};
	// The check follows the end, so that the calls of the shutdown count too.
	user.End();
	expectNone();
	user.Start(); // with a download and a shared folder
	calls.Watch(user);
	user.WaitForFile(EC_OP_GET_DLOAD_QUEUE, "never");
	user.WaitForFile(EC_OP_GET_SHARED_FILES, "song");
	user.End();
	expectNone();
	giver.daemon.End();
}
