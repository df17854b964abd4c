/*
 * Checks how the window's list of searches follows a daemon whose answers the test gives by hand.
 * Requests wait in the fixture's core until the test answers or refuses them by their opcode. Once
 * the daemon confirms a start, the search becomes the current one, and its results and its
 * progress are asked for separately. Between question and answer a test can therefore place a
 * second search, a stop or a foreign search, and then look where the results went and whether the
 * search still counts as running.
 */
#include "gui/mirror/SearchListRem.h"

#include <gtest/gtest.h>

#include "gui/mirror/WindowTest.h"

namespace {

class SearchListRemTest : public WindowTest {
protected:
	void Start(uint32_t search, SearchPlace kind = GlobalSearch)
	{
		searches.StartNewSearch(search, kind, {.text = "film"}, [](const wxString& /*refusal*/) {});
		// The confirmation makes the list ask for results and progress by itself, so after Start
		// both requests wait, and AnswerResults and AnswerProgress have something to answer.
		core.Answer(EC_OP_SEARCH_START, CECPacket(EC_OP_STRINGS));
	}
	void AnswerResults(std::vector<CECTag> results)
	{
		core.Answer(EC_OP_SEARCH_RESULTS, {EC_OP_SEARCH_RESULTS, std::move(results)});
	}
	void AnswerProgress(uint32_t value)
	{
		core.Answer(EC_OP_SEARCH_PROGRESS, {EC_OP_SEARCH_PROGRESS, {CECTag(EC_TAG_SEARCH_PROGRESS, value)}});
	}

	CSearchListRem& searches = mirror.searchlist;
};

// A parent of 0 means that the result stands by itself and isn't another name of one.
CECTag Result(uint32_t id, uint32_t parent = 0)
{
	return WithChildren(CECTag(EC_TAG_SEARCHFILE, id),
	    {CECTag(EC_TAG_PARTFILE_NAME, "film.avi"), CECTag(EC_TAG_SEARCHFILE_PARENT, parent)});
}

TEST_F(SearchListRemTest, ResultsStayWithTheSearchThatWasCurrentWhenTheyWereAskedFor)
{
	Start(1);
	const auto askAgain = [&] { searches.RequestResults(); };
	// Start would confirm the search at once. Here the start stays open while the answers to the
	// questions of search 1 arrive, and during that time the current search is 0, which stands for
	// none.
	searches.StartNewSearch(2, KadSearch, {.text = "song"}, [](const wxString& /*refusal*/) {});
	AnswerResults({Result(7)});
	AnswerProgress(50);
	EXPECT_EQ(searches.GetCurrentSearch(), 0U);
	askAgain(); // nobody knows yet whose results they would be
	EXPECT_EQ(core.GetWaiting(), std::vector<uint8_t>({EC_OP_SEARCH_START}));
	core.Answer(EC_OP_SEARCH_START, CECPacket(EC_OP_STRINGS));
	AnswerResults({Result(8)});
	EXPECT_NE(searches.Find(1, 7), nullptr);
	EXPECT_NE(searches.Find(2, 8), nullptr);
	EXPECT_EQ(searches.Find(2, 7), nullptr);
}

TEST_F(SearchListRemTest, ARefusedSearchIsNone)
{
	wxString refusal;
	searches.StartNewSearch(1, LocalSearch, {.text = "a"}, [&](const wxString& reason) { refusal = reason; });
	core.Refuse(EC_OP_SEARCH_START, "no server");
	EXPECT_EQ(refusal, "no server");
	EXPECT_EQ(searches.GetCurrentSearch(), 0U);
	EXPECT_TRUE(core.GetWaiting().empty());
}

TEST_F(SearchListRemTest, AResultWithSeveralNamesHasAChildForEach)
{
	Start(1);
	AnswerResults({Result(7), Result(8, 7), Result(9, 7)});
	AnswerProgress(1);
	searches.RequestResults();
	// The second answer brings 7 and 9 without name or parent and 8 in full. The children must
	// still be 8 and 9, neither lost nor entered twice.
	AnswerResults({CECTag(EC_TAG_SEARCHFILE, 7U), Result(8, 7), CECTag(EC_TAG_SEARCHFILE, 9U)});
	EXPECT_EQ(searches.Find(1, 7)->children, std::vector<uint32_t>({8, 9}));
	EXPECT_EQ(searches.Find(1, 8)->parent, 7U);
}

TEST_F(SearchListRemTest, TheSearchOfAnotherRemoteControlIsNotTakenForOurs)
{
	const auto number = [](uint32_t value) { return CECTag(EC_TAG_SEARCH_NUMBER, value); };
	searches.StartNewSearch(1, GlobalSearch, {.text = "film"}, [](const wxString& /*refusal*/) {});
	// The daemon calls this search 5, while the window calls it 1. The question for results
	// carries the 5, and GetCurrentSearch keeps to the 1.
	core.Answer(EC_OP_SEARCH_START, {EC_OP_STRINGS, {number(5)}});
	const CECPacket question =
	    core.Answer(EC_OP_SEARCH_RESULTS, {EC_OP_SEARCH_RESULTS, {Result(7), number(5)}});
	EXPECT_EQ(question.GetTagByNameSafe(EC_TAG_SEARCH_NUMBER).GetInt(), 5U);
	EXPECT_EQ(searches.GetCurrentSearch(), 1U);

	// Another number in the statistics means that the daemon is now busy with a different search.
	// Ours is no longer current and doesn't run, but the result it has already brought stays.
	TellStatistics({number(6)});
	EXPECT_EQ(searches.GetCurrentSearch(), 0U);
	EXPECT_FALSE(searches.GetProgress().isRunning);
	EXPECT_EQ(searches.GetSearchResults(1).GetCount(), 1U);
}

TEST_F(SearchListRemTest, AnOlderSearchStillShowsWhatIsDownloaded)
{
	const auto hash = [](uint8_t first) {
		// Only the first byte is given and the others become zero, so a small number is enough to
		// make hashes that differ.
		const std::array<uint8_t, MD4HASH_LENGTH> bytes{first};
		return CECTag(EC_TAG_PARTFILE_HASH, CMD4Hash(bytes.data()));
	};
	Start(1);
	AnswerResults({WithChildren(Result(7), {hash(1)}), WithChildren(Result(8), {hash(2)})});
	Start(2);
	const auto download = [&](PartFileStatus status) {
		return WithChildren(
		    CECTag(EC_TAG_PARTFILE, 20U), {hash(1), CECTag(EC_TAG_PARTFILE_STATUS, uint32_t(status))});
	};
	const auto getStatus = [&](uint64_t result) { return searches.Find(1, result)->status; };

	// The download has the hash of result 7, and by that the two are matched; result 8 has another
	// hash and stays New. When the download vanishes while still unfinished, 7 becomes Canceled;
	// when it vanishes after Complete, 7 is Known.
	Tell({download(PartFileStatus::Empty)});
	EXPECT_EQ(getStatus(7), FoundFileState::Downloading);
	EXPECT_EQ(getStatus(8), FoundFileState::New);
	Tell({});
	EXPECT_EQ(getStatus(7), FoundFileState::Canceled);
	Tell({download(PartFileStatus::Empty)});
	Tell({download(PartFileStatus::Complete)});
	Tell({}); // the user has cleared it from the list of downloads
	EXPECT_EQ(getStatus(7), FoundFileState::Known);
}

TEST_F(SearchListRemTest, AClosedTabEndsItsSearchAndFreesItsResults)
{
	Start(1);
	AnswerResults({Result(7)});
	searches.RemoveResults(1);
	EXPECT_EQ(searches.GetSearchResults(1).GetCount(), 0U);
	// The question for progress was still open from the start, and closing the tab adds the stop.
	// No search is current afterwards, so StopSearch sends no second one.
	EXPECT_EQ(core.GetWaiting(), std::vector<uint8_t>({EC_OP_SEARCH_PROGRESS, EC_OP_SEARCH_STOP}));
	searches.StopSearch();
	EXPECT_EQ(core.GetWaiting().size(), 2U);
}

TEST_F(SearchListRemTest, AStoppedSearchIsOverAtOnce)
{
	Start(1, LocalSearch);
	searches.StopSearch();
	EXPECT_FALSE(searches.GetProgress().isRunning);
	AnswerResults({Result(7)});
	// For a local search 65535 means that it runs, yet this late answer must not revive a search
	// that the user has stopped. Late results are still taken in.
	AnswerProgress(65535); // the daemon still waits for a silent server
	EXPECT_FALSE(searches.GetProgress().isRunning);
	EXPECT_NE(searches.Find(1, 7), nullptr);
	Start(2, LocalSearch);
	EXPECT_TRUE(searches.GetProgress().isRunning);
}

TEST_F(SearchListRemTest, EachKindOfSearchHasItsOwnWayToSayThatItRuns)
{
	using Progress = CSearchListRem::Progress;
	uint32_t search = 0;
	// The same number says different things: 0 ends a local or global search, but a Kad search
	// with 0 is running and ends with 65534. Only a global search gives a percentage.
	for (const auto& [kind, value, progress] : std::vector<std::tuple<SearchPlace, uint32_t, Progress>>{
	         {LocalSearch, 65535, {.isRunning = true}},
	         {LocalSearch, 0, {}},
	         {GlobalSearch, 40, {.isRunning = true, .percent = 40}},
	         {GlobalSearch, 0, {}},
	         {KadSearch, 0, {.isRunning = true}},
	         {KadSearch, 65534, {}},
	     }) {
		Start(++search, kind);
		AnswerResults({});
		AnswerProgress(value);
		EXPECT_EQ(searches.GetProgress(), progress) << kind << " " << value;
	}
}

} // namespace
