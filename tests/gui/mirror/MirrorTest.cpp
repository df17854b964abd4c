#include "gui/mirror/Mirror.h"

#include <gtest/gtest.h>

#include "gui/mirror/FakeCore.h"

namespace {

CECTag Download(uint32_t id, const char* name, uint64_t size)
{
	return WithChildren(CECTag(EC_TAG_PARTFILE, id),
	    {CECTag(EC_TAG_PARTFILE_NAME, name), CECTag(EC_TAG_PARTFILE_SIZE_FULL, size)});
}

CECTag SharedFile(uint32_t id, const char* name)
{
	return WithChildren(CECTag(EC_TAG_KNOWNFILE, id), {CECTag(EC_TAG_PARTFILE_NAME, name)});
}

class MirrorTest : public testing::Test {
protected:
	void Update(std::vector<CECTag> tags)
	{
		mirror.RequestUpdate();
		core.Answer(EC_OP_GET_UPDATE, Files(std::move(tags)));
	}

	FakeCore core;
	CMirror mirror{core};
};

TEST_F(MirrorTest, FilesAppearAndVanishAsTheDaemonNamesThem)
{
	Update({Download(1, "a", 5), SharedFile(2, "b"), SharedFile(3, "c")});
	EXPECT_EQ(mirror.knownfiles.FindDownload(1)->size, 5U);
	EXPECT_EQ(mirror.knownfiles.Find(3)->name, "c");
	Update({CECTag(EC_TAG_PARTFILE, 1U), CECTag(EC_TAG_KNOWNFILE, 2U)});
	EXPECT_EQ(mirror.knownfiles.GetCount(), 2U);
	EXPECT_EQ(mirror.knownfiles.Find(3), nullptr);
	EXPECT_EQ(mirror.knownfiles.FindDownload(1)->name, "a");
}

} // namespace
