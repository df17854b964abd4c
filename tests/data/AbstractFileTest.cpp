#include "data/AbstractFile.h"

#include <gtest/gtest.h>

#include "data/FileSummary.h"
#include "data/ProtocolNumbers.h"

namespace {

class File : public CAbstractFile {};

} // namespace

TEST(AbstractFile, ATagReplacesTheOneWithItsNameAndType)
{
	File file;
	file.AddTagUnique(CTagInt64(TAG_SOURCES, 1));
	file.AddTagUnique(CTagString(TAG_SOURCES, "many"));
	file.AddTagUnique(CTagInt64(TAG_SOURCES, 2));
	EXPECT_EQ(file.GetTags().size(), 2U);
	EXPECT_EQ(file.GetIntTagValue(TAG_SOURCES), 2U);
	EXPECT_EQ(file.GetStrTagValue(TAG_SOURCES), "many");
	EXPECT_EQ(file.GetStrTagValue(TAG_FILENAME), "");
	uint64_t value = 7;
	EXPECT_FALSE(file.GetIntTagValue(TAG_FILESIZE, value));
	EXPECT_EQ(value, 7U);
}

TEST(FileSummary, HasALineForEachFigure)
{
	const FileSummary summary{
	    .name = "a.txt", .size = 1000, .uploaded = 2500, .requested = 3, .requestedNow = 1};
	EXPECT_EQ(summary.GetText(), "File name: a.txt\n"
	                             "File size: 1000 bytes\n"
	                             "Share ratio: 250.00%\n"
	                             "Uploaded: 2 kB (0 bytes)\n"
	                             "Requested: 3 (1)\n"
	                             "Accepted: 0 (0)\n"
	                             "On Queue: 0\n"
	                             "Complete sources: 0\n"
	                             "Total sources: 0\n");
}
