// What a user does with a download while a task is at work on its file.

#include <filesystem>

#include "LoggedInClient.h"
#include "daemon/runtime/Obstacle.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/downloads/SharedContent.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadQueue.h"

namespace {

// Each test holds a background task up, sends commands meanwhile, then lets the task go and looks
// at where the file ends.
class BusyDownload : public LoggedInClient {
protected:
	enum class Work { Reserving, Writing, Hashing, Moving };

	BusyDownload()
	{
		CPreferences::TempDir = CPath(wxString::FromUTF8(temp.Path().string()));
		CPreferences::IncomingDir = CPath(wxString::FromUTF8(incoming.Path().string()));
		// A download that starts paused would not get to the work that the test wants to hold up.
		CPreferences::AddNewFilesPaused = CPreferences::DAPPref = false;
		server.transfers.preferences.GetCategory(0).incomingDir = CPreferences::IncomingDir;
		CCategory category;
		category.incomingDir = CPath(wxString::FromUTF8(films.Path().string()));
		server.transfers.preferences.AddCat(category);
		CThreadScheduler::Start();
	}
	// Runs before the members are destroyed, so the worker threads have ended when the temporary
	// directories go.
	~BusyDownload() override { CThreadScheduler::Terminate(); }

	[[nodiscard]] CPartFile* Find(const SharedContent& content) const
	{
		return server.transfers.downloadqueue->GetFileByID(content.hash);
	}
	bool TickUntil(const std::function<bool()>& condition)
	{
		// Each turn of the loop moves the clock by 300 ms, so timed steps of the queue come soon
		// without real waiting.
		return server.loop.RunUntil([&] {
			server.now += std::chrono::milliseconds(300);
			server.transfers.downloadqueue->Process(server.now);
			return condition();
		});
	}
	void Command(ECOpCode opcode, const SharedContent& content, uint32_t value = 0)
	{
		CECTag file(EC_TAG_PARTFILE, content.hash);
		// The value always travels under the tag for the priority, also when the opcode takes it
		// as a category.
		file.AddTag(CECTag(EC_TAG_PARTFILE_PRIO, value));
		EXPECT_EQ(Ask(opcode, file).GetOpCode(), EC_OP_NOOP);
	}

	/// Until the work has begun that is held up.
	void Begin(const SharedContent& content, Work work)
	{
		// Only a file that is allocated in full has a reservation to be held up; the other kinds
		// of work do without it.
		CPreferences::AllocateFullFile = work == Work::Reserving;
		ASSERT_TRUE(server.transfers.downloadqueue->AddLink(content.Link()));
		ASSERT_TRUE(TickUntil([&] { return Find(content)->GetPartMetPath().IsOk(); }));
		if (work == Work::Reserving) {
			ASSERT_EQ(Find(content)->GetStatus(), PartFileStatus::Allocating);
			return;
		}
		Receive(content);
		if (work == Work::Writing) {
			return;
		}
		ASSERT_TRUE(TickUntil([&] {
			// Hashing and moving both show as Completing. For moving, the test also waits until
			// the upload queue has suspended the file.
			return Find(content)->GetStatus() == PartFileStatus::Completing &&
			       (work == Work::Hashing || server.transfers.uploadqueue->IsSuspended(content.hash));
		}));
	}
	void Receive(const SharedContent& content)
	{
		const CClientRef source = MakeClient(server.transfers, CI2PAddress());
		Find(content)->BufferReceivedData(
		    0, AsBytes(content.bytes), *source, static_cast<uint32_t>(content.bytes.size()));
	}
	/// The file has come to this directory, and nothing else is left.
	void ExpectDelivered(const SharedContent& content, const TempDir& directory)
	{
		const std::filesystem::path file = directory.File("Some file.bin");
		// not only until the file is there: while its task still ends, the next one of its name has to wait
		EXPECT_TRUE(TickUntil([&] { return Find(content) == nullptr || !Find(content)->IsPartFile(); }));
		EXPECT_TRUE(TickUntil([&] { return std::filesystem::is_empty(temp.Path()); }));
		EXPECT_EQ(ReadWholeFile(file), content.bytes);
		// Every download here has the same name, so the file must go before the next one is
		// delivered.
		std::filesystem::remove(file);
		EXPECT_TRUE(std::filesystem::is_empty(incoming.Path()) && std::filesystem::is_empty(films.Path()));
	}

	TempDir temp;
	TempDir incoming;
	TempDir films; ///< of category 1
};

} // namespace

TEST_F(BusyDownload, DoesWhatItsUserWants)
{
	// The last column is the name of the task, from which the Obstacle below gets its text.
	const std::vector<std::tuple<std::string, Work, wxString>> works{
	    {"reserved", Work::Reserving, "Allocating"}, {"written", Work::Writing, "Writing"},
	    {"hashed", Work::Hashing, "Hashing Download"}, {"moved", Work::Moving, "Completing"}};
	const std::vector<std::tuple<std::string, ECOpCode, uint32_t>> commands{
	    {"pause", EC_OP_PARTFILE_PAUSE, 0}, {"stop", EC_OP_PARTFILE_STOP, 0},
	    {"resume", EC_OP_PARTFILE_RESUME, 0}, {"priority", EC_OP_PARTFILE_SET_PRIO, PRIORITY_LOW},
	    {"category", EC_OP_PARTFILE_SET_CAT, 1}, {"delete", EC_OP_PARTFILE_DELETE, 0}};
	// Grows with every run, so the 24 combinations use 1,001 to 1,024 bytes and no two of them
	// share their content.
	std::size_t size = 1000;
	for (const auto& [workName, work, task] : works) {
		for (const auto& [name, opcode, value] : commands) {
			SCOPED_TRACE(name + " while it is " + workName);
			const SharedContent content(++size);
			{
				// Holds the task up until the end of this block. Everything after the block sees
				// the task go on with the command already given.
				const Obstacle obstacle(task + " in " + CPreferences::TempDir.GetPrintable());
				Begin(content, work);
				Command(opcode, content, value);
				ASSERT_NE(Find(content), nullptr);
				EXPECT_EQ(server.transfers.downloadqueue->AddLink(content.Link()),
				    opcode != EC_OP_PARTFILE_DELETE); // else it would be gone soon
			}
			if (opcode == EC_OP_PARTFILE_DELETE) {
				// The deletion was accepted while the task was held up, but the file may leave the
				// list only later, so this has to wait.
				EXPECT_TRUE(TickUntil([&] { return Find(content) == nullptr; }));
				EXPECT_TRUE(TickUntil([&] { return std::filesystem::is_empty(temp.Path()); }));
				EXPECT_TRUE(std::filesystem::is_empty(incoming.Path()));
				EXPECT_EQ(server.transfers.sharedfiles->GetFileByID(content.hash), nullptr);
				continue;
			}
			// No data has come yet in this case, so the download is still to be filled. First it
			// must show that the end of the reservation didn't undo a pause or a stop.
			if (work == Work::Reserving) {
				ASSERT_TRUE(
				    TickUntil([&] { return Find(content)->GetStatus() != PartFileStatus::Allocating; }));
				const bool isHalted = opcode == EC_OP_PARTFILE_PAUSE || opcode == EC_OP_PARTFILE_STOP;
				EXPECT_EQ(Find(content)->IsPaused(), isHalted);
				EXPECT_EQ(Find(content)->IsStopped(), opcode == EC_OP_PARTFILE_STOP);
				// Needed after pause and stop, and harmless for the others.
				Command(EC_OP_PARTFILE_RESUME, content);
				Receive(content);
			}
			if (opcode == EC_OP_PARTFILE_SET_PRIO) {
				EXPECT_EQ(Find(content)->GetDownPriority(), PRIORITY_LOW);
			}
			// A new category counts as long as the move hasn't begun. After that the target is
			// settled, and the file still arrives in the incoming folder.
			const bool isFilm = opcode == EC_OP_PARTFILE_SET_CAT && work != Work::Moving;
			ExpectDelivered(content, isFilm ? films : incoming);
		}
	}
}
