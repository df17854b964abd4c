/*
 * Checks two things: the text made from a node of the statistics tree, and what CStatistics keeps
 * of the daemon's answers. The first needs only tags built by hand. For the second, the fixture's
 * core holds each request until the test answers it, so values, tree and graph points can be
 * checked after each step.
 */
#include "gui/mirror/Statistics.h"

#include <gtest/gtest.h>

#include "gui/mirror/StatTreeText.h"
#include "gui/mirror/WindowTest.h"

namespace {

CECTag Value(auto value)
{
	return {EC_TAG_STAT_NODE_VALUE, value};
}

CECTag Value(auto value, ECStatValueType type, std::vector<CECTag> nested = {})
{
	CECTag tag = WithChildren(Value(value), std::move(nested));
	tag.AddTag(CECTag(EC_TAG_STAT_VALUE_TYPE, static_cast<uint8_t>(type)));
	return tag;
}

TEST(StatTreeText, FillsALabelWithItsValuesAndNeverTrustsIt)
{
	using enum ECStatValueType;
	// Values fill the places in order, and text in a value is never read as a format again. In the
	// label with "%n%s: %s" the unknown %n stays as it is, the first %s takes the value "%s%n"
	// literally, and the second finds no value left and becomes empty.
	for (const auto& [label, values, text] :
	    std::vector<std::tuple<const char*, std::vector<CECTag>, const char*>>{
	        {"Reconnects: %i", {Value(3U)}, "Reconnects: 3"},
	        {"Total: %i Known: %i", {Value(5U), Value(4U)}, "Total: 5 Known: 4"},
	        {"Users: %llu", {Value(uint64_t{1} << 40)}, "Users: 1099511627776"},
	        {"Connections: %g", {Value(2.5, Fraction)}, "Connections: 2.5"},
	        {"Occupation: %.2f%%", {Value(12.345, Fraction)}, "Occupation: 12.35%"},
	        {"Sent: %s", {Value(1536U, ByteCount, {Value(37.5, Fraction)})}, "Sent: 1 kB (37.50%)"},
	        {"Sent: %s", {Value(2U, NumberText, {Value(9U)})}, "Sent: 2 (9)"},
	        {"Uptime: %s", {Value(61U, Duration)}, "Uptime: 1:01 mins"},
	        {"100%% sure %n%s: %s", {Value("%s%n", Text)}, "100% sure %n%s%n: "},
	        {"%", {}, "%"},
	        {"Orvex 50%%", {}, "Orvex 50%"},
	    }) {
		const CECTag node = WithChildren(CECTag(EC_TAG_STATTREE_NODE, label), values);
		EXPECT_EQ(GetDisplayString(node).utf8_string(), text);
	}
}

class StatisticsTest : public WindowTest {
protected:
	CStatistics& statistics = mirror.statistics;
};

TEST_F(StatisticsTest, ANumberThatIsLeftOutIsZero)
{
	TellStatistics({CECTag(EC_TAG_STATS_UL_SPEED, 5U), CECTag(EC_TAG_STATS_KAD_INDEXED_LOAD, 6U)});
	EXPECT_EQ(statistics.GetValues().kadIndexedLoad, 6U);
	TellStatistics({CECTag(EC_TAG_STATS_UL_SPEED, 7U)});
	EXPECT_EQ(statistics.GetValues().uploadRate, 7U);
	EXPECT_EQ(statistics.GetValues().kadIndexedLoad, 0U);
}

TEST_F(StatisticsTest, TheTreeIsTheLastOne)
{
	EXPECT_EQ(statistics.GetTree().label, "Statistics");
	const auto tree = [](std::vector<CECTag> children) {
		return CECPacket(
		    EC_OP_STATSTREE, {WithChildren(CECTag(EC_TAG_STATTREE_NODE, "All"), std::move(children))});
	};
	statistics.RequestTree();
	core.Answer(EC_OP_GET_STATSTREE, tree({CECTag(EC_TAG_STATTREE_NODE, "old")}));
	statistics.RequestTree();
	// Of the three tags inside the root only the node becomes a child; the first gives the root
	// its id, and the value isn't counted. The node "old" from the earlier answer must not remain.
	core.Answer(EC_OP_GET_STATSTREE,
	    tree({CECTag(EC_TAG_STATTREE_NODE_ID, 3U), Value(1U), CECTag(EC_TAG_STATTREE_NODE, "new")}));
	EXPECT_EQ(statistics.GetTree().id, 3U);
	ASSERT_EQ(statistics.GetTree().children.size(), 1U);
	EXPECT_EQ(statistics.GetTree().children.front().label, "new");
	EXPECT_FALSE(statistics.GetTree().children.front().HasChildren());
}

TEST_F(StatisticsTest, TheGraphsGoOnWhereTheyStopped)
{
	const auto tell = [&](const std::vector<uint8_t>& downloadRates, double last) {
		std::vector<uint8_t> points;
		for (const uint8_t rate : downloadRates) {
			points.resize(points.size() + 16);
			// A point takes 16 bytes, and 16 - 13 = 3 is the last byte of its first four. Those
			// hold the download rate with the highest byte first, so a rate below 256 fits there:
			// 4 is read as 4.
			points[points.size() - 13] = rate;
		}
		return core.Answer(EC_OP_GET_STATSGRAPHS,
		    {EC_OP_STATSGRAPHS, {CECTag(EC_TAG_STATSGRAPH_DATA, std::span<const uint8_t>(points)),
		                            CECTag(EC_TAG_STATSGRAPH_LAST, last, 17)}});
	};
	const auto getRates = [&] {
		std::vector<uint32_t> rates;
		for (const StatisticsHistory::Point& point : statistics.GetHistory().points) {
			rates.push_back(point.downloadRate);
		}
		return rates;
	};
	using std::chrono::seconds;
	statistics.RequestHistory(seconds(3));
	statistics.RequestHistory(seconds(3)); // one at a time
	tell({4, 5}, 6.1);
	// One answer empties the queue, so the second call above has sent nothing.
	EXPECT_TRUE(core.GetWaiting().empty());
	statistics.RequestHistory(seconds(3));
	// A refusal must neither clear the points nor block the next request, which still asks from 6
	// onwards.
	core.Refuse(EC_OP_GET_STATSGRAPHS, "No points for graph.");
	statistics.RequestHistory(seconds(3));
	EXPECT_EQ(tell({4, 5, 6}, 10.1).GetTagByNameSafe(EC_TAG_STATSGRAPH_LAST).GetDoubleData(), 6);
	statistics.RequestHistory(seconds(3));
	// In steps of three seconds the times 6.1, 10.1 and 12.1 belong to 6, 9 and 12. So of {4, 5,
	// 6} only the 6 is new, and of {6, 7} only the 7; taking over everything would repeat points.
	tell({6, 7}, 12.1);
	EXPECT_EQ(getRates(), std::vector<uint32_t>({4, 5, 6, 7})) << "one for every three seconds";

	// Points three seconds apart can't be continued with points five seconds apart, so the history
	// is emptied at the request, before any answer.
	statistics.RequestHistory(seconds(5));
	EXPECT_TRUE(statistics.GetHistory().points.empty());
}

} // namespace
