// Two weeks of six people who find one another and their files in Kad alone. They pass within an hour:
// ORVEX_SPEED says how fast, and ORVEX_DAYS how many days there are.

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <iostream>
#include <map>
#include <random>
#include <set>

#include "daemon/core/SteeredDaemon.h"
#include "data/Keywords.h"
#include "libs/common/Path.h"
#include "support/LongRun.h"

using namespace std::chrono_literals;
using std::chrono::seconds;

namespace {

/// The time that passes for the daemons.
class Calendar {
public:
	// The settings go into the environment, which programs started later inherit, so the calendar
	// has to be made before the first daemon.
	explicit Calendar(int speed) : m_speed(speed)
	{
		setenv(FastDaemons::SPEED_SETTING, std::to_string(speed).c_str(), 1);
		setenv(FastDaemons::START_SETTING, std::to_string(std::time(nullptr)).c_str(), 1);
	}
	/// Since the first of them was started.
	[[nodiscard]] seconds Now() const
	{
		// At speed 400 a real second is 400 s here.
		return std::chrono::duration_cast<seconds>((std::chrono::steady_clock::now() - m_start) * m_speed);
	}
	[[nodiscard]] std::chrono::milliseconds ToReal(seconds length) const
	{
		// At speed 400, three hours become 27 real seconds.
		return std::chrono::milliseconds(length) / m_speed;
	}
	[[nodiscard]] std::string Describe() const
	{
		// Two digits at least. After 25 hours Describe gives "Day 02, 01:00": days count from 1
		// here, but from 0 for a Habit.
		const auto text = [](int64_t number) { return (number < 10 ? "0" : "") + std::to_string(number); };
		const seconds now = Now();
		return "Day " + text(now / 24h + 1) + ", " + text(now % 24h / 1h) + ":" + text(now % 1h / 1min);
	}

private:
	int m_speed;
	std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
};

using Habit = std::function<bool(int64_t day, int64_t hour)>;

struct Person {
	Person(std::string ownName, Habit habit) : name(std::move(ownName)), isThere(std::move(habit)) {}

	std::string name;
	Habit isThere;
	// Declared before the daemon, so that it is still there when the daemon is destroyed.
	TempDir folder;                       ///< that he shares
	std::map<std::string, seconds> files; ///< and what lies there, since when

	std::unique_ptr<SteeredDaemon> daemon; ///< since he first came
	seconds since{0};                      ///< when he last came
	bool isOnline = false;
	unsigned visits = 0;
};

/// What a daemon needs, in bytes.
struct Size {
	uint64_t memory = 0;
	uint64_t state = 0;
	uint64_t log = 0;

	void RaiseTo(const Size& other)
	{
		memory = std::max(memory, other.memory);
		state = std::max(state, other.state);
		log = std::max(log, other.log);
	}
};

class Village {
public:
	Village(EventLoop& loop, Router& router, const Calendar& calendar)
	    : m_loop(loop), m_router(router), m_calendar(calendar)
	{
	}

	Person& Settle(const std::string& name, Habit isThere)
	{
		// Each person has a place of his own in memory, so the returned reference stays good when
		// m_all grows.
		m_all.push_back(std::make_unique<Person>(name, std::move(isThere)));
		return *m_all.back();
	}
	void Share(Person& who, const std::string& file)
	{
		WriteWholeFile(who.folder.File(file), "This is " + file);
		// The time counts from here, even while the owner is away; IsKnownToOthers therefore also
		// looks at when he came.
		who.files[file] = m_calendar.Now();
		Reload(who);
	}
	void Rename(Person& who, const std::string& from, const std::string& to)
	{
		std::filesystem::rename(who.folder.File(from), who.folder.File(to));
		// Under its new name the file starts anew and has to wait two hours before anybody looks
		// for it.
		who.files.erase(from);
		who.files[to] = m_calendar.Now();
		m_exchanged.insert(to); // somebody may have it under its old name
		Reload(who);
	}

	void WaitUntil(seconds time)
	{
		// The time is counted from the start of the calendar. Whoever comes late doesn't wait at
		// all, so delays are caught up and don't add up.
		if (const seconds now = m_calendar.Now(); now < time) {
			m_loop.RunFor(m_calendar.ToReal(time - now));
		}
	}
	/// Everybody is there when he wants to be.
	void ComeAndGo()
	{
		// Taken once for all, although Come may last a while: everybody is judged by the same
		// hour.
		const seconds now = m_calendar.Now();
		for (const auto& who : m_all) {
			const bool isThere = who->isThere(now / 24h, now % 24h / 1h);
			if (isThere && !who->isOnline) {
				Come(*who);
			} else if (!isThere && who->isOnline) {
				Go(*who);
			}
		}
	}
	/// The router has lost somebody's connections.
	void LoseLine(const Person& who)
	{
		// Sessions are found by their address, so all that this daemon has open are dropped,
		// whatever their ids. The daemon has to run, as it is asked for the address.
		const std::string dest = who.daemon->GetDest(EC_TAG_OWN_UDP_DEST).GetDestinationText();
		for (const RouterSession& session : m_router.GetSessions()) {
			if (session.destination == dest) {
				m_router.DropSession(session.id);
			}
		}
	}

	/// Looks for what others have shared for two hours at least.
	/// @param count how many of their words are tried
	void LookForFiles(std::size_t count)
	{
		struct Task {
			Person* owner;
			std::string file;
			wxString words; ///< of its name; it is looked for under the first one
		};
		std::vector<Task> tasks;
		for (const auto& who : m_all) {
			for (const auto& [file, since] : who->files) {
				// Each word comes to the front once: "a b c", "b c a", "c a b" make three tasks
				// for one file, so it has to be found under each of its words. Files that the
				// others can't know yet make none.
				std::vector<wxString> words = GetFileKeywords(CPath(wxString::FromUTF8(file)));
				for (std::size_t i = 0; i < words.size() && IsKnownToOthers(*who, since); ++i) {
					tasks.push_back({who.get(), file, Join(words)});
					std::ranges::rotate(words, words.begin() + 1);
				}
			}
		}
		std::ranges::shuffle(tasks, m_random);
		tasks.resize(std::min(count, tasks.size()));
		for (const Task& task : tasks) {
			Person& finder = PickOther(*task.owner);
			const bool isFound = Search(finder, task.words, task.file).has_value();
			++m_searches;
			m_vainSearches += isFound ? 0 : 1;
			EXPECT_TRUE(isFound) << m_calendar.Describe() << ": " << finder.name << " doesn't find \""
			                     << task.file << "\" of " << task.owner->name << " by \"" << task.words
			                     << "\"";
		}
	}
	/// Somebody gets a file that only one other has.
	void Exchange()
	{
		// This may be somebody who is away or has nothing new; then there is no exchange this
		// time.
		Person& giver = *m_all[m_random() % m_all.size()];
		std::vector<std::string> files;
		for (const auto& [file, since] : giver.files) {
			if (IsKnownToOthers(giver, since) && !m_exchanged.contains(file)) {
				files.push_back(file);
			}
		}
		if (files.empty()) {
			return;
		}
		const std::string& file = files[m_random() % files.size()];
		// Marked before the attempt, so that a file is tried only once, whatever comes of it.
		m_exchanged.insert(file);
		Person& taker = PickOther(giver);
		const auto result = Search(taker, wxString::FromUTF8(file), file);
		ASSERT_TRUE(result) << m_calendar.Describe() << ": " << file;
		const seconds start = m_calendar.Now();
		taker.daemon->Download(*result);
		const bool hasCome = WaitFor(3h, [&] { return taker.daemon->GetDownload(file) != ""; });
		EXPECT_TRUE(hasCome) << m_calendar.Describe() << ": " << taker.name << " doesn't get \"" << file
		                     << "\" from " << giver.name;
		m_slowestDownload = std::max(m_slowestDownload, m_calendar.Now() - start);
	}

	/// Somebody wants a file whose only owner isn't there just now.
	void Order()
	{
		for (const auto& owner : m_all) {
			for (const auto& [file, since] : owner->files) {
				// The file was there when its owner last came, and that was less than 20 hours
				// ago, so the others may still know of it. At noon Clara, who came at 18:00, has
				// been known for 18 hours. Somebody who has never come has the time 0, and no file
				// is older than that.
				const bool isKnown = m_calendar.Now() - owner->since < 20h && since < owner->since;
				if (!owner->isOnline && isKnown && !m_exchanged.contains(file)) {
					m_exchanged.insert(file);
					// The first person is Anna, who is always there and so never the missing
					// owner. ExpectOrders relies on her, too.
					Person& taker = *m_all.front();
					const auto result = Search(taker, wxString::FromUTF8(file), file);
					ASSERT_TRUE(result) << m_calendar.Describe() << ": " << file;
					taker.daemon->Download(*result);
					m_orders.push_back(file);
					return;
				}
			}
		}
	}
	/// Its owner came an hour ago. On a busy machine that may have been a short one.
	void ExpectOrders()
	{
		// The exchange empties the list, so each order is waited for just once.
		for (const std::string& file : std::exchange(m_orders, {})) {
			EXPECT_TRUE(WaitFor(1h, [&] { return m_all.front()->daemon->GetDownload(file) != ""; }))
			    << m_calendar.Describe() << ": " << m_all.front()->name << " has waited in vain for \""
			    << file << "\"";
		}
	}

	[[nodiscard]] static Size Measure(const Person& who)
	{
		const std::string status =
		    ReadWholeFile("/proc/" + std::to_string(who.daemon->GetProcess()) + "/status");
		// The kernel gives this in kB. It counts only the daemon's own memory, without the pages
		// of program files.
		Size size{.memory = std::stoull(status.substr(status.find("RssAnon:") + 8)) * 1024};
		for (const auto& entry : std::filesystem::directory_iterator(who.daemon->GetFolder())) {
			// The log grows as long as the daemon runs, so it is counted apart from the state.
			if (entry.is_regular_file()) {
				(entry.path().filename() == "logfile" ? size.log : size.state) += entry.file_size();
			}
		}
		return size;
	}

	/// All who are there.
	[[nodiscard]] Size Measure() const
	{
		Size sum;
		for (const auto& who : m_all) {
			if (who->isOnline) {
				const Size size = Measure(*who);
				sum.memory += size.memory;
				sum.state += size.state;
				sum.log += size.log;
			}
		}
		return sum;
	}

	void Report() const
	{
		std::cout << m_calendar.Describe() << ": " << m_searches << " searches, " << m_vainSearches
		          << " in vain; slowest return " << m_slowestReturn / 1s << " s, slowest download "
		          << m_slowestDownload / 1s << " s" << std::endl;
		for (const auto& who : m_all) {
			if (who->isOnline) {
				const Size size = Measure(*who);
				std::cout << "    " << who->name << ": memory " << size.memory / 1024 << " kB, state "
				          << size.state / 1024 << " kB, log " << size.log / 1024 << " kB" << std::endl;
			}
		}
	}
	void End()
	{
		for (const auto& who : m_all) {
			if (who->isOnline) {
				who->daemon->End();
			}
		}
	}

private:
	static wxString Join(const std::vector<wxString>& words)
	{
		wxString text;
		for (const wxString& word : words) {
			text += (text.empty() ? "" : " ") + word;
		}
		return text;
	}
	[[nodiscard]] bool IsKnownToOthers(const Person& who, seconds since) const
	{
		// Two hours from the later of two moments: when the file was shared and when its owner
		// came.
		return who.isOnline && m_calendar.Now() - std::max(since, who.since) > 2h;
	}
	static void Reload(Person& who)
	{
		// Before the first visit there is no daemon yet; files shared then just lie in the folder
		// until Come starts one.
		if (who.isOnline) {
			who.daemon->AskAnew(EC_OP_RELOAD_SHARED_FILES);
		}
	}
	Person& PickOther(const Person& than)
	{
		std::vector<Person*> others;
		for (const auto& who : m_all) {
			if (who.get() != &than && who->isOnline) {
				others.push_back(who.get());
			}
		}
		// Somebody else has to be online, or this would divide by zero. Anna and Ben, who never
		// leave, see to that.
		return *others.at(m_random() % others.size());
	}

	void Come(Person& who)
	{
		const seconds start = m_calendar.Now();
		// Searched before isOnline is set below, so this is never the one who is just coming.
		const auto other = std::ranges::find_if(m_all, [](const auto& each) { return each->isOnline; });
		// Only a new daemon is told whom to join through. One that returns has to find its way
		// with what it has kept itself.
		if (who.daemon) {
			who.daemon->Start();
		} else {
			who.daemon = std::make_unique<SteeredDaemon>(
			    m_loop, m_router, Values{{"Pelda/ConnectToED2K", "0"}, {"Pelda/ConnectToKad", "1"}});
			who.daemon->Share(who.folder.Path().string());
			if (other != m_all.end()) { // he has told his address
				who.daemon->JoinKadThrough(*(*other)->daemon);
			}
		}
		// The very first person has nobody to connect to, and waiting for Kad would be in vain.
		if (other != m_all.end()) {
			who.daemon->WaitForKad();
			const seconds length = m_calendar.Now() - start;
			EXPECT_LT(length, 1h) << m_calendar.Describe() << ": " << who.name << " gets in too late";
			m_slowestReturn = std::max(m_slowestReturn, length);
		}
		who.isOnline = true;
		// Set after the connection stands, so that the two hours of IsKnownToOthers don't include
		// the way in.
		who.since = m_calendar.Now();
		++who.visits;
	}
	/// Every second time he just pulls the plug.
	static void Go(Person& who)
	{
		who.visits % 2 == 0 ? who.daemon->EndWithoutWarning() : who.daemon->End();
		who.isOnline = false;
	}

	[[nodiscard]] bool WaitFor(seconds patience, const std::function<bool()>& condition)
	{
		return m_loop.RunUntil(condition, m_calendar.ToReal(patience));
	}
	/// Tries a second time, as people do.
	[[nodiscard]] std::optional<CECTag> Search(Person& finder, const wxString& text, const std::string& file)
	{
		constexpr uint8_t KAD = 2;
		for (int i = 0; i < 2; ++i) {
			CECTag search(EC_TAG_SEARCH_TYPE, KAD);
			search.AddTag(CECTag(EC_TAG_SEARCH_NAME, text));
			// Any other answer means that the search hasn't begun; that uses up one of the two
			// tries.
			if (finder.daemon->AskAnew(EC_OP_SEARCH_START, std::move(search)).GetOpCode() != EC_OP_STRINGS) {
				continue;
			}
			std::optional<CECTag> found;
			(void)WaitFor(10min, [&] {
				for (const CECTag& result : finder.daemon->Ask(EC_OP_SEARCH_RESULTS).GetChildren()) {
					// Other files share words with this one, so only a result with the very name
					// counts.
					if (result.GetTagByNameSafe(EC_TAG_PARTFILE_NAME).GetStringDataSTL() == file) {
						found = result;
					}
				}
				return found.has_value();
			});
			if (found) {
				return found;
			}
		}
		return std::nullopt;
	}

	EventLoop& m_loop;
	Router& m_router;
	const Calendar& m_calendar;
	// A fixed seed, so that the choices don't differ from run to run by chance alone.
	std::mt19937 m_random{1};
	std::vector<std::unique_ptr<Person>> m_all;
	std::set<std::string> m_exchanged;
	std::vector<std::string> m_orders; ///< of the first person
	unsigned m_searches = 0;
	unsigned m_vainSearches = 0;
	seconds m_slowestReturn{0};
	seconds m_slowestDownload{0};
};

} // namespace

TEST(TwoWeeks, EverybodyFindsEverythingAndNothingGrows)
{
	const int speed = GetSetting("ORVEX_SPEED", 400);
	const int64_t days = GetSetting("ORVEX_DAYS", 14);
	// 14 / 4 gives 3. With fewer than four days it is 0, and nothing is compared at the end.
	const int64_t settled = days / 4; ///< the day from which on nothing should grow any more
	const FastDaemons fast;
	EventLoop loop;
	const RouterManners manners;
	// The router's times shrink as those of the daemons do; otherwise a closed key would be
	// remembered 400 times too long by their clock.
	Router router(0, {.keyEnd = manners.keyEnd / speed,
	                     .callEnd = manners.callEnd / speed,
	                     .wayEnd = manners.wayEnd / speed});
	const Calendar calendar(speed);
	Village village(loop, router, calendar);

	const auto always = [](int64_t /*day*/, int64_t /*hour*/) { return true; };
	Person& anna = village.Settle("Anna", always);
	Person& ben = village.Settle("Ben", always);
	const std::vector<Person*> others{&village.Settle("Clara", [](auto, auto hour) { return hour >= 18; }),
	    &village.Settle("David", [](auto, auto hour) { return hour == 9 || hour == 13 || hour >= 20; }),
	    &village.Settle("Emma", [](auto day, auto hour) { return day % 7 == 0 && hour >= 16; }),
	    &village.Settle("Finn", [](auto, auto hour) { return hour < 22; })};
	for (int i = 1000; i < 3500; ++i) { // with 15,000 words
		village.Share(ben, "Collection of tracks, side two, number" + std::to_string(i) + " live.ogg");
	}
	for (Person* who : others) {
		for (const char* what : {"holidays in Italy", "birthday party", "old songs"}) {
			village.Share(*who, who->name + ", " + what + ".avi");
		}
	}
	village.Share(anna, "diary0.txt");

	Size before;
	for (int64_t hour = 0; hour < days * 24; ++hour) {
		const int64_t day = hour / 24;
		// The hour may have passed already when the last one's searches took long; then the next
		// begins at once.
		village.WaitUntil(hour * 1h);
		village.ComeAndGo();
		switch (hour % 24) {
		case 0:
			village.Report();
			break;
		case 4:
			village.LoseLine(ben);
			break;
		case 7:
			village.Share(ben, "Album of day" + std::to_string(day) + ".ogg");
			// On day 0 diary0 becomes diary1, on day 1 that becomes diary2: each rename needs the
			// one of the day before, so this has to run exactly once a day.
			village.Rename(
			    anna, "diary" + std::to_string(day) + ".txt", "diary" + std::to_string(day + 1) + ".txt");
			break;
		case 12:
			village.LookForFiles(10);
			village.Order();
			break;
		case 21:
			village.LookForFiles(10);
			village.ExpectOrders();
			break;
		case 23:
			village.Exchange();
			break;
		default:
			break;
		}
		// The highest of days 0 to 3, late in the evening, when almost the same people are there
		// as at the end. Measure counts only those.
		if (day <= settled && hour % 24 == 22) {
			before.RaiseTo(village.Measure());
		}
	}
	const Size after = village.Measure();
	if (settled > 0) {
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // they keep what is free
		EXPECT_LT(after.memory, before.memory * 5 / 4);
#endif
		EXPECT_LT(after.state, before.state * 2) << "who was there for an hour has been given little";
		// The log may grow steadily, so days are compared: with 40 MB after the first 4 days, less
		// than 20 MB a day are allowed over all 14.
		EXPECT_LT(after.log / days, before.log / (settled + 1) * 2) << "a day";
	}
	// Comes after the measuring, so that these many searches don't count as growth.
	village.LookForFiles(300);
	village.Report();
	village.End();
}
