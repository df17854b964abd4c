#include "daemon/files/PartMet.h"

#include <utility>

#include <gtest/gtest.h>

#include "KnownFiles.h"
#include "daemon/files/FileHashing.h"
#include "daemon/files/OwnTags.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Exceptions.h"
#include "support/Mutate.h"

namespace {

PartMet SampleMet()
{
	const HashedFile file = FullPart("");
	PartMet met;
	met.fileDate = 0x01020304;
	met.fileHash = file.fileHash;
	met.partHashes = file.partHashes;
	met.name = wxString::FromUTF8("F\xC3\xBC"
	                              "hrer.avi");
	met.size = file.size;
	met.gaps = {{0, 99}, {200, 299}};
	met.transferred = uint64_t{5} << 32;
	met.isPaused = true;
	met.downPriority = PartMet::Priority{PRIORITY_HIGH, true};
	met.upPriority = PartMet::Priority{PRIORITY_VERY_LOW, false};
	met.category = 2;
	met.activeSeconds = 70;
	met.lastSeenComplete = 1'700'000'000;
	met.corruptedParts = {0};
	met.uploads = {3, 2, uint64_t{6} << 32};
	met.aichHash = CAICHHash();
	met.kadSourcePublished = 1'600'000'000;
	met.kadNotesDue = 1'600'000'001;
	met.tags.push_back(CTagString(TAG_PARTFILENAME, "001.part"));
	return met;
}

std::vector<ByteRange> EverySecondByte(std::size_t count)
{
	std::vector<ByteRange> gaps;
	for (uint64_t start = 0; start < count * 2; start += 2) {
		gaps.push_back({start, start});
	}
	return gaps;
}

/// The tags as any program reads them that knows the format.
TagList TagsOf(const PartMet& met)
{
	const std::vector<uint8_t> content = WritePartMet(met);
	CMemFile file{std::span<const uint8_t>(content)};
	file.Seek(static_cast<int64_t>(23 + 16 * met.partHashes.size()));
	TagList tags(file, true);
	EXPECT_TRUE(file.Eof());
	return tags;
}

/// What the tags make of a download, put behind the header of a version.
PartMet ReadTags(const TagList& tags, const std::string& header)
{
	CMemFile file;
	file.WriteBytes(FromHex(header));
	tags.WriteTo(file);
	return ReadPartMet(file.GetData());
}

const std::string PLAIN = "E0 04030201 11000000000000000000000000000000 0000";
const std::string NEW_STYLE = "E1 00000000 11000000000000000000000000000000 0000";

} // namespace

TEST(PartMet, EverythingComesBack)
{
	const PartMet met = SampleMet();
	const PartMet read = ReadPartMet(WritePartMet(met));
	EXPECT_EQ(read.fileDate, met.fileDate);
	EXPECT_EQ(read.fileHash, met.fileHash);
	EXPECT_EQ(read.partHashes, met.partHashes);
	EXPECT_EQ(read.name, met.name);
	EXPECT_EQ(read.size, met.size);
	EXPECT_EQ(read.gaps, met.gaps);
	EXPECT_EQ(read.transferred, met.transferred);
	EXPECT_TRUE(read.isPaused);
	EXPECT_TRUE(read.downPriority->isAuto && read.downPriority->value == PRIORITY_HIGH);
	EXPECT_TRUE(!read.upPriority->isAuto && read.upPriority->value == PRIORITY_VERY_LOW);
	EXPECT_EQ(read.category, 2);
	EXPECT_EQ(read.activeSeconds, 70U);
	EXPECT_EQ(read.lastSeenComplete, met.lastSeenComplete);
	EXPECT_EQ(read.corruptedParts, met.corruptedParts);
	EXPECT_EQ(read.uploads.transferred, met.uploads.transferred);
	EXPECT_EQ(read.uploads.requests, 3U);
	EXPECT_EQ(read.uploads.accepts, 2U);
	EXPECT_EQ(read.aichHash, met.aichHash);
	EXPECT_EQ(read.kadSourcePublished, met.kadSourcePublished);
	EXPECT_EQ(read.kadNotesDue, met.kadNotesDue);
	EXPECT_EQ(read.tags.Find(TAG_PARTFILENAME).GetStr(), "001.part");
	EXPECT_EQ(read.tags.size(), 1U);
}

/// Whoever makes a link can choose them.
TEST(PartMet, PartHashesThatLookLikeAnotherLayoutComeBack)
{
	PartMet met = SampleMet();
	met.partHashes[0] = CMD4Hash(FromHex("11 00000201 0000000000000000000000").data());
	met.fileHash = CreateHashFromHashlist(met.partHashes);
	const PartMet read = ReadPartMet(WritePartMet(met));
	EXPECT_EQ(read.fileHash, met.fileHash);
	EXPECT_EQ(read.partHashes, met.partHashes);
}

/// They would condemn every good part, for ever.
TEST(PartMet, PartHashesThatDontProveTheFileAreForgotten)
{
	PartMet met = SampleMet();
	met.partHashes[0] = HashOf(0x12);
	EXPECT_TRUE(ReadPartMet(WritePartMet(met)).partHashes.empty());
}

TEST(PartMet, IsWrittenAsOtherProgramsReadIt)
{
	PartMet met = SampleMet();
	met.partHashes.clear();
	const std::vector<uint8_t> content = WritePartMet(met);
	EXPECT_EQ(HexOf(std::span(content).first(5)), "E0 04 03 02 01");
	EXPECT_EQ(HexOf(std::span(content).subspan(21, 3)), "00 00 20"); // no part hashes, 32 tags

	std::vector<uint8_t> names;
	for (const CTag& tag : TagsOf(met)) {
		names.push_back(tag.GetNameId());
	}
	EXPECT_EQ(HexOf(names), "23 23 24 2A 34 38 27 39 48 45 46 47 3E 41 3B 40 3D 2B 2C 2B 2C "
	                        "23 23 24 45 46 47 39 41 3B 40 32");
	EXPECT_EQ(TagsOf(met)[20].GetCouple(), CTag::Couple(1, 300)); // the second gap ends before that

	met.size = 4'290'048'000;
	EXPECT_EQ(WritePartMet(met)[0], 0xE0);
	++met.size;
	EXPECT_EQ(WritePartMet(met)[0], 0xE2);
	EXPECT_EQ(ReadPartMet(WritePartMet(met)).size, met.size);
}

/// It keeps tags that it doesn't know, behind its own, also when the user has chosen another category.
TEST(PartMet, TheCategoryIsTheOneThatAnOlderVersionHasStoredLast)
{
	PartMet met = SampleMet();
	met.categoryId = 70'000;
	EXPECT_EQ(ReadPartMet(WritePartMet(met)).categoryId, 70'000);
	met.category = 3;
	met.tags.push_back(CTagInt64(TAG_CATEGORYID, std::exchange(met.categoryId, 0)));
	const PartMet read = ReadPartMet(WritePartMet(met));
	EXPECT_EQ(read.category, 3);
	EXPECT_EQ(read.categoryId, 0);
}

TEST(PartMet, AnyNumberOfGapsComesBackExactly)
{
	PartMet met = SampleMet();
	for (int i = 0; i < 300; ++i) {
		met.tags.push_back(CTagInt64(TAG_MEDIA_BITRATE, 128));
	}
	for (const std::size_t count : {0, 1, 12, 13, 14, 5000}) {
		met.gaps = EverySecondByte(count);
		EXPECT_EQ(ReadPartMet(WritePartMet(met)).gaps, met.gaps) << count;
	}
	// Who doesn't know the exact list fetches too much, but never too little.
	const TagList tags = TagsOf(met);
	uint64_t end = 0;
	for (const CTag& tag : tags) {
		end = tag.GetNameId() == TAG_GAP_END ? tag.GetCouple().second : end;
	}
	EXPECT_EQ(end, met.gaps->back().end + 1);
}

TEST(PartMet, SenselessValuesAreLeftOut)
{
	const TagList tags{CTagString(TAG_FILENAME, ""), CTagString(TAG_FILENAME, "a"),
	    CTagString(TAG_FILENAME, "b"), CTagInt64(TAG_FILESIZE, 20 * PARTSIZE),
	    CTagString(TAG_CORRUPTEDPARTS, "3,,17,x,3,99999,20" + wxString(',', 60'000)),
	    CTagString(TAG_AICH_HASH, "AAAA"), CTagInt64(TAG_DLPRIORITY, 7), CTagString(TAG_DL_ACTIVE_TIME, "?"),
	    CTagCouple(TAG_GAP_END, 0, 10), CTagCouple(TAG_GAP_START, 1, 30), CTagCouple(TAG_GAP_END, 1, 20),
	    CTagCouple(TAG_GAP_START, 3, 20 * PARTSIZE - 5), CTagCouple(TAG_GAP_END, 3, 30 * PARTSIZE),
	    CTagCouple(TAG_GAP_START, 2, 50), CTagCouple(TAG_GAP_END, 2, 60),
	    CTagCouple(TAG_GAP_START, 4, 20 * PARTSIZE), CTagCouple(TAG_GAP_END, 4, 30 * PARTSIZE)};
	const PartMet met = ReadTags(tags, PLAIN);
	EXPECT_EQ(met.name, "a");
	EXPECT_EQ(met.corruptedParts, (std::vector<uint16_t>{3, 17}));
	EXPECT_FALSE(met.aichHash);
	EXPECT_TRUE(met.downPriority->value == PRIORITY_NORMAL && !met.downPriority->isAuto);
	EXPECT_EQ(met.gaps, (std::vector<ByteRange>{{50, 59}, {20 * PARTSIZE - 5, 20 * PARTSIZE - 1}}));
}

TEST(PartMet, OtherClientsHaveOtherPriorities)
{
	const TagList tags{
	    CTagInt64(TAG_FILESIZE, 5), CTagInt64(TAG_DLPRIORITY, 0), CTagInt64(TAG_ULPRIORITY, 0)};
	const PartMet met = ReadTags(tags, NEW_STYLE);
	EXPECT_EQ(met.size, 5U);
	EXPECT_FALSE(met.fileDate || met.downPriority || met.upPriority);
}

TEST(PartMet, WhatIsNoDownloadIsRefused)
{
	EXPECT_THROW((void)ReadPartMet(std::vector<uint8_t>(500)), CInvalidPacket);
	EXPECT_THROW((void)ReadTags({}, PLAIN), CInvalidPacket);
	EXPECT_THROW((void)ReadTags({CTagInt64(TAG_FILESIZE, MAX_FILE_SIZE + 1)}, PLAIN), CInvalidPacket);
	EXPECT_THROW(
	    (void)ReadTags({CTagInt64(TAG_FILESIZE, 5), CTagInt64(TAG_GAP_START, 5)}, PLAIN), CInvalidPacket);
}

TEST(PartMet, OneThatWasCutDoesNotTellWhatIsThere)
{
	const std::vector<uint8_t> content = WritePartMet(SampleMet());
	const PartMet met = ReadPartMet(std::span(content).first(content.size() - 1));
	EXPECT_EQ(met.size, SampleMet().size);
	EXPECT_EQ(met.partHashes, SampleMet().partHashes);
	EXPECT_FALSE(met.gaps);
	EXPECT_THROW((void)ReadPartMet(std::span(content).first(60)), CEOFException);
}

TEST(PartMet, SurvivesAnyBytes)
{
	PartMet many = SampleMet();
	many.gaps = EverySecondByte(200);
	ForEachMutation({WritePartMet(SampleMet()), WritePartMet(many)}, [](std::span<const uint8_t> input) {
		try {
			const PartMet met = ReadPartMet(input);
			EXPECT_GT(met.size, 0U);
		} catch (const CVarkException&) {
		}
	});
}
