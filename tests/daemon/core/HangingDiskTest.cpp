#include "daemon/core/FileSource.h"
#include "daemon/core/SteeredDaemon.h"

using namespace std::chrono_literals;

namespace {

/// A user who shares one file.
struct Giver {
	Giver(EventLoop& loop, const Router& router, const std::string& name, const SharedContent& content,
	    Values settings = {}, std::vector<std::string> launcher = {})
	    : daemon(loop, router, std::move(settings), std::move(launcher))
	{
		WriteWholeFile(folder.File(name), content.bytes);
		last_write_time(folder.Path() / name, std::filesystem::file_time_type::clock::now() - 1h); // not new
		daemon.Share(folder.Path().string());
		daemon.WaitForFile(EC_OP_GET_SHARED_FILES, name);
		link = LinkOf(content, name, {daemon.GetDest(EC_TAG_OWN_TCP_DEST)});
	}

	TempDir folder;
	SteeredDaemon daemon;
	std::string link; ///< to his file
};

void Download(SteeredDaemon& daemon, const std::string& link)
{
	EXPECT_EQ(
	    daemon.Ask(EC_OP_ADD_LINK, CECTag(EC_TAG_STRING, wxString::FromUTF8(link))).GetOpCode(), EC_OP_NOOP);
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
	    {"/usr/bin/strace", "-D", "-f", "-qq", "--seccomp-bpf", "--signal=none",
	        "--trace-path=" + temp.File("001.part"), "--trace=write", "--inject=write:delay_enter=10s",
	        "--output=" + temp.File("calls"), "--env=ASAN_OPTIONS=detect_leaks=0"});

	Download(user.daemon, first.link);
	user.daemon.WaitForFile(EC_OP_GET_DLOAD_QUEUE, "stuck", [&](const CECTag& file) {
		return file.GetTagByNameSafe(EC_TAG_PARTFILE_SIZE_DONE).GetInt() == stuck.bytes.size();
	});
	const TempDir goodDisk;
	user.daemon.Set(EC_TAG_PREFS_DIRECTORIES,
	    CECTag(EC_TAG_DIRECTORIES_TEMP, wxString::FromUTF8(goodDisk.Path().string())));
	Download(user.daemon, second.link);
	Download(second.daemon, user.link);
	user.daemon.WaitUntil(
	    "The other download", [&] { return user.daemon.GetDownload("other").size() == other.bytes.size(); });
	second.daemon.WaitForDownload("own");
	EXPECT_TRUE(user.daemon.GetDownload("stuck").empty()) << "it didn't hang, or all did";

	user.daemon.WaitForDownload("stuck");
	EXPECT_TRUE(user.daemon.GetDownload("stuck") == stuck.bytes);
	EXPECT_TRUE(user.daemon.GetDownload("other") == other.bytes);
	EXPECT_TRUE(second.daemon.GetDownload("own") == own.bytes);
	for (Giver* giver : {&first, &second, &user}) {
		giver->daemon.End();
	}
}
