#include <algorithm>
#include <deque>
#include <map>
#include <optional>
#include <random>
#include <set>

#include <gtest/gtest.h>

#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/uploads/KadPublisher.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "data/MemFile.h"
#include "kademlia/kademlia/TestNetwork.h"
#include "prefs/Settings.h"

using namespace std::chrono_literals;
using std::chrono::milliseconds;

namespace {

/// One run of somebody's Orvex.
struct Session {
	TestNode& node;
	const wxString& dir;
	CPreferences& prefs;
	milliseconds start;
	Servers servers{node.network, node.kad, dir};
	CTransfers transfers{servers, prefs, dir};
	CKadPublisher publisher{transfers};
};

/// Shares films for some hours of each day.
struct Person {
	void Live(milliseconds now, CPreferences& prefs)
	{
		if (const bool isThere = (now - comes) % 24h < stays; isThere != session.has_value()) {
			isThere ? Come(now, prefs) : Go();
		}
		if (session) {
			session->publisher.Publish(static_cast<uint32_t>(now / 1s));
		}
	}
	void Come(milliseconds now, CPreferences& prefs)
	{
		node.isCutOff = false;
		node.kad.Start(now);
		session.emplace(node, dir, prefs, now);
		for (const auto& [hash, film] : node.files) {
			session->transfers.sharedfiles->SafeAddKnownFile(*film);
			session->publisher.OnShared(*film, static_cast<uint32_t>(now / 1s));
		}
	}
	void Go()
	{
		session.reset();
		node.kad.Stop();
		node.isCutOff = true;
		for (auto& [hash, film] : node.files) { // only what is on the disk stays
			CMemFile disk;
			film->WriteToFile(disk);
			disk.Rewind();
			film = std::make_unique<CKnownFile>();
			EXPECT_TRUE(film->LoadFromFile(disk));
		}
	}

	TestNode& node;
	wxString dir;
	milliseconds comes; ///< after midnight
	milliseconds stays;
	std::optional<Session> session = {};
};

/// Half of the people are always there, the others in the evening. So much of what Kad's nodes know comes
/// from somebody who had just begun then, and has left since. Somebody who shares nothing looks for films.
class Town : public testing::Test {
protected:
	void SetUp() override
	{
		constexpr uint32_t PEOPLE = 24;
		CPreferences::IpFilterClients = false; // there is no list here
		m_kad.Build(PEOPLE);
		m_kad.losesFirstDatagrams = true;
		for (uint32_t i = 1; i <= PEOPLE; ++i) {
			const wxString dir = wxString::FromUTF8(m_settings.File(std::to_string(i) + "-"));
			const auto comes = 15h + m_random() % 300 * 1min;
			const auto stays = i % 2 == 0 ? 24h : 5h + m_random() % 300 * 1min;
			m_people.emplace_back(*m_kad.nodes[i], dir, comes, stays).Go();
		}
	}
	void AddFilms(std::size_t count, std::size_t copies)
	{
		for (; count > 0; --count) {
			const auto number = static_cast<uint8_t>(m_films.size() * 6); // spread over all ids
			m_films[FileHashOf(number)] = copies;
			const std::size_t first = m_random();
			for (std::size_t i = first; i < first + copies; ++i) {
				TestNode& owner = m_people[i % m_people.size()].node;
				owner.Share(wxString::Format("holidays %u.avi", number), FileHashOf(number));
			}
		}
	}
	void Live(std::chrono::seconds duration)
	{
		for (const auto end = m_kad.now + duration; m_kad.now < end; m_kad.Run(1s)) {
			for (Person& person : m_people) {
				person.Live(m_kad.now, m_settings.Prefs());
			}
		}
	}

	/// The film can be had there. Its owners came before this time, and have not left.
	[[nodiscard]] std::set<CI2PAddress> GetOwners(const CMD4Hash& film, milliseconds before) const
	{
		std::set<CI2PAddress> there;
		for (const Person& person : m_people) {
			if (person.session && person.session->start < before && person.node.files.contains(film)) {
				there.insert(person.node.network.own.streamDest);
			}
		}
		return there;
	}
	void WaitFor(uint32_t search)
	{
		while (!m_seeker.endedSearches.contains(search)) {
			Live(1s);
		}
	}
	/// With how many sources the search for a word lists each film.
	std::map<CMD4Hash, uint64_t> Search(const wxString& word)
	{
		m_seeker.foundFiles.clear();
		WaitFor(*m_seeker.kad.GetSearches().PrepareFindKeywords(word, {}, m_seeker).ids.begin());
		std::map<CMD4Hash, uint64_t> listed;
		for (const TestNode::File& file : m_seeker.foundFiles) {
			listed[file.hash] = std::max(listed[file.hash], file.sources);
		}
		return listed;
	}
	bool FindsOneOf(const std::set<CI2PAddress>& owners, const CMD4Hash& film)
	{
		m_seeker.foundSources.clear();
		m_seeker.Share("x", film); // which it downloads
		const CUInt128 id(film.GetHash());
		WaitFor(*m_seeker.kad.GetSearches().PrepareLookup(Kademlia::SearchType::File, id, m_seeker));
		return std::ranges::any_of(
		    m_seeker.foundSources, [&](const NamedSource& source) { return owners.contains(source.dest); });
	}

	TestNetwork m_kad;
	TestNode& m_seeker = m_kad.Add();
	Settings m_settings;
	std::mt19937 m_random{1}; // people live the same in every run; what nodes draw by lot differs
	std::deque<Person> m_people;
	std::map<CMD4Hash, std::size_t> m_films; ///< with the number of copies
};

TEST_F(Town, EveryFilmIsFoundWithASourceAndPopularOnesStandBeforeRareOnes)
{
	constexpr std::size_t RARE = 3;
	constexpr std::size_t POPULAR = 12;
	AddFilms(20, 1);
	AddFilms(10, RARE);
	AddFilms(8, POPULAR);
	for (const auto pause : {14h, 6h, 8h}) {
		Live(pause);
		const milliseconds latest = m_kad.now - 15min; // others may not have heard of who came after that
		std::map<CMD4Hash, uint64_t> listed = Search("holidays");
		for (const auto& [film, copies] : m_films) {
			if (const auto owners = GetOwners(film, latest); !owners.empty()) {
				SCOPED_TRACE(std::to_string(owners.size()) + " of its owners are there");
				const uint64_t sources = listed[film];
				EXPECT_GT(sources, copies == POPULAR ? RARE : 0);
				EXPECT_LE(sources, copies);
				EXPECT_TRUE(FindsOneOf(owners, film));
			}
		}
	}
}

} // namespace
