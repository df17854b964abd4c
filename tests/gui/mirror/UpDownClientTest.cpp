/*
 * Feeds a client list with the tags that a daemon would send about one peer and checks what the
 * mirror makes of them. The list lives as long as the test, so updates add up: a value that a
 * later update does not mention stays as it was, unless another value makes it void.
 */
#include "gui/mirror/UpDownClient.h"

#include <gtest/gtest.h>

#include "FakeCore.h"
#include "gui/mirror/UpDownClientListRem.h"
#include "prefs/Preferences.h"

namespace {

class UpDownClientTest : public testing::Test {
protected:
	/// What the daemon tells of the only peer.
	const CUpDownClient& Tell(std::vector<CECTag> tags)
	{
		MirrorChanges changes;
		clients.ProcessUpdate(WithChildren(CECEmptyTag(EC_TAG_CLIENT),
		                          {WithChildren(CECTag(EC_TAG_CLIENT, 7U), std::move(tags))}),
		    changes);
		return *clients.Find(7);
	}
	static CECTag Parts(std::vector<uint8_t> bits)
	{
		return {EC_TAG_CLIENT_PART_STATUS, std::span<const uint8_t>(bits)};
	}

	CUpDownClientListRem clients;
};

TEST_F(UpDownClientTest, HisPartsBelongToTheFileThatHeIsAskedFor)
{
	EXPECT_FALSE(Tell({CECTag(EC_TAG_CLIENT_REQUEST_FILE, 1U)}).parts.isKnown);
	// The lowest bit of a byte is the first part: 0x02 in byte 0 is part 1, 0x01 in byte 1 is part
	// 8. Part 16 lies beyond the two bytes and counts as missing.
	const CUpDownClient& some = Tell({Parts({0x02, 0x01})});
	EXPECT_TRUE(!some.parts.Has(0) && some.parts.Has(1) && some.parts.Has(8) && !some.parts.Has(16));
	EXPECT_TRUE(Tell({Parts({})}).parts.Has(1000)); // no data when he has all
	// Another file makes the old parts void, although he had all of them a moment ago.
	EXPECT_FALSE(Tell({CECTag(EC_TAG_CLIENT_REQUEST_FILE, 2U)}).parts.Has(0));
}

TEST_F(UpDownClientTest, AFullQueueHasNoPlaceForUs)
{
	EXPECT_TRUE(Tell({CECTag(EC_TAG_CLIENT_REMOTE_QUEUE_RANK, 0xFFFFU)}).isRemoteQueueFull);
	// An update without a rank leaves the queue full; a real rank ends that.
	EXPECT_TRUE(Tell({CECTag(EC_TAG_CLIENT_NAME, "Ann")}).isRemoteQueueFull);
	EXPECT_FALSE(Tell({CECTag(EC_TAG_CLIENT_REMOTE_QUEUE_RANK, 5U)}).isRemoteQueueFull);
}

TEST_F(UpDownClientTest, HisProgramHasANameAndAVersion)
{
	EXPECT_EQ(Tell({CECTag(EC_TAG_CLIENT_SOFTWARE, 7U), CECTag(EC_TAG_CLIENT_SOFT_VER_STR, "v3.2")})
	              .GetClientVerString(),
	    "Orvex v3.2");
	EXPECT_EQ(Tell({CECTag(EC_TAG_CLIENT_SOFTWARE, 54U)}).GetClientVerString(), "Unknown");
}

TEST_F(UpDownClientTest, CreditsCountOnlyForWhoIsWhoHeSays)
{
	CPreferences::ECUseSecIdent = true;
	constexpr uint32_t MEGABYTE = 1'048'576;
	CUpDownClient peer;
	peer.downloadedTotal = 14 * MEGABYTE;
	EXPECT_EQ(peer.GetScoreRatio(), 4); // the root of 14 + 2
	peer.uploadedTotal = 14 * MEGABYTE;
	EXPECT_EQ(peer.GetScoreRatio(), 2);
	peer.identState = IdentState::BadGuy;
	EXPECT_EQ(peer.GetScoreRatio(), 1);
	EXPECT_EQ(peer.GetIdentText(), "Bad Guy");
	// Without secure identification a bad identity no longer costs him his credits, so the ratio
	// is 2 again.
	CPreferences::ECUseSecIdent = false;
	EXPECT_EQ(peer.GetScoreRatio(), 2);
	EXPECT_EQ(peer.GetIdentText(), "Not Available");
}

} // namespace
