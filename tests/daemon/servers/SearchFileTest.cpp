/*
 * Checks how one search result takes in further answers about the same file. AddChild groups them
 * by name, works out the totals and settles which name is shown. Result builds an answer as a
 * server or a Kad node would give it, and Describe puts the totals and children on one line for
 * comparison. Server counts add up and Kad counts do not, and several tests make sure that one
 * voice with many sources or many names cannot impose its name on the rest.
 */
#include "daemon/servers/SearchFile.h"

#include <gtest/gtest.h>

#include "TestServers.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Format.h"

namespace {

std::unique_ptr<CSearchFile> Result(const wxString& name, uint32_t sources, const CI2PAddress& client,
    bool isFromKad = false, uint8_t server = 200)
{
	SearchRecord record;
	record.client = client;
	// The first name tag holds a number where a string belongs, so every result built here also
	// checks that a tag of the wrong type is passed over.
	record.tags = {CTagInt64(TAG_FILENAME, 1), CTagString(TAG_FILENAME, name),
	    CTagInt64(TAG_FILESIZE, 1ULL << 33), CTagInt64(TAG_SOURCES, sources),
	    CTagInt64(TAG_COMPLETE_SOURCES, 1), CTagInt64(TAG_FILERATING, 0x1F)};
	// A Kad result has no server, so the address of the client stands in that place and tells the
	// answering nodes apart.
	return std::make_unique<CSearchFile>(
	    std::move(record), 7, isFromKad ? client : Destination(server), isFromKad);
}

std::unique_ptr<CSearchFile> Result(
    const wxString& name, uint32_t sources, uint8_t client, bool isFromKad = false)
{
	return Result(name, sources, Destination(client), isFromKad);
}

/// "b 5/2: a 2, b 3"
std::string Describe(const CSearchFile& file)
{
	std::string text = file.GetFileName().GetPrintable().utf8_string() + " " +
	                   std::to_string(file.GetSourceCount()) + "/" +
	                   std::to_string(file.GetCompleteSourceCount());
	for (const auto& child : file.GetChildren()) {
		text += (child == file.GetChildren().front() ? ": " : ", ") +
		        child->GetFileName().GetPrintable().utf8_string() + " " +
		        std::to_string(child->GetSourceCount());
		EXPECT_EQ(child->GetParent(), &file);
	}
	return text;
}

} // namespace

TEST(SearchFile, TakesFromItsTagsWhatHasTheRightType)
{
	const auto file = Result("a", 2, 1);
	EXPECT_EQ(Describe(*file), "a 2/1");
	EXPECT_EQ(file->GetFileSize(), 1ULL << 33);
	EXPECT_TRUE(Result("a", 2, 0)->GetSourceDests().empty());
}

TEST(SearchFile, KeepsLittleOfWhoeverSaysVeryMuch)
{
	SearchRecord record;
	record.tags = {CTagString(TAG_FILENAME, wxString('x', 60'000) + ".avi"),
	    CTagString(TAG_MEDIA_TITLE, wxString('x', 60'000)), CTagString(TAG_MEDIA_ARTIST, "somebody")};
	record.tags.insert(record.tags.end(), 80'000, CTagInt64(TAG_SOURCES, 1));
	const CSearchFile file(std::move(record), 7, {});
	// The name is cut to 255 characters from the middle or the start of the long part, so that the
	// extension survives.
	EXPECT_EQ(file.GetFileName().GetRaw().length(), 255U);
	EXPECT_TRUE(file.GetFileName().GetRaw().EndsWith("x.avi"));
	EXPECT_LE(file.GetTags().capacity(), 64U);
	EXPECT_EQ(file.GetStrTagValue(TAG_MEDIA_TITLE), "");
	EXPECT_EQ(file.GetStrTagValue(TAG_MEDIA_ARTIST), "somebody");

	// The vector was moved from above, and assign gives it a definite content again. Thirty titles
	// of 250 characters are each short enough to keep, but together they are too much, and four
	// remain.
	record.tags.assign(30, CTagString(TAG_MEDIA_TITLE, wxString('x', 250)));
	EXPECT_EQ(CSearchFile(std::move(record), 7, {}).GetTags().size(), 4U);
}

TEST(SearchFile, HasAChildForEachNameAndShowsTheirTotals)
{
	const auto file = Result("a", 2, 1);
	const auto add = [&file](const wxString& name, uint32_t sources, uint8_t server) {
		file->AddChild(Result(name, sources, Destination(server), false, server));
	};
	// While all answers agree on the name there are no children: 2 + 1 sources give "a 3/2". The
	// first other name turns "a" into a child beside "b", with 3 + 3 = 6. Another "b" joins the
	// child of that name, which makes it 4 and the total 7.
	add("a", 1, 2);
	EXPECT_EQ(Describe(*file), "a 3/2");
	add("b", 3, 3);
	EXPECT_EQ(Describe(*file), "a 6/3: a 3, b 3");
	add("b", 1, 4);
	EXPECT_EQ(Describe(*file), "a 7/4: a 3, b 4");
	EXPECT_EQ(file->GetSourceDests().size(), 4U);
	file->SetDownloadStatus(FoundFileState::Known);
	EXPECT_EQ(file->GetChildren().back()->GetDownloadStatus(), FoundFileState::Known);
}

TEST(SearchFile, CountsTheSourcesOfAServerOnceAlsoWhenItAnswersTwice)
{
	const auto file = Result("a", 2, 1);
	// Same server and same name, so the 2 sources are not added again. The name "b" from that
	// server is new and adds its 3 once, and it takes the lead with 3 against 2; sending it again
	// changes nothing.
	file->AddChild(Result("a", 2, 1));
	EXPECT_EQ(Describe(*file), "a 2/1");
	for (int i = 0; i < 2; ++i) {
		file->AddChild(Result("b", 3, 1));
		EXPECT_EQ(Describe(*file), "b 5/2: a 2, b 3");
	}
}

TEST(SearchFile, NodesOfKadCountTheSameSources)
{
	const auto file = Result("a", 2, 0, true);
	// The larger count replaces the smaller, 5 instead of 2 + 5 = 7, and the 3 sources of "b" do
	// not raise the total.
	file->AddChild(Result("a", 5, 0, true));
	file->AddChild(Result("b", 3, 0, true));
	EXPECT_EQ(Describe(*file), "a 5/1: a 5, b 3");
}

TEST(SearchFile, NobodyRenamesAFileInKadByInventingSources)
{
	const auto file = Result("film", 3, 1, true);
	// Node 1 has already spoken for "film", so its second name gains nothing, whatever count it
	// claims. What decides is the number of nodes behind a name.
	file->AddChild(Result("FAKE", 65'535, 1, true));
	EXPECT_EQ(Describe(*file), "film 3/1: film 3, FAKE 65535");
	file->AddChild(Result("FAKE", 65'535, 2, true));
	EXPECT_EQ(file->GetFileName().GetRaw(), "film") << "one node each: the first one holds";
	file->AddChild(Result("FAKE", 1, 3, true));
	EXPECT_EQ(file->GetFileName().GetRaw(), "FAKE") << "two nodes of three";
}

TEST(SearchFile, NoServerRenamesTheFilesOfOthersByInventingSources)
{
	const auto file = Result("film", 3, {}, false, 1);
	file->AddChild(Result("FAKE", 4'000'000'000, {}, false, 2));
	EXPECT_EQ(file->GetFileName().GetRaw(), "film");
}

TEST(SearchFile, NobodyLeavesNoRoomForTheNameThatOthersGive)
{
	for (const bool isFromKad : {false, true}) {
		const auto file = Result("FAKE", 1, Destination(1), isFromKad, 1);
		// One giver sends 301 names in all. The list of children stays below 250, yet "film" must
		// still find a place and win with two givers against one.
		for (int i = 0; i < 300; ++i) {
			file->AddChild(Result(CFormat("FAKE %d") % i, 1, Destination(1), isFromKad, 1));
		}
		for (const uint8_t other : {uint8_t{2}, uint8_t{3}}) {
			file->AddChild(Result("film", 1, Destination(other), isFromKad, other));
		}
		EXPECT_EQ(file->GetFileName().GetRaw(), "film");
		EXPECT_LT(file->GetChildren().size(), 250U);
	}
}

TEST(SearchFile, NoNodeOfKadTakesTheVoteOfAnotherByHavingHisFirstBytes)
{
	CI2PAddress::Raw raw = Destination(1).GetRaw();
	// This address differs from Destination(1) in a single bit far behind its start. If the two
	// were taken for one node, "film" would have one vote against one, and the first name would
	// hold.
	raw[100] ^= 1U;
	const auto file = Result("FAKE", 1, CI2PAddress::FromBinary(raw), true);
	file->AddChild(Result("film", 1, 1, true));
	file->AddChild(Result("film", 1, 2, true));
	EXPECT_EQ(file->GetFileName().GetRaw(), "film");
}
