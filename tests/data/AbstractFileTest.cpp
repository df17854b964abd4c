/*
 * Checks that tags are keyed by name and type together, so a number and a text can share one name.
 */
#include "data/AbstractFile.h"

#include <gtest/gtest.h>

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
	// A failed lookup must leave the caller's variable alone, so the 7 survives.
	uint64_t value = 7;
	EXPECT_FALSE(file.GetIntTagValue(TAG_FILESIZE, value));
	EXPECT_EQ(value, 7U);
}
