#include "daemon/files/CompletionTask.h"

#include <gtest/gtest.h>

#include "TaskResult.h"
#include "support/CapturedLog.h"
#include "support/FullDisk.h"
#include "support/TempDir.h"

namespace fs = std::filesystem;

namespace {

CPath PathOf(const std::string& path)
{
	return CPath(wxString::FromUTF8(path));
}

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
		TaskResult<CPath> result;
		CCompletionTask task(PathOf(temp.File("001.part.met")), PathOf(name), PathOf(incoming.File("gone")),
		    PathOf(incoming.File("")), isDeleted, result.Receiver());
		task.Run(stop);
		const CPath path = result.Take().value();
		return path.IsOk() ? fs::path(path.GetNative()).filename().string() : "";
	}

	TempDir temp;
	TempDir incoming;
	CapturedLog log;
	std::shared_ptr<std::atomic<bool>> isDeleted = std::make_shared<std::atomic<bool>>(false);
};

/// The finished files lie on another file system, where a rename leads nowhere.
struct CompletionTaskAcrossDisks : CompletionTask {
	CompletionTaskAcrossDisks()
	{
		fs::remove_all(incoming.Path());
		fs::create_directory_symlink(memory.Path(), incoming.Path());
	}

	TempDir memory{"/dev/shm"};
};

} // namespace

TEST_F(CompletionTask, MovesTheFileAndDeletesWhatBelongsToTheDownload)
{
	EXPECT_EQ(Complete("movie.avi"), "movie.avi");
	EXPECT_EQ(Files(temp), "");
	EXPECT_EQ(ReadWholeFile(incoming.File("movie.avi")), "data");
	EXPECT_EQ(log.Lines(), std::vector<std::string>{});
}

TEST_F(CompletionTask, NothingStaysOfAFileThatWasDeletedMeanwhile)
{
	*isDeleted = true;
	EXPECT_EQ(Complete("movie.avi"), "");
	EXPECT_EQ(Files(temp) + Files(incoming), "");
}

TEST_F(CompletionTask, NeverReplacesAFile)
{
	WriteWholeFile(incoming.File("movie.avi"), "other");
	WriteWholeFile(incoming.File("movie(0).avi"), "other");
	EXPECT_EQ(Complete("movie.avi"), "movie(1).avi");
	EXPECT_EQ(ReadWholeFile(incoming.File("movie.avi")), "other");
	EXPECT_TRUE(log.Contains("The file 'movie.avi' already exists, new file renamed to 'movie(1).avi'."));
}

TEST_F(CompletionTask, EveryNameIsMadeUsable)
{
	const std::string longName(300, 'x');
	for (const auto& [name, expected] : std::vector<std::pair<std::string, std::string>>{
	         {"..", "Unknown"},
	         {"a:b?.avi", "ab.avi"},
	         {longName + ".avi", longName.substr(0, 251) + ".avi"},
	     }) {
		WriteWholeFile(temp.File("001.part"), "data");
		EXPECT_EQ(Complete(name), expected);
	}
	EXPECT_TRUE(log.Contains("The filename '..' is invalid and has been renamed to 'Unknown'."));
}

TEST_F(CompletionTask, AFailureLeavesTheDownloadAsItWas)
{
	fs::remove(temp.File("001.part"));
	EXPECT_EQ(Complete("movie.avi"), "");
	EXPECT_EQ(Files(temp), "001.part.met 001.part.met.seeds ");
}

TEST_F(CompletionTaskAcrossDisks, CopiesTheFile)
{
	WriteWholeFile(incoming.File("movie.avi"), "other");
	WriteWholeFile(incoming.File("movie(0).avi.new"), "other");
	EXPECT_EQ(Complete("movie.avi"), "movie(0).avi");
	EXPECT_EQ(ReadWholeFile(incoming.File("movie(0).avi")), "data");
	EXPECT_EQ(ReadWholeFile(incoming.File("movie(0).avi.new")), "other");
	EXPECT_EQ(Files(temp), "");
}

TEST_F(CompletionTaskAcrossDisks, AFullDiskOrAStopLeavesNoHalfFile)
{
	{
		const FullDisk full(2);
		EXPECT_EQ(Complete("movie.avi"), "");
	}
	std::stop_source stop;
	stop.request_stop();
	EXPECT_EQ(Complete("movie.avi", stop.get_token()), "");
	EXPECT_EQ(Files(memory), "");
	EXPECT_EQ(Files(temp), "001.part 001.part.met 001.part.met.seeds ");
}
