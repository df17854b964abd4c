// Downloads from honest, flaky and lying peers, while disks hang or are full, the user changes his mind, and
// the program ends and starts again. It takes ORVEX_DAY_SECONDS; ORVEX_DAY_SEED decides what goes wrong.

#include <array>
#include <iostream>
#include <optional>
#include <random>

#include <gtest/gtest.h>

#include "daemon/files/HashedFile.h"
#include "daemon/net/BanList.h"
#include "daemon/runtime/Obstacle.h"
#include "daemon/transfers/downloads/Downloader.h"
#include "data/NamedSource.h"
#include "support/FullDisk.h"
#include "support/LongRun.h"

namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

/// Another daemon that shares all files. A liar has wrong bytes in each block.
class Giver {
public:
	Giver(I2PNetwork& i2p, Settings& settings, uint8_t number, bool isLiar)
	    : peer(i2p, settings, number), m_isLiar(isLiar)
	{
	}

	// Registers the content with the giver's daemon without letting it hash anything. The hashes
	// come from the true content even when a liar has changed the bytes on disk, so he announces
	// the right file and only the data he sends can give him away.
	void Share(const SharedContent& content)
	{
		std::string bytes = content.bytes;
		// The loop runs for a liar only. It flips the lowest bit of the first byte of each block,
		// which surely changes that byte; even the content of a single byte gets a wrong one.
		for (std::size_t start = 0; m_isLiar && start < bytes.size(); start += ZQBLOCKSIZE) {
			bytes[start] = static_cast<char>(bytes[start] ^ 1);
		}
		// The size serves as the name, so contents of one giver must differ in size or they would
		// overwrite each other in his folder.
		const std::string name = std::to_string(bytes.size());
		WriteWholeFile(m_folder.File(name), bytes);
		HashedFile hashed;
		hashed.directory = CPath(wxString::FromUTF8(m_folder.Path().string()));
		hashed.name = CPath(name);
		hashed.size = bytes.size();
		// The time can be read only now that the file has been written.
		hashed.modified = hashed.directory.JoinPaths(hashed.name).GetModificationTime();
		hashed.fileHash = content.hash;
		// A file below PARTSIZE gets no list of part hashes; here only the content of PARTSIZE +
		// 300'000 bytes has one.
		hashed.partHashes = bytes.size() < PARTSIZE ? std::vector<CMD4Hash>() : content.parts;
		hashed.aichRoot = content.TreeHash();
		EXPECT_TRUE(peer.transfers.aichstore->Save(content.Tree()));
		auto file = std::make_unique<CKnownFile>(hashed);
		file->SetFilePath(hashed.directory);
		// The reference is taken before the pointer is moved away; afterwards the list of known
		// files is the owner.
		CKnownFile& shared = *file;
		EXPECT_TRUE(peer.transfers.knownfiles->AddKnownFile(std::move(file), false));
		peer.transfers.sharedfiles->SafeAddKnownFile(shared);
	}

	Peer peer;

private:
	TempDir m_folder;
	bool m_isLiar;
};

// One downloading daemon against five givers. Step() moves the clocks and lets each daemon work,
// Live() demands files and checks those that have come, and HaveAnEvent() makes trouble, which
// EndTrouble() takes back.
struct BadCompany : Downloader {
	BadCompany()
	{
		CPreferences::Nick = "Somebody";
		CPreferences::MaxUpload = 0;
		settings.Prefs().GetCategory(0).incomingDir = CPreferences::IncomingDir;
		peer.node.network.endpoints.m_networkReady = true;
		for (uint8_t number = 0; number < GIVERS; ++number) {
			// The givers have the numbers 2 to 6, which gives each a user hash of his own. The
			// first two are liars.
			givers.push_back(
			    std::make_unique<Giver>(i2p, settings, static_cast<uint8_t>(number + 2), number < LIARS));
			for (const SharedContent& content : contents) {
				givers.back()->Share(content);
			}
		}
	}
	// The obstacle goes before the scheduler is terminated, so that it holds up no task by then.
	// Events that are still pending are handled while the daemons exist.
	~BadCompany() override
	{
		hangingDisk.reset();
		CThreadScheduler::Terminate();
		i2p.loop.RunPending();
	}
	BadCompany(const BadCompany&) = delete;
	BadCompany& operator=(const BadCompany&) = delete;

	// Gives 0 to count - 1, so count must not be 0. The remainder is taken instead of a standard
	// distribution because the sequence of std::mt19937 is fixed, while the results of a
	// distribution differ between libraries.
	std::size_t Random(std::size_t count) { return random() % count; }

	/// Time passes faster while nobody is waiting for anybody.
	void Step()
	{
		// True also when there are no clients at all. One client in another state, such as
		// downloading, is enough to slow the clock down to 100 ms a step.
		const bool isIdle =
		    std::ranges::all_of(peer.transfers.clientlist->GetClientMap(), [](const auto& entry) {
			    const DownloadState state = entry.second->Download().GetDownloadState();
			    return state == DS_ONQUEUE || state == DS_NONEEDEDPARTS || state == DS_NONE;
		    });
		const milliseconds pause = isIdle ? seconds(5) : milliseconds(100);
		// Counted in steps, not in time: ten steps are one second at 100 ms each, but 50 seconds
		// when idle.
		const bool isSecond = ++steps % 10 == 0;
		Tick(pause);
		Work(peer, isSecond);
		for (const auto& giver : givers) {
			// Each daemon has a clock of its own, so those of the givers have to be moved by the
			// same pause.
			giver->peer.node.now += pause;
			Work(giver->peer, isSecond);
		}
		if (isSecond) {
			Live();
		}
	}
	// Drives the upload side of a daemon: the queue at each step; bans, clients and the listening
	// socket only at each tenth.
	static void Work(Peer& who, bool isSecond)
	{
		const CTransfers& transfers = who.transfers;
		transfers.uploadqueue->Process(transfers.Now());
		if (isSecond) {
			who.node.network.bans->Process();
			transfers.clientlist->Process(transfers.Now());
			transfers.listensocket->UpdateAverageConnections();
			transfers.listensocket->Process();
		}
	}

	/// The user wants every file, again and again; in the end once more.
	void Live()
	{
		for (std::size_t i = 0; i < contents.size(); ++i) {
			CPartFile* file = Queue().GetFileByID(contents[i].hash);
			// A finished file must have the right bytes, whoever sent them. It is then removed
			// from the disk and from the queue, so that a later call finds no file and demands it
			// anew.
			if (file != nullptr && !file->IsPartFile()) {
				const std::string path = file->GetFilePath().JoinPaths(file->GetFileName()).GetNative();
				EXPECT_TRUE(ReadWholeFile(path) == contents[i].bytes) << path;
				std::filesystem::remove(path);
				file->Delete();
				++arrived.at(i);
			} else if (isLastTime && arrived.at(i) > 0) {
				continue; // else small files would keep the sources from the large one
			} else if (file == nullptr || (file->GetSourceCount() == 0 && !file->IsDeletePending())) {
				Demand(contents[i]);
			}
		}
	}
	void Demand(const SharedContent& content)
	{
		(void)Queue().AddLink(content.Link());
		// The link may have led to no download, or to a file that is finished already, so the
		// queue is asked what is there.
		if (CPartFile* file = Queue().GetFileByID(content.hash); file != nullptr && file->IsPartFile()) {
			// Half of the time the true tree hash is known from the beginning, so that downloads
			// with and without it are tried.
			if (Random(2) == 0) {
				file->GetAICHHashSet().SetMasterHash(content.TreeHash(), AICHSET_VERIFIED);
			}
			std::vector<NamedSource> sources;
			for (const auto& giver : givers) {
				sources.push_back({.dest = giver->peer.GetDest()});
			}
			Queue().AddSources(*file, sources, SourceOrigin::Link);
		}
	}

	void HaveAnEvent()
	{
		const std::vector<CPartFile*> files = Queue().CopyFileList();
		// Stays null when the queue is empty; change() then does nothing.
		CPartFile* file = files.empty() ? nullptr : files[Random(files.size())];
		const auto change = [&](auto function) {
			if (file != nullptr) {
				(file->*function)();
			}
		};
		// Eleven equal chances: deleting a file and ending the trouble have two each, the others
		// one.
		switch (Random(11)) {
		case 0:
		case 1:
			return change(&CPartFile::Delete);
		case 2:
			return change(&CPartFile::PauseFile);
		case 3:
			return change(&CPartFile::StopFile);
		case 4:
		case 5:
			return EndTrouble();
		case 6:
			// Picks giver 2 or 3. The last one, giver 4, doesn't lose his connections here.
			return givers[LIARS + Random(FLAKY)]->peer.transfers.listensocket->KillAllSockets();
		case 7:
			return HangDisk();
		case 8:
			fullDisk.emplace(Random(1'000'000));
			return;
		case 9: // the machine sleeps for a while
			// Only the clock of the downloading daemon jumps, by up to 29 minutes; those of the
			// givers stay behind.
			peer.node.now += std::chrono::minutes(Random(30));
			return;
		default:
			return RestartProgram();
		}
	}
	void HangDisk()
	{
		const std::array<const char*, 4> tasks{
		    "Writing in ", "Hashing Part in ", "Completing in ", "Allocating in "};
		// Without this the new obstacle would be made while the old one still exists, since an
		// assignment destroys the old one last.
		hangingDisk.reset();
		hangingDisk =
		    std::make_unique<Obstacle>(tasks.at(Random(tasks.size())) + CPreferences::TempDir.GetPrintable());
	}
	// Ends the program in order: first the troubles, then connections and clients, then the
	// scheduler. Restart() is given the function that starts the scheduler again.
	void RestartProgram()
	{
		hangingDisk.reset();
		fullDisk.reset();
		peer.transfers.listensocket->KillAllSockets();
		peer.transfers.clientlist->DeleteAll();
		CThreadScheduler::Terminate();
		Restart([] { CThreadScheduler::Start(); });
	}
	void EndTrouble()
	{
		hangingDisk.reset();
		fullDisk.reset();
		// Resumes files that an event has paused or stopped. It goes through a copy, so a change
		// of the queue can't disturb the loop.
		for (CPartFile* file : Queue().CopyFileList()) {
			file->ResumeFile();
		}
	}

	/// What has come in of the files that are still to come; another number as long as it goes on.
	[[nodiscard]] uint64_t CountProgress()
	{
		uint64_t count = 0;
		for (std::size_t i = 0; i < contents.size(); ++i) {
			if (arrived.at(i) > 0) {
				++count;
			} else if (const CPartFile* file = Queue().GetFileByID(contents[i].hash)) {
				count += file->GetTransferred() + file->GetCompletedSize();
			}
		}
		return count;
	}

	/// Why it takes so long.
	[[nodiscard]] std::string Describe()
	{
		std::string text;
		for (const CPartFile* file : Queue().CopyFileList()) {
			text += std::to_string(file->GetFileSize()) + ": status " +
			        std::to_string(static_cast<int>(file->GetStatus())) + ", missing " +
			        std::to_string(file->GetData().GetMissing().GetGapSize()) + ", sources";
			for (const CClientRef& giver : file->GetSources()) {
				text += " " + std::to_string(giver->Download().GetDownloadState());
			}
			text += "\n";
		}
		return text;
	}

	// The order in the vector of givers tells what they are: 0 and 1 are liars, 2 and 3 are flaky,
	// and 4 is neither.
	static constexpr std::size_t LIARS = 2;
	static constexpr std::size_t FLAKY = 2;
	static constexpr std::size_t GIVERS = LIARS + FLAKY + 1;
	// Must be the number of contents, because their index is used for the array of arrivals too.
	static constexpr std::size_t FILES = 6;

	std::mt19937 random{GetSetting("ORVEX_DAY_SEED", 1)};
	// The sizes include a single byte, exactly one block, and a little more than one part.
	const std::vector<SharedContent> contents{SharedContent(1), SharedContent(20'000),
	    SharedContent(ZQBLOCKSIZE), SharedContent(300'000), SharedContent(1'000'000),
	    SharedContent(PARTSIZE + 300'000)};
	std::vector<std::unique_ptr<Giver>> givers;
	std::unique_ptr<Obstacle> hangingDisk;
	std::optional<FullDisk> fullDisk;
	unsigned steps = 0;
	bool isLastTime = false;
	std::array<unsigned, FILES> arrived{};
};

} // namespace

// Lets things go wrong for a while, then ends the trouble and expects each file once more. The
// liars stay, so the daemon has to cope with them to the end.
TEST_F(BadCompany, DoesNotKeepAFileFromComingRight)
{
	constexpr unsigned STEPS_BETWEEN_EVENTS = 20;
	// Real time, because the clocks of the daemons run ahead of it.
	const auto end = std::chrono::steady_clock::now() + seconds(GetSetting("ORVEX_DAY_SECONDS", 5));
	(void)i2p.loop.RunUntil(
	    [&] {
		    Step();
		    if (steps % STEPS_BETWEEN_EVENTS == 0) {
			    HaveAnEvent();
		    }
		    return std::chrono::steady_clock::now() > end;
	    },
	    std::chrono::hours(24));
	std::cout << "Files that have come: " << testing::PrintToString(arrived) << std::endl;
	EndTrouble();
	arrived = {};
	isLastTime = true;
	const auto isAllThere = [&] {
		return std::ranges::none_of(arrived, [](unsigned count) { return count == 0; });
	};
	// Each round lasts until all is there or RunUntil() gives up. Another follows only if
	// something has come in meanwhile, so a slow machine gets more time while a standstill ends
	// the test. The first value differs from any real count, so there is at least one round.
	for (uint64_t before = UINT64_MAX; !isAllThere() && before != CountProgress();) {
		before = CountProgress();
		(void)i2p.loop.RunUntil([&] {
			Step();
			return isAllThere();
		});
	}
	EXPECT_TRUE(isAllThere()) << testing::PrintToString(arrived) << "\n" << Describe();
}
