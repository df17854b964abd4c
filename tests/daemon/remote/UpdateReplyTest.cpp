/*
 * Checks how answers to a remote control are cut into portions and how values that it knows
 * already are left out. Tell() builds a new CUpdateReply for each answer, but all of them share
 * one map of what was told before, so the result of a call depends on the calls before it.
 * CPortionSize is checked apart from this, with a clock that the test moves by hand.
 */
#include <gtest/gtest.h>

#include "daemon/remote/PortionSize.h"
#include "libs/ec/cpp/ECPacket.h"

namespace {

/// Objects that each have one long text.
class UpdateReply : public testing::Test {
protected:
	/// Tells a remote control of the objects 1 to count.
	/// @return the length of the text that it got of each
	std::vector<std::size_t> Tell(uint32_t count, std::size_t length)
	{
		CUpdateReply update(m_known, hasOnlyNews, maxNew);
		CECPacket reply(EC_OP_SHARED_FILES);
		for (uint32_t id = 1; id <= count; ++id) {
			// The text is added only if it differs from the one in the map. An object without news
			// is therefore counted with length 0 below.
			update.Add(reply, EC_TAG_KNOWNFILE, id, [&](CECValueMap& known, bool /*isNew*/) {
				CECTag tag(EC_TAG_KNOWNFILE, id);
				tag.AddTagIfChanged(EC_TAG_PARTFILE_NAME, std::string(length, 'x'), &known);
				return tag;
			});
		}
		// Closes the round: objects that were in the map but weren't added this time are returned
		// as gone.
		gone = m_known.EndReply();
		std::vector<std::size_t> lengths;
		for (const CECTag& tag : reply.GetChildren()) {
			lengths.push_back(tag.GetTagByNameSafe(EC_TAG_PARTFILE_NAME).GetStringDataSTL().size());
		}
		return lengths;
	}

	bool hasOnlyNews = false;
	std::size_t maxNew = CUpdateReply::MAX_NEW;
	std::vector<uint32_t> gone; ///< since the last answer

private:
	CObjTagMap m_known;
};

} // namespace

TEST_F(UpdateReply, AnObjectThatComesBackHasItsValuesAgain)
{
	EXPECT_EQ(Tell(2, 5), (std::vector<std::size_t>{5, 5}));
	EXPECT_EQ(Tell(2, 5), (std::vector<std::size_t>{0, 0}));
	// Object 2 is missing here and so forgotten, which is why its text comes again in the next
	// answer.
	EXPECT_EQ(Tell(1, 5), std::vector<std::size_t>{0});
	EXPECT_EQ(Tell(2, 5), (std::vector<std::size_t>{0, 5}));
}

TEST_F(UpdateReply, ManyNewObjectsComeWithSeveralAnswers)
{
	// Four such texts fill a portion. Objects told earlier are named again, so the answers grow
	// from 4 to 8 to 12.
	constexpr std::size_t LONG = CUpdateReply::MAX_NEW / 4;
	EXPECT_EQ(Tell(12, LONG).size(), 4U);
	EXPECT_EQ(Tell(12, LONG).size(), 8U);
	EXPECT_EQ(Tell(12, LONG).size(), 12U);
}

TEST_F(UpdateReply, ASmallOneStillHasMoreNewObjectsThanALastOne)
{
	// Ten texts of 100 would use up this limit, but an answer brings at least LEAST_NEW objects.
	maxNew = 1000;
	EXPECT_EQ(Tell(1000, 100).size(), CUpdateReply::LEAST_NEW);
}

TEST(PortionSize, IsWhatTheLineCarriesInAFewSeconds)
{
	using namespace std::chrono_literals;
	CPortionSize portion;
	std::chrono::milliseconds now = 1h;
	const auto answerTakes = [&](std::chrono::milliseconds time) {
		portion.OnFull(100'000, now);
		now += time;
		return portion.GetNext(now);
	};
	EXPECT_EQ(portion.GetNext(now), CPortionSize::LEAST);
	EXPECT_EQ(answerTakes(0ms), CUpdateReply::MAX_NEW);
	// 100,000 in 2 s are 50,000 a second, and 200,000 is what such a line carries in 4 s.
	EXPECT_EQ(answerTakes(2s), 200'000U);
	EXPECT_EQ(portion.GetNext(now + 1h), 200'000U); // it had everything, and comes back for news
	EXPECT_EQ(answerTakes(90s), CPortionSize::LEAST);
}

TEST_F(UpdateReply, ManyChangesComeWithSeveralAnswers)
{
	constexpr std::size_t LONG = CUpdateReply::MAX_CHANGES / 8;
	EXPECT_EQ(Tell(12, 1).size(), 12U);
	const std::vector<std::size_t> first = Tell(12, LONG);
	// All 12 texts have changed, but only 8 fit. The other 4 objects are named without their text
	// and get it with the next answer.
	EXPECT_EQ(std::ranges::count(first, LONG), 8);
	EXPECT_EQ(first.size(), 12U);
	EXPECT_EQ(std::ranges::count(Tell(12, LONG), LONG), 4);
}

TEST_F(UpdateReply, TheProtocolCannotCountMoreObjects)
{
	EXPECT_EQ(Tell(70'000, 1).size(), 65'531U);
}

TEST_F(UpdateReply, WhoeverWantsOnlyNewsHearsOfThemAll)
{
	constexpr std::size_t COUNT = 70'000;
	hasOnlyNews = true;
	EXPECT_EQ(Tell(COUNT, 1).size(), 65'530U);
	EXPECT_EQ(Tell(COUNT, 1).size(), COUNT - 65'530);
	EXPECT_EQ(Tell(COUNT, 1).size(), 0U);
	EXPECT_EQ(Tell(COUNT, 2).size(), 65'530U);
	EXPECT_EQ(Tell(COUNT, 2).size(), COUNT - 65'530);
	// Objects that were left out for lack of news or room are still there, so they must not be
	// reported as gone.
	EXPECT_TRUE(gone.empty());
	EXPECT_EQ(Tell(COUNT - 2, 2).size(), 0U);
	// The order in which gone objects are returned doesn't matter here.
	std::ranges::sort(gone);
	EXPECT_EQ(gone, (std::vector<uint32_t>{COUNT - 1, COUNT}));
}
