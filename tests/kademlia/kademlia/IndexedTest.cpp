#include "kademlia/kademlia/Indexed.h"

#include <gtest/gtest.h>

#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/TestNetwork.h"
#include "support/FullDisk.h"
#include "support/Mutate.h"

using namespace Kademlia;

namespace {

constexpr uint32_t NOW = 1'700'000'000;
constexpr uint32_t DAY = 24 * 3600;
const CUInt128 KEY(5);
const CUInt128 OWN_ID(1);

CKeyEntry File(uint32_t id, const std::string& name = "some name.avi", uint64_t size = 100)
{
	CKeyEntry entry;
	entry.m_sourceID = CUInt128(id);
	entry.m_size = size;
	entry.m_lifetime = NOW + DAY;
	entry.m_filenames = {{name}};
	return entry;
}

CSourceEntry Source(uint32_t publisher, uint32_t streamDest, bool isComplete = false)
{
	CSourceEntry entry;
	entry.m_sourceID = CUInt128(publisher);
	entry.m_size = 100;
	entry.m_lifetime = NOW + 3600;
	entry.m_udpdest = DestOf(publisher);
	entry.m_tcpdest = DestOf(streamDest);
	entry.m_taglist = {CTagAddress(TAG_SOURCEDEST, entry.m_tcpdest),
	    CTagAddress(TAG_SOURCEUDEST, entry.m_udpdest), CTagInt64(TAG_FLAGS, isComplete ? 1 : 0)};
	return entry;
}

std::vector<uint32_t> IdsOf(const CIndexed::Results& results)
{
	std::vector<uint32_t> ids;
	for (const CEntry* entry : results) {
		ids.push_back(entry->m_sourceID.Get32BitChunk(3));
	}
	return ids;
}

TEST(KadIndex, FilesOfManyPublishersComeBeforeThoseOfAFlooder)
{
	CIndexed index;
	for (uint32_t file = 1; file <= 20; ++file) {
		index.AddKeyword(KEY, File(file), 666, NOW);
	}
	index.AddKeyword(KEY, File(30), 7, NOW);
	EXPECT_EQ(IdsOf(index.GetKeywordResults(KEY, nullptr, 0, NOW + 601)).front(), 30);
	EXPECT_EQ(index.GetKeywordResults(KEY, nullptr, 20, NOW).size(), 1);
	EXPECT_TRUE(index.GetKeywordResults(CUInt128(6), nullptr, 0, NOW).empty());
}

TEST(KadIndex, AFlooderKeepsNobodyOut)
{
	CIndexed index;
	for (uint32_t file = 0; index.AddKeyword(CUInt128(100), File(file), 666, NOW).isStored; ++file) {
	}
	EXPECT_TRUE(index.AddKeyword(KEY, File(2), 8, NOW).isStored);

	for (uint32_t file = 0; index.AddKeyword(CUInt128(200), File(file), 1000 + file, NOW).isStored; ++file) {
	}
	EXPECT_FALSE(index.AddKeyword(KEY, File(3), 8, NOW).isStored);
	EXPECT_TRUE(index.AddKeyword(KEY, File(2), 8, NOW).isStored) << "it has its place already";
}

TEST(KadIndex, TheNameThatMostHaveGivenCounts)
{
	CIndexed index;
	index.AddKeyword(KEY, File(1, "wrong.avi"), 1, NOW);
	index.AddKeyword(KEY, File(1, "right.avi"), 2, NOW);
	index.AddKeyword(KEY, File(1, "RIGHT.avi"), 3, NOW);
	index.AddKeyword(KEY, File(1, "other size.avi", 200), 4, NOW);
	const auto results = index.GetKeywordResults(KEY, nullptr, 0, NOW);
	ASSERT_EQ(results.size(), 2);
	EXPECT_EQ(results[0]->GetCommonFileName(), "right.avi");
	EXPECT_EQ(index.GetCounts().keywords, 2);
}

TEST(KadIndex, OnePublisherHasOnePlace)
{
	CIndexed index;
	EXPECT_TRUE(index.AddSources(KEY, Source(1, 11, true), NOW).isStored);
	EXPECT_TRUE(index.AddSources(KEY, Source(1, 12, true), NOW).isStored);
	EXPECT_TRUE(index.AddSources(KEY, Source(2, 13), NOW).isStored);
	EXPECT_EQ(index.GetSourceCount(KEY), 2);
	EXPECT_EQ(index.CountFlaggedSourceEntries(KEY), 1);
	EXPECT_EQ(IdsOf(index.GetSourceResults(KEY, 0, 100)), (std::vector<uint32_t>{2, 1}));
	EXPECT_TRUE(index.GetSourceResults(KEY, 0, 99).empty());

	for (uint32_t publisher = 100; publisher < 1200; ++publisher) {
		index.AddSources(KEY, Source(publisher, publisher + 5000), NOW);
	}
	EXPECT_EQ(index.GetSourceCount(KEY), 1001);
	EXPECT_EQ(index.CountFlaggedSourceEntries(KEY), 0) << "the oldest had to go";
}

TEST(KadIndex, EverythingExpires)
{
	CIndexed index;
	index.AddKeyword(KEY, File(1), 1, NOW);
	index.AddSources(KEY, Source(1, 11), NOW);
	index.AddNotes(KEY, Source(1, 11));
	index.Clean(NOW + 3601);
	EXPECT_EQ(index.GetSourceCount(KEY), 0);
	EXPECT_TRUE(index.GetNoteResults(KEY, 0).empty());
	EXPECT_EQ(index.GetCounts().keywords, 1);
	index.Clean(NOW + DAY + 1);
	EXPECT_EQ(index.GetCounts().keywords, 0);
}

TEST(KadIndex, WhatCouldNotBeSentIsNotTaken)
{
	CIndexed index;
	EXPECT_FALSE(index.AddKeyword(KEY, File(1, std::string(7600, 'x')), 1, NOW).isStored);
	CKeyEntry tags = File(1);
	tags.m_taglist.assign(255, CTagInt64(1, 1));
	EXPECT_FALSE(index.AddKeyword(KEY, tags, 1, NOW).isStored);
	EXPECT_FALSE(index.AddKeyword(KEY, File(1, ""), 1, NOW).isStored);
	EXPECT_FALSE(index.AddKeyword(KEY, File(1, "x", 0), 1, NOW).isStored);
}

TEST(KadIndex, LargeEntriesCannotFillTheMemory)
{
	const auto addLarge = [](TagList& tags) { tags.push_back(CTagString(0x99, wxString('x', 7000))); };
	CIndexed index;
	uint32_t id = 1;
	StoreAnswer answer{.isStored = true};
	for (; answer.isStored; ++id) {
		CKeyEntry file = File(id);
		addLarge(file.m_taglist);
		answer = index.AddKeyword(KEY, std::move(file), id, NOW);
	}
	EXPECT_EQ(answer.load, 100);
	EXPECT_LT(id, 5000);
	id = 1;
	for (answer.isStored = true; answer.isStored; ++id) {
		CSourceEntry source = Source(id, 1'000'000 + id);
		addLarge(source.m_taglist);
		answer = index.AddSources(CUInt128(id / 100), std::move(source), NOW);
	}
	EXPECT_LT(id, 5000);
	EXPECT_TRUE(index.AddSources(CUInt128(0U), Source(1, 7), NOW).isStored) << "he has his place already";

	index.Clean(NOW + DAY + 1);
	EXPECT_TRUE(index
	                .AddKeyword(
	                    KEY,
	                    [] {
		                    CKeyEntry file = File(1);
		                    file.m_lifetime += 2 * DAY;
		                    return file;
	                    }(),
	                    1, NOW)
	                .isStored);
}

class KadIndexFiles : public testing::Test {
protected:
	TempDir dir;
	const wxString config = wxString::FromUTF8(dir.Path().string() + "/");

	void Write() const
	{
		CIndexed index;
		index.AddKeyword(KEY, File(1, "one.avi"), 1, NOW);
		index.AddKeyword(KEY, File(1, "one.avi"), 2, NOW);
		index.AddKeyword(KEY, File(2, "two.avi"), 2, NOW);
		index.AddSources(KEY, Source(1, 11), NOW);
		index.AddSources(KEY, Source(2, 12), NOW);
		index.AddLoad(KEY, NOW + 100);
		index.WriteFiles(config, OWN_ID, NOW);
	}
	[[nodiscard]] std::string Read(uint32_t now = NOW, const CUInt128& id = OWN_ID) const
	{
		CIndexed index;
		index.ReadFiles(config, id, now);
		std::string found = std::to_string(index.GetCounts().keywords) + " files, sources";
		for (const uint32_t source : IdsOf(index.GetSourceResults(KEY, 0, 100))) {
			found += " " + std::to_string(source);
		}
		return found + (index.SendStoreRequest(KEY, now) ? "" : ", load");
	}
};

TEST_F(KadIndexFiles, TheIndexSurvivesARestart)
{
	Write();
	EXPECT_EQ(Read(), "2 files, sources 2 1, load");
	EXPECT_EQ(Read(NOW, CUInt128(2)), "0 files, sources 2 1, load") << "the files of other neighbours";
	EXPECT_EQ(Read(NOW + 6 * 3600), "2 files, sources");
}

TEST_F(KadIndexFiles, OneDamagedFileCostsOnlyItself)
{
	Write();
	for (const char* name : {"key_index.dat", "src_index.dat", "load_index.dat"}) {
		const std::string good = ReadWholeFile(dir.File(name));
		WriteWholeFile(dir.File(name), good.substr(0, good.size() - 1));
		EXPECT_NE(Read(), "2 files, sources 2 1, load") << name;
		ForEachMutation({BytesOf(good)},
		    [&](std::span<const uint8_t> bytes) {
			    WriteWholeFile(dir.File(name), std::string(TextOf(bytes)));
			    (void)Read();
		    },
		    {.rounds = 200});
		WriteWholeFile(dir.File(name), good);
		EXPECT_EQ(Read(), "2 files, sources 2 1, load");
	}
}

TEST_F(KadIndexFiles, AFullDiskLeavesTheOldFiles)
{
	Write();
	{
		const FullDisk disk(10);
		CIndexed().WriteFiles(config, OWN_ID, NOW);
	}
	EXPECT_EQ(Read(), "2 files, sources 2 1, load");
}

} // namespace
