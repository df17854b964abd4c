// A day of five daemons. It takes ORVEX_DAY_SECONDS, and ends with all files at all of them. ORVEX_DAY_SEED
// decides what goes wrong on it.

#include <array>
#include <iostream>
#include <random>
#include <set>

#include <sys/resource.h>

#include "daemon/core/SteeredDaemon.h"
#include "data/PartSize.h"
#include "libs/platform/LockFile.h"
#include "support/LongRun.h"

namespace {

using std::chrono::seconds;
using Clock = std::chrono::steady_clock;

constexpr unsigned MOST_FILES = 200;

struct Setting {
	ECTagName group;
	ECTagName name;
	uint16_t lowest; ///< with which everything still works
	uint16_t normal;
};
constexpr std::array LIMITS{
    Setting{EC_TAG_PREFS_CONNECTIONS, EC_TAG_CONN_MAX_UPLOAD, 50, 0},
    Setting{EC_TAG_PREFS_CONNECTIONS, EC_TAG_CONN_MAX_DOWNLOAD, 50, 0},
    Setting{EC_TAG_PREFS_CONNECTIONS, EC_TAG_CONN_MAX_CONNECTIONS, 4, 500},
};
constexpr std::array SWITCHES{
    std::pair{EC_TAG_PREFS_FILES, EC_TAG_FILES_ALLOCATE_FULL_FILE},
    std::pair{EC_TAG_PREFS_FILES, EC_TAG_FILES_USE_SRC_SEEDS},
    std::pair{EC_TAG_PREFS_SECURITY, EC_TAG_SECURITY_OBFUSCATION_SUPPORTED},
};

/// Mostly small ones, and some with borders of blocks and parts at their end.
std::string MakeContent(unsigned number)
{
	constexpr std::array<std::size_t, 9> SIZES{
	    700, 1, 20'000, 184'320, 61'000, 184'321, 1'000'000, 5'000, 300'000};
	const bool isLarge = number % 40 == 9;
	const std::size_t size =
	    isLarge ? PARTSIZE - 1 + number / 40 : SIZES[number % SIZES.size()] + number / SIZES.size();
	std::minstd_rand random(number + 1);
	std::string bytes(size, '\0');
	const unsigned step = number % 2 == 0 ? 1 : 3; // others can be compressed
	for (std::size_t i = 0; i < size; i += step) {
		bytes[i] = static_cast<char>(random() >> 8);
	}
	return bytes;
}

CMD4Hash HashOf(const CECTag& file)
{
	return file.GetTagByNameSafe(EC_TAG_PARTFILE_HASH).GetMD4Data();
}

/// A remote control that keeps its list of files up to date, as windows do: it is told only what has changed.
class Window {
public:
	explicit Window(const SteeredDaemon& daemon) : m_remote(daemon.MakeRemoteControl()) {}

	void Ask()
	{
		CECPacket request(EC_OP_GET_UPDATE);
		request.AddTag(CECTag(EC_TAG_DETAIL_LEVEL, uint8_t{EC_DETAIL_INC_UPDATE}));
		m_remote->Send(request);
	}
	void TakeAnswer()
	{
		std::map<uint64_t, std::string> names;
		for (const CECTag& file : m_remote->Receive().GetChildren()) {
			if (file.GetTagName() == EC_TAG_KNOWNFILE || file.GetTagName() == EC_TAG_PARTFILE) {
				const CECTag* name = file.GetTagByName(EC_TAG_PARTFILE_NAME);
				names[file.GetInt()] = name == nullptr ? m_names.at(file.GetInt()) : name->GetStringDataSTL();
			}
		}
		m_names = std::move(names);
	}
	[[nodiscard]] const std::map<uint64_t, std::string>& GetNames() const { return m_names; }

private:
	std::unique_ptr<RemoteClient> m_remote;
	std::map<uint64_t, std::string> m_names; ///< by id
};

struct Participant {
	Participant(EventLoop& loop, const Router& router) : daemon(loop, router), window(daemon) {}

	TempDir folder; ///< that he shares
	SteeredDaemon daemon;
	Window window;
	std::map<CMD4Hash, CECTag> complete;  ///< files that he has
	std::map<CMD4Hash, CECTag> downloads; ///< that run
	std::map<CMD4Hash, Clock::time_point> demands;
	CI2PAddress dest; ///< where others get them
};

/// The disk has no room for larger files; 0 for a disk with room.
void FillDisk(const Participant& who, rlim_t room)
{
	rlimit limit{};
	prlimit(who.daemon.GetProcess(), RLIMIT_FSIZE, nullptr, &limit);
	limit.rlim_cur = room == 0 ? limit.rlim_max : room;
	prlimit(who.daemon.GetProcess(), RLIMIT_FSIZE, &limit, nullptr);
}

class Day {
public:
	Day(EventLoop& loop, Router& router, unsigned fileCount, unsigned seed)
	    : m_loop(loop), m_router(router), m_random(seed)
	{
		constexpr unsigned PARTICIPANTS = 5;
		std::signal(SIGXFSZ, SIG_IGN); // also for the daemons
		for (unsigned i = 0; i < PARTICIPANTS; ++i) {
			m_all.push_back(std::make_unique<Participant>(loop, router));
			m_all.back()->daemon.Share(m_all.back()->folder.Path().string());
		}
		for (unsigned i = 0; i < fileCount; ++i) {
			const std::string name = "file " + std::to_string(i);
			m_contents[name] = MakeContent(i);
			WriteWholeFile(m_all[i % PARTICIPANTS]->folder.File(name), m_contents[name]);
		}
		for (const auto& who : m_all) {
			who->daemon.Ask(EC_OP_RELOAD_SHARED_FILES);
		}
		m_full = m_all.front().get();
		WaitUntil("All files have their hashes", [&] {
			LookAround();
			return m_files.size() == fileCount;
		});
	}

	/// Something that goes wrong, or is changed by a user.
	void HaveAnEvent()
	{
		Participant& who = *m_all[Random(m_all.size())];
		const std::size_t first = &who == m_all.front().get() ? 2 : 0; // he is on all day
		switch (first + Random(8 - first)) {
		case 0:
			who.daemon.Kill();
			who.window = Window(who.daemon);
			return;
		case 1:
			return Restart(who);
		case 2:
		case 3:
			return DropSession();
		case 4: // another one finds room instead
			FillDisk(*std::exchange(m_full, &who), 0);
			return FillDisk(who, 100'000);
		case 5:
			return Rename(who);
		case 6:
			return Remove(who);
		default:
			return ChangeSetting(who);
		}
	}

	/// Sees what everybody has, and asks for what he lacks.
	void Live()
	{
		LookAround();
		for (const auto& who : m_all) {
			for (const auto& [hash, link] : m_files) {
				if (!who->complete.contains(hash)) {
					Demand(*who, hash);
				}
			}
		}
	}

	/// The trouble is over.
	void WaitForEverybody()
	{
		for (const auto& who : m_all) {
			FillDisk(*who, 0);
			for (const Setting& limit : LIMITS) {
				who->daemon.Set(limit.group, CECTag(limit.name, limit.normal));
			}
		}
		WaitUntil("Everybody has everything", [&] {
			Live();
			return std::ranges::all_of(
			    m_all, [&](const auto& who) { return who->complete.size() == m_files.size(); });
		});
	}

	void ExpectAllFilesRight()
	{
		std::set<std::string> known;
		for (const auto& [name, content] : m_contents) {
			known.insert(content);
		}
		for (const auto& who : m_all) {
			std::map<std::string, std::string> onDisk; // by path
			for (const auto& folder : {who->folder.Path().string(), who->daemon.GetFolder() + "Incoming"}) {
				for (const auto& entry : std::filesystem::directory_iterator(folder)) {
					const std::string& content = onDisk[entry.path()] = ReadWholeFile(entry.path());
					EXPECT_TRUE(known.contains(content)) << entry.path();
				}
			}
			std::set<std::string> shared;
			for (const auto& [hash, file] : who->complete) {
				shared.insert(onDisk[PathOf(file)]);
			}
			EXPECT_TRUE(shared == known);
		}
	}

	/// Nobody reads or writes any more.
	void WaitForClosedFiles()
	{
		WaitUntil("All files are closed",
		    [&] { return std::ranges::none_of(m_all, [](const auto& who) { return HasOpenFiles(*who); }); });
	}

	/// Windows that have followed all changes show the same as new ones.
	void ExpectWindowsRight()
	{
		LookAround();
		for (const auto& who : m_all) {
			Window fresh(who->daemon);
			fresh.Ask();
			fresh.TakeAnswer();
			EXPECT_EQ(who->window.GetNames(), fresh.GetNames());
		}
	}

	/// A daemon needs no more than after a new start, which leaves it with the same files.
	void ExpectMemoryRight()
	{
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // they keep what is free
		constexpr uint64_t MOST_KEPT = 15'000;                      // kB
		for (const auto& who : m_all) {
			const uint64_t before = GetMemory(*who);
			Restart(*who);
			WaitUntil("All files are there again", [&] {
				LookAround();
				return who->complete.size() == m_files.size();
			});
			const uint64_t after = GetMemory(*who);
			std::cout << "Memory " << before << " kB, after a new start " << after << " kB" << std::endl;
			EXPECT_LT(before, after + MOST_KEPT);
		}
#endif
	}

	/// Neither a lock nor half of a file stays behind.
	void End()
	{
		for (const auto& who : m_all) {
			who->daemon.End();
			ExpectNothingLeft(*who);
		}
	}

private:
	std::size_t Random(std::size_t count)
	{
		return m_random() % count;
	}

	/// kB that the process has for itself.
	static uint64_t GetMemory(const Participant& who)
	{
		const std::string status =
		    ReadWholeFile("/proc/" + std::to_string(who.daemon.GetProcess()) + "/status");
		return std::stoull(status.substr(status.find("RssAnon:") + 8));
	}

	static void ExpectNothingLeft(const Participant& who)
	{
		EXPECT_FALSE(platform::LockFile().TryLock(who.daemon.GetFolder() + "varkLock"));
		for (const auto& entry : std::filesystem::recursive_directory_iterator(who.daemon.GetFolder())) {
			const std::string file = entry.path().string();
			EXPECT_TRUE(file.find("/Temp/") == file.npos && !file.ends_with(".new")) << file;
		}
	}

	static bool HasOpenFiles(const Participant& who)
	{
		const std::string files = "/proc/" + std::to_string(who.daemon.GetProcess()) + "/fd";
		return std::ranges::any_of(std::filesystem::directory_iterator(files), [&](const auto& entry) {
			std::error_code error; // it may be closed just now
			const std::string file = std::filesystem::read_symlink(entry, error).string();
			return file.find("/Incoming/") != file.npos || file.find("/Temp/") != file.npos ||
			       file.starts_with(who.folder.Path().string());
		});
	}

	/// Gives up when nothing has changed for long.
	void WaitUntil(const std::string& what, const std::function<bool()>& condition)
	{
		uint64_t done = 0;
		for (auto start = Clock::now(); !condition();) {
			const uint64_t now = CountBytes();
			start = now == std::exchange(done, now) ? start : Clock::now();
			if (Clock::now() - start > PATIENCE) {
				throw std::runtime_error(what + ": no progress any more\n" + Describe());
			}
			m_loop.RunFor(std::chrono::milliseconds(500));
		}
	}

	static void Restart(Participant& who)
	{
		who.daemon.Restart();
		who.window = Window(who.daemon);
	}

	/// With two remote controls at each daemon.
	void LookAround()
	{
		for (const auto& who : m_all) {
			who->window.Ask();
		}
		for (const auto& who : m_all) {
			who->dest = who->daemon.GetState().GetTagByNameSafe(EC_TAG_OWN_TCP_DEST).GetAddressData();
			who->downloads.clear();
			for (const CECTag& file : who->daemon.Ask(EC_OP_GET_DLOAD_QUEUE).GetChildren()) {
				who->downloads[HashOf(file)] = file;
			}
			who->complete.clear();
			for (const CECTag& file : who->daemon.Ask(EC_OP_GET_SHARED_FILES).GetChildren()) {
				if (!who->downloads.contains(HashOf(file))) {
					who->complete[HashOf(file)] = file;
					m_files.try_emplace(
					    HashOf(file), file.GetTagByNameSafe(EC_TAG_PARTFILE_ED2K_LINK).GetStringData());
				}
			}
			who->window.TakeAnswer();
		}
	}

	/// As a user does who sees that nothing comes.
	void Demand(Participant& who, const CMD4Hash& hash)
	{
		constexpr seconds PAUSE{10};
		Clock::time_point& lastTime = who.demands[hash];
		const auto download = who.downloads.find(hash);
		if (Clock::now() - lastTime < PAUSE ||
		    (download != who.downloads.end() && IsGoingOn(download->second))) {
			return;
		}
		std::vector<Participant*> owners;
		for (const auto& other : m_all) {
			if (other->complete.contains(hash) && other->dest.IsValid()) {
				owners.push_back(other.get());
			}
		}
		if (!owners.empty()) {
			lastTime = Clock::now();
			const CI2PAddress& source = owners[Random(owners.size())]->dest;
			if (download != who.downloads.end()) { // its sources are asked again after minutes, or now
				who.daemon.Ask(EC_OP_PARTFILE_STOP, CECTag(EC_TAG_PARTFILE, hash));
				who.daemon.Ask(EC_OP_PARTFILE_RESUME, CECTag(EC_TAG_PARTFILE, hash));
			}
			who.daemon.Ask(EC_OP_ADD_LINK,
			    CECTag(EC_TAG_STRING, m_files[hash] + "|sources," + source.GetDestinationText() + "|/"));
		}
	}

	static bool IsGoingOn(const CECTag& download)
	{
		constexpr uint64_t COMPLETING = 8;
		const uint64_t status = download.GetTagByNameSafe(EC_TAG_PARTFILE_STATUS).GetInt();
		const bool isLoading = download.GetTagByNameSafe(EC_TAG_PARTFILE_SOURCE_COUNT_XFER).GetInt() > 0;
		return isLoading || status == COMPLETING;
	}

	/// Who loses one while he opens another waits for a minute, and only long days have the time.
	void DropSession()
	{
		const std::vector<RouterSession> sessions = m_router.GetSessions();
		const bool isLongDay = m_contents.size() == MOST_FILES;
		if (!sessions.empty() &&
		    (isLongDay || std::ranges::all_of(m_all, [](const auto& who) { return who->dest.IsValid(); }))) {
			m_router.DropSession(sessions[Random(sessions.size())].id);
		}
	}

	void Rename(Participant& who)
	{
		if (const CECTag* file = PickFile(who)) {
			who.daemon.Ask(EC_OP_RENAME_FILE, CECTag(EC_TAG_KNOWNFILE, HashOf(*file)),
			    CECTag(EC_TAG_PARTFILE_NAME, wxString("renamed ") + std::to_string(m_random())));
		}
	}

	/// He has got it from somebody, and will get it again.
	void Remove(Participant& who)
	{
		const CECTag* file = PickFile(who);
		if (file != nullptr && !PathOf(*file).starts_with(who.folder.Path().string())) {
			std::filesystem::remove(PathOf(*file));
			who.daemon.Ask(EC_OP_RELOAD_SHARED_FILES);
		}
	}

	const CECTag* PickFile(const Participant& who)
	{
		return who.complete.empty() ? nullptr
		                            : &std::next(who.complete.begin(),
		                                  static_cast<std::ptrdiff_t>(Random(who.complete.size())))
		                                   ->second;
	}

	static std::string PathOf(const CECTag& file)
	{
		return file.GetTagByNameSafe(EC_TAG_KNOWNFILE_FILENAME).GetStringDataSTL() + "/" +
		       file.GetTagByNameSafe(EC_TAG_PARTFILE_NAME).GetStringDataSTL();
	}

	void ChangeSetting(Participant& who)
	{
		if (const std::size_t choice = Random(LIMITS.size() + SWITCHES.size()); choice < LIMITS.size()) {
			const Setting& limit = LIMITS.at(choice);
			const auto value = static_cast<uint16_t>(limit.lowest + Random(10 * limit.lowest));
			who.daemon.Set(limit.group, CECTag(limit.name, value));
		} else {
			const auto& [group, name] = SWITCHES.at(choice - LIMITS.size());
			who.daemon.Set(group, CECTag(name, static_cast<uint8_t>(Random(2))));
		}
	}

	/// What has come in everywhere.
	[[nodiscard]] uint64_t CountBytes() const
	{
		uint64_t count = 0;
		for (const auto& who : m_all) {
			for (const auto* files : {&who->complete, &who->downloads}) {
				for (const auto& [hash, file] : *files) {
					const bool isComplete = files == &who->complete;
					count += file.GetTagByNameSafe(
					                 isComplete ? EC_TAG_PARTFILE_SIZE_FULL : EC_TAG_PARTFILE_SIZE_DONE)
					             .GetInt();
				}
			}
		}
		return count;
	}

	[[nodiscard]] std::string Describe() const
	{
		std::string text;
		for (const auto& who : m_all) {
			text += std::to_string(who->complete.size()) + " files, and these downloads:\n";
			for (const auto& [hash, file] : who->downloads) {
				text += "  " + file.GetTagByNameSafe(EC_TAG_PARTFILE_NAME).GetStringDataSTL();
				for (const ECTagName name : {EC_TAG_PARTFILE_STATUS, EC_TAG_PARTFILE_SOURCE_COUNT,
				         EC_TAG_PARTFILE_SIZE_DONE, EC_TAG_PARTFILE_SIZE_FULL}) {
					text += " " + std::to_string(file.GetTagByNameSafe(name).GetInt());
				}
				text += "\n";
			}
			const std::string log = who->daemon.GetLog();
			text += log.substr(log.size() - std::min<std::size_t>(log.size(), 20'000));
		}
		return text;
	}

	EventLoop& m_loop;
	Router& m_router;
	std::mt19937 m_random;
	std::vector<std::unique_ptr<Participant>> m_all;
	std::map<std::string, std::string> m_contents; ///< by name
	std::map<CMD4Hash, wxString> m_files;          ///< with their links
	Participant* m_full;                           ///< whose disk is full
};

} // namespace

TEST(Day, EndsWithAllFilesEverywhere)
{
	const seconds length(GetSetting("ORVEX_DAY_SECONDS", 10));
	const unsigned seed = GetSetting("ORVEX_DAY_SEED", 20);
	const auto fileCount = std::clamp(static_cast<unsigned>(length.count() / 3), 8U, MOST_FILES);
	std::cout << "Seed " << seed << ", " << fileCount << " files, " << length.count() << " seconds"
	          << std::endl;
	EventLoop loop;
	Router router(
	    0, {.callEnd = seconds(10)}); // who calls somebody in vain notices it sooner than on most days
	Day day(loop, router, fileCount, seed);
	for (const auto end = Clock::now() + length; Clock::now() < end;) {
		day.Live();
		day.HaveAnEvent();
		loop.RunFor(seconds(1));
	}
	day.WaitForEverybody();
	day.ExpectAllFilesRight();
	day.WaitForClosedFiles();
	day.ExpectWindowsRight();
	day.ExpectMemoryRight();
	day.End();
}
