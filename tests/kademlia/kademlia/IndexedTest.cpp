/*
 * Checks CIndexed, the store of keywords, sources and notes that a node keeps for others, without
 * any network. File and Source make entries whose publisher is known by a small number, the tests
 * add them under KEY at a fixed NOW, and Search and IdsOf turn the answers into numbers that can
 * be compared. The main concern is fairness: one busy publisher or a crowd may not push out or
 * hide what others have published. The fixture KadIndexFiles at the end writes an index to a
 * temporary directory and reads it back into a fresh one.
 */
#include "kademlia/kademlia/Indexed.h"

#include <set>

#include <gtest/gtest.h>

#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/TestNetwork.h"
#include "kademlia/net/SearchTerm.h"
#include "support/FullDisk.h"
#include "support/Mutate.h"

using namespace Kademlia;

namespace {

constexpr uint32_t NOW = 1'700'000'000;
constexpr uint32_t DAY = 24 * 3600;
const CUInt128 KEY(5);
const CUInt128 OWN_ID(1);

CEntry File(uint32_t id, uint32_t publisher, const std::string& name = "some name.avi", uint64_t size = 100)
{
	CEntry entry;
	entry.m_sourceID = CUInt128(id);
	entry.m_size = size;
	entry.m_lifetime = NOW + DAY;
	entry.m_udpdest = DestOf(publisher);
	entry.SetName(name);
	return entry;
}

CEntry Source(uint32_t publisher, uint32_t streamDest, bool isComplete = false)
{
	CEntry entry;
	entry.m_sourceID = CUInt128(publisher);
	entry.m_size = 100;
	// The publisher's number is part of the lifetime, so different publishers expire at different
	// seconds: the source of publisher 1 ends at NOW + 3601, which is why EverythingExpires cleans
	// at NOW + 3602.
	entry.m_lifetime = NOW + 3600 + publisher;
	entry.m_udpdest = DestOf(publisher);
	entry.m_tcpdest = DestOf(streamDest);
	entry.m_taglist = {CTagAddress(TAG_SOURCEDEST, entry.m_tcpdest),
	    CTagAddress(TAG_SOURCEUDEST, entry.m_udpdest), CTagInt64(TAG_FLAGS, isComplete ? 1 : 0)};
	return entry;
}

// Keeps the order of the results, which several tests compare. Chunk 3 has the lowest 32 bits,
// where CUInt128(n) puts a small number.
std::vector<uint32_t> IdsOf(const CIndexed::Results& results)
{
	std::vector<uint32_t> ids;
	for (const CEntry* entry : results) {
		ids.push_back(entry->m_sourceID.Get32BitChunk(3));
	}
	return ids;
}

CIndexed::Results Search(const CIndexed& index, const SSearchTerm* condition = nullptr, std::size_t start = 0)
{
	// The last argument is asked whether there is time left. Here there always is, so only the
	// index's own limits shorten the answer.
	return index.GetKeywordResults(KEY, condition, start, [] { return true; });
}

SSearchTerm Words(std::vector<std::string> words)
{
	SSearchTerm term;
	term.kind = SSearchTerm::TermWords;
	term.words = std::move(words);
	return term;
}

TEST(KadIndex, FilesOfManyPublishersComeBeforeThoseOfAFlooder)
{
	CIndexed index;
	// Ten publishers, 666 to 675, have 100 files each, while publisher 7 has a single one and is
	// the last to come. Being first in the answer can therefore not be due to age or to a low id.
	for (uint32_t file = 1; file <= 1000; ++file) {
		index.AddKeyword(KEY, File(file, 666 + file % 10), NOW);
	}
	index.AddKeyword(KEY, File(2000, 7), NOW);
	EXPECT_EQ(IdsOf(Search(index)).front(), 2000);
	// There are 1,001 files in all, so 101 are left from position 900 on.
	EXPECT_EQ(Search(index, nullptr, 900).size(), 101);
}

TEST(KadIndex, ACrowdWithAFileEachHidesNoOthers)
{
	unsigned found = 0;
	// Whether one node names the file is a matter of chance, so 40 separate indexes are asked. A
	// third of them would be about 13; the bound of 5 leaves room for bad luck.
	for (int node = 0; node < 40; ++node) {
		CIndexed index;
		for (uint32_t file = 1; file <= 400; ++file) {
			index.AddKeyword(KEY, File(file, 1000 + file), NOW);
		}
		for (uint32_t other = 0; other < 50; ++other) { // honest people share more than one file
			index.AddKeyword(CUInt128(6), File(3000 + other, 7), NOW);
		}
		index.AddKeyword(KEY, File(2000, 7), NOW);
		found += static_cast<unsigned>(std::ranges::count(IdsOf(Search(index)), 2000));
	}
	EXPECT_GT(found, 5) << "as every third node tells of it";
}

TEST(KadIndex, WhoeverAsksForTheRestGetsIt)
{
	CIndexed index;
	std::set<uint32_t> missing;
	for (uint32_t file = 0; file < 1'000; ++file) {
		index.AddKeyword(KEY, File(file, file % 500), NOW);
		missing.insert(file);
	}
	// The step has to fit the number of files in one answer: with fewer, some would stay missing;
	// with more, erase would find one gone already. It also needs the same order in each call. The
	// starts are 0, 300, 600 and 900.
	for (std::size_t start = 0; start < 1'000; start += 300) {
		for (const uint32_t file : IdsOf(Search(index, nullptr, start))) {
			EXPECT_EQ(missing.erase(file), 1) << file << " comes twice";
		}
	}
	EXPECT_TRUE(missing.empty());
}

TEST(KadIndex, ASearchEndsWhenItsTimeIsUp)
{
	CIndexed index;
	for (uint32_t file = 0; file < 1'000; ++file) {
		index.AddKeyword(KEY, File(file, file), NOW);
	}
	// The callback says yes four times and no at the fifth look. Without a condition each file
	// matches, so the size of the answer shows how far the search got before it stopped.
	int looks = 5;
	EXPECT_LT(index.GetKeywordResults(KEY, nullptr, 0, [&looks] { return --looks > 0; }).size(), 100);
}

TEST(KadIndex, WhoPublishesTheFirstFilesOfAllHidesNoOthersWhileTimeIsShort)
{
	unsigned found = 0;
	for (int node = 0; node < 40; ++node) {
		CIndexed index;
		for (uint32_t file = 1; file <= 300; ++file) {
			index.AddKeyword(KEY, File(file, 666), NOW);
		}
		CEntry last = File(301, 7);
		// Chunk 0 has the highest bits, so this id sorts behind the 300 small ones of publisher
		// 666. There is time for one look only; a search that began at the lowest id each time
		// would never get here.
		last.m_sourceID.Set32BitChunk(0, 0x80000000);
		index.AddKeyword(KEY, last, NOW);
		int looks = 2;
		const auto results = index.GetKeywordResults(KEY, nullptr, 0, [&looks] { return --looks > 0; });
		found += static_cast<unsigned>(std::ranges::count(results, last.m_sourceID, &CEntry::m_sourceID));
	}
	EXPECT_GT(found, 5) << "as nearly every second node finds it";
}

TEST(KadIndex, AFlooderKeepsNobodyOut)
{
	constexpr uint32_t MANY = 25'000; // more than there is room for
	const auto enlarged = [](CEntry entry) {
		entry.m_taglist.insert(entry.m_taglist.end(), 70, CTagInt64(0x99, 1));
		return entry;
	};
	CIndexed index;
	index.AddKeyword(KEY, File(1, 7), NOW);
	index.AddSources(KEY, Source(7, 11), NOW);
	index.AddNotes(KEY, Source(7, 11));
	for (uint32_t i = 10; i < MANY; ++i) {
		index.AddKeyword(KEY, enlarged(File(i, 666)), NOW);
		index.AddSources(CUInt128(i), enlarged(Source(666, 11)), NOW);
		index.AddNotes(CUInt128(i), enlarged(Source(666, 11)));
	}
	// 24,990 entries of each kind were offered by the same publisher. Fewer are kept, so the limit
	// was really reached, and the single entries that publisher 7 had added before are still
	// there.
	EXPECT_LT(index.GetCounts().keywords, MANY - 10);
	EXPECT_LT(index.GetCounts().sources, MANY - 10);
	EXPECT_LT(index.GetCounts().notes, MANY - 10);
	EXPECT_EQ(IdsOf(Search(index))[0], 1);
	EXPECT_EQ(index.GetSourceCount(KEY), 1);
	EXPECT_EQ(index.GetNoteResults(KEY, 0).size(), 1);
	// A full index still takes a file from somebody new, so room must be made at the expense of
	// who has much.
	EXPECT_TRUE(index.AddKeyword(KEY, File(2, 8), NOW).isStored);
}

TEST(KadIndex, AKeywordIsFullOnlyForWhoHasPublishedVeryManyFilesUnderIt)
{
	constexpr uint32_t MANY = 10'500;
	CIndexed index;
	uint8_t load = 0;
	// Two publishers add equally many files. Number 6 puts each under a keyword of its own and
	// stays at a load of 1 or less; 666 puts them all under KEY and ends at 20. The load thus
	// depends on publisher and keyword together.
	for (uint32_t i = 0; i < MANY; ++i) {
		EXPECT_LE(index.AddKeyword(CUInt128(1000 + i), File(i, 6), NOW).load, 1) << "each word of many files";
		load = index.AddKeyword(KEY, File(i, 666), NOW).load;
	}
	EXPECT_EQ(load, 20);
	EXPECT_EQ(index.AddKeyword(KEY, File(1, 7), NOW).load, 0) << "he may come again tomorrow";
	// The entries live until NOW + DAY, so cleaning two days later removes them, and the load of
	// 666 has to fall with them.
	index.Clean(NOW + 2 * DAY);
	EXPECT_EQ(index.AddKeyword(KEY, File(1, 666), NOW).load, 1) << "as if nothing had been there";
}

TEST(KadIndex, NobodyCanHideAFileByAnotherName)
{
	CIndexed index;
	index.AddKeyword(KEY, File(1, 1, "Wassermusik.ogg"), NOW);
	// Seven publishers, 2 to 8, give the same file another name, against one who gave the right
	// one. A search for a word has to look at each name of a file, not just at the leading one,
	// and the answer carries the name that matched.
	for (uint32_t stranger = 2; stranger < 9; ++stranger) {
		index.AddKeyword(KEY, File(1, stranger, "virus.exe"), NOW);
	}
	const SSearchTerm music = Words({"wassermusik"});
	const auto found = Search(index, &music);
	ASSERT_EQ(found.size(), 1);
	EXPECT_EQ(found[0]->m_name, "Wassermusik.ogg");
	const auto all = Search(index);
	ASSERT_EQ(all.size(), 2) << "who looks for any name gets the right one, too";
	EXPECT_EQ(all[0]->m_name, "virus.exe");
	EXPECT_EQ(all[1]->m_name, "Wassermusik.ogg");
}

TEST(KadIndex, ACrowdCannotHideTheNameOfAFileBehindSeveralOthers)
{
	CIndexed index;
	// Publishers 1 to 5 give the right name. The 24 others spread over four names with six voices
	// each, so the right one comes fifth with its five voices. An index that only ever gave the
	// four leading names would never show it.
	for (uint32_t publisher = 1; publisher <= 29; ++publisher) {
		const std::string other = "virus " + std::to_string(publisher % 4) + ".exe";
		index.AddKeyword(KEY, File(1, publisher, publisher <= 5 ? "Wassermusik.ogg" : other), NOW);
	}
	bool isFound = false;
	for (int node = 0; node < 40; ++node) { // many are asked, and each chooses for itself
		const auto results = Search(index);
		isFound |= std::ranges::count(results, "Wassermusik.ogg", &CEntry::m_name) == 1;
	}
	EXPECT_TRUE(isFound);
}

TEST(KadIndex, TheNameThatMostHaveGivenCounts)
{
	CIndexed index;
	// The same publisher speaks nine times over 40 hours and still counts once. The two spellings
	// of right.avi are counted together without regard to case, so they win by two voices to one.
	for (int i = 0; i < 9; ++i) { // who says it often has one voice all the same
		index.AddKeyword(KEY, File(1, 1, "wrong.avi"), NOW + 5 * 3600 * i);
	}
	index.AddKeyword(KEY, File(1, 2, "right.avi"), NOW);
	index.AddKeyword(KEY, File(1, 3, "RIGHT.avi"), NOW);
	index.AddKeyword(KEY, File(1, 4, "other size.avi", 200), NOW);
	const auto results = Search(index);
	// The same id with size 200 is a file of its own, hence two files but three names. The one not
	// checked here stands in the middle: second names come after the first name of each file.
	ASSERT_EQ(results.size(), 3);
	EXPECT_EQ(results[0]->m_lowerName, "right.avi");
	EXPECT_EQ(results[2]->m_lowerName, "wrong.avi");
	EXPECT_EQ(index.GetCounts().keywords, 2);
}

TEST(KadIndex, AFileHasAsManySourcesAsThoseSayWhoHaveSharedItForLong)
{
	const auto getCount = [](const std::vector<uint64_t>& said) {
		CIndexed index;
		uint32_t publisher = 0;
		for (const uint64_t sources : said) {
			CEntry file = File(1, ++publisher);
			file.m_taglist.push_back(CTagInt64(TAG_SOURCES, sources));
			index.AddKeyword(KEY, std::move(file), NOW);
		}
		return Search(index).front()->GetSourceCount();
	};
	// Sorted, these are 1, 1, 1, 40, 41, 42, 43 and 60'000. The expected 42 has two higher numbers
	// above it; in none of the three lists does the highest one count, and an average would be far
	// too large.
	EXPECT_EQ(getCount({1, 1, 40, 41, 42, 1, 43, 60'000}), 42);
	EXPECT_EQ(getCount({1, 60'000}), 1) << "a liar beside the only one who shares it";
	EXPECT_EQ(getCount({2, 60'000, 3}), 3);
}

TEST(KadIndex, OnePublisherHasOnePlace)
{
	CIndexed index;
	EXPECT_TRUE(index.AddSources(KEY, Source(1, 11, true), NOW).isStored);
	// The same publisher comes with a new stream destination and replaces his first entry. So
	// there are two sources and one flag, not three and two.
	EXPECT_TRUE(index.AddSources(KEY, Source(1, 12, true), NOW).isStored);
	EXPECT_TRUE(index.AddSources(KEY, Source(2, 13), NOW).isStored);
	EXPECT_EQ(index.GetSourceCount(KEY), 2);
	EXPECT_EQ(index.CountFlaggedSourceEntries(KEY), 1);
	EXPECT_EQ(IdsOf(index.GetSourceResults(KEY, 0, 100)), (std::vector<uint32_t>{2, 1}));
	// The last argument is the size of the file, and Source gives 100: whoever asks with another
	// size gets nothing.
	EXPECT_TRUE(index.GetSourceResults(KEY, 0, 99).empty());

	for (uint32_t publisher = 100; publisher < 1200; ++publisher) {
		index.AddSources(KEY, Source(publisher, publisher + 5000), NOW);
	}
	EXPECT_EQ(index.GetSourceCount(KEY), 1001);
	// 1,100 more publishers are too many for one file. Publisher 1, who had the only flagged
	// entry, expires first and is gone.
	EXPECT_EQ(index.CountFlaggedSourceEntries(KEY), 0) << "the oldest had to go";
}

TEST(KadIndex, NobodyCanTakeTheSourceOfAnotherAway)
{
	CIndexed index;
	index.AddSources(KEY, Source(1, 11), NOW);
	CEntry forged = Source(666, 11);
	// If the stream destination told sources apart, this entry would take the place of the real
	// one, and its size of 5 would keep it out of a search for size 100.
	forged.m_size = 5;
	index.AddSources(KEY, forged, NOW);
	EXPECT_EQ(IdsOf(index.GetSourceResults(KEY, 0, 100)), std::vector<uint32_t>{1});
}

TEST(KadIndex, ACrowdThatPublishesAgainAndAgainHidesNoOtherSource)
{
	CIndexed index;
	index.AddSources(KEY, Source(1, 11), NOW);
	for (uint32_t stranger = 100; stranger < 400; ++stranger) {
		index.AddSources(KEY, Source(stranger, stranger + 5000), NOW);
	}
	std::set<uint32_t> named;
	// 301 sources compete for MAX_NAMED_SOURCES places in each answer. A fixed choice would give
	// 300 equal answers, so source 1 turns up only if the choice varies from one asker to the
	// next.
	for (int asker = 0; asker < 300; ++asker) {
		const std::vector<uint32_t> sources = IdsOf(index.GetSourceResults(KEY, 0, 100));
		EXPECT_EQ(sources.size(), CIndexed::MAX_NAMED_SOURCES);
		named.insert(sources.begin(), sources.end());
	}
	EXPECT_TRUE(named.contains(1));
}

TEST(KadIndex, EverythingExpires)
{
	CIndexed index;
	index.AddKeyword(KEY, File(1, 1), NOW);
	index.AddSources(KEY, Source(1, 11), NOW);
	index.AddNotes(KEY, Source(1, 11));
	index.Clean(NOW + 3602);
	EXPECT_EQ(index.GetSourceCount(KEY), 0);
	EXPECT_TRUE(index.GetNoteResults(KEY, 0).empty());
	EXPECT_EQ(index.GetCounts().keywords, 1);
	index.Clean(NOW + DAY + 1);
	EXPECT_EQ(index.GetCounts().keywords, 0);
}

TEST(KadIndex, WhatCouldNotBeSentIsNotTaken)
{
	CIndexed index;
	EXPECT_FALSE(index.AddKeyword(KEY, File(1, 1, std::string(1'200, 'x')), NOW).isStored);
	CEntry tags = File(1, 1);
	tags.m_taglist.assign(255, CTagInt64(1, 1));
	EXPECT_FALSE(index.AddKeyword(KEY, tags, NOW).isStored);
	EXPECT_FALSE(index.AddKeyword(KEY, File(1, 1, ""), NOW).isStored);
	EXPECT_FALSE(index.AddKeyword(KEY, File(1, 1, "x", 0), NOW).isStored);
}

// Write fills an index and saves it; Read loads the files into a fresh index and describes them in
// one string, so that one comparison covers the number of files, the order of names, the sources
// and the load.
class KadIndexFiles : public testing::Test {
protected:
	TempDir dir;
	// Initialised from dir, which therefore has to be declared first.
	const wxString config = wxString::FromUTF8(dir.Path().string() + "/");

	/// @param clockError by how much the clock is ahead
	void Write(uint32_t clockError = 0) const
	{
		CIndexed index;
		const auto late = [clockError](CEntry entry) {
			entry.m_lifetime += clockError;
			return entry;
		};
		// File 1 has two voices for one.avi and one for eins.avi. That gives the order seen by
		// Read: the leading name of each file first, then eins.avi.
		index.AddKeyword(KEY, late(File(1, 1, "one.avi")), NOW);
		index.AddKeyword(KEY, late(File(1, 2, "eins.avi")), NOW);
		index.AddKeyword(KEY, late(File(1, 3, "one.avi")), NOW);
		index.AddKeyword(KEY, late(File(2, 2, "two.avi")), NOW);
		index.AddSources(KEY, late(Source(1, 11)), NOW);
		index.AddSources(KEY, late(Source(2, 12)), NOW);
		index.AddLoad(KEY, NOW + clockError + 100);
		// PrepareFiles gives back a function; the second pair of parentheses runs it and tells
		// whether it worked.
		EXPECT_TRUE(index.PrepareFiles(config, OWN_ID, NOW + clockError)());
	}
	[[nodiscard]] std::string Read(uint32_t now = NOW, const CUInt128& id = OWN_ID) const
	{
		CIndexed index;
		index.ReadFiles(config, id, now);
		std::string found = std::to_string(index.GetCounts().keywords) + " files";
		for (const CEntry* file : Search(index)) {
			found += " " + file->m_name;
		}
		found += ", sources";
		for (const uint32_t source : IdsOf(index.GetSourceResults(KEY, 0, 100))) {
			found += " " + std::to_string(source);
		}
		// While the rest set by AddLoad lasts, SendStoreRequest says no, and that is shown as
		// load.
		return found + (index.SendStoreRequest(KEY, now) ? "" : ", load");
	}
};

TEST_F(KadIndexFiles, TheIndexSurvivesARestart)
{
	Write();
	EXPECT_EQ(Read(), "2 files one.avi two.avi eins.avi, sources 2 1, load");
	EXPECT_EQ(Read(NOW, CUInt128(2)), "0 files, sources") << "they would tell who had the other id";
	// Six hours later the rest of 100 seconds and the sources, which live for about one hour, are
	// over, while the files live for a day.
	EXPECT_EQ(Read(NOW + 6 * 3600), "2 files one.avi two.avi eins.avi, sources");
}

TEST_F(KadIndexFiles, WhatWasWrittenWithTheClockAheadLivesNoLongerThanWhatIsNew)
{
	constexpr uint32_t YEAR = 365 * DAY;
	// The saved lifetimes lie a year ahead. Reading has to cut them to the longest that a new
	// entry could have, or else these entries would outlive all others by a year.
	Write(YEAR);
	CIndexed index;
	index.ReadFiles(config, OWN_ID, NOW);
	EXPECT_EQ(index.GetCounts().keywords, 2);
	EXPECT_EQ(index.GetCounts().sources, 2);
	index.Clean(NOW + CIndexed::SOURCE_LIFETIME + 1);
	EXPECT_EQ(index.GetCounts().sources, 0);
	index.Clean(NOW + CIndexed::KEYWORD_LIFETIME + 1);
	EXPECT_EQ(index.GetCounts().keywords, 0);
	EXPECT_TRUE(index.SendStoreRequest(KEY, NOW + CIndexed::MAX_REST + 1));
}

TEST_F(KadIndexFiles, WhoPublishesAgainAfterARestartHasOneVoice)
{
	Write();
	CIndexed index;
	index.ReadFiles(config, OWN_ID, NOW);
	// Publishers 1 and 3 repeat what the files already hold, so one.avi stays at two voices. With
	// publisher 4, eins.avi draws level, and with 5 it leads by three to two. Counted twice,
	// one.avi would have four and stay in front.
	index.AddKeyword(KEY, File(1, 1, "one.avi"), NOW);
	index.AddKeyword(KEY, File(1, 3, "one.avi"), NOW);
	index.AddKeyword(KEY, File(1, 4, "eins.avi"), NOW);
	EXPECT_EQ(Search(index)[0]->m_name, "one.avi");
	index.AddKeyword(KEY, File(1, 5, "eins.avi"), NOW);
	EXPECT_EQ(Search(index)[0]->m_name, "eins.avi") << "two against three";
	index.AddSources(KEY, Source(2, 12), NOW);
	EXPECT_EQ(index.GetSourceCount(KEY), 2);
}

TEST_F(KadIndexFiles, OneDamagedFileCostsOnlyItself)
{
	Write();
	for (const char* name : {"key_index.dat", "src_index.dat", "load_index.dat"}) {
		const std::string good = ReadWholeFile(dir.File(name));
		// One missing byte has to show in what is read. The 200 mutations after it only have to be
		// read without a crash; their result doesn't matter. The good file is put back before the
		// next one is damaged.
		WriteWholeFile(dir.File(name), good.substr(0, good.size() - 1));
		EXPECT_NE(Read(), "2 files one.avi two.avi eins.avi, sources 2 1, load") << name;
		ForEachMutation({BytesOf(good)},
		    [&](std::span<const uint8_t> bytes) {
			    WriteWholeFile(dir.File(name), std::string(TextOf(bytes)));
			    (void)Read();
		    },
		    {.rounds = 200});
		WriteWholeFile(dir.File(name), good);
		EXPECT_EQ(Read(), "2 files one.avi two.avi eins.avi, sources 2 1, load");
	}
}

TEST_F(KadIndexFiles, AFullDiskLeavesTheOldFiles)
{
	Write();
	{
		// The block ends the full disk before Read. An empty index is saved here, so a file
		// replaced in spite of the failure would show as missing entries.
		const FullDisk disk(10);
		EXPECT_FALSE(CIndexed().PrepareFiles(config, OWN_ID, NOW)());
	}
	EXPECT_EQ(Read(), "2 files one.avi two.avi eins.avi, sources 2 1, load");
}

} // namespace
