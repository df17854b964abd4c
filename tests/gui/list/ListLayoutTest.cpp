/*
 * Checks how clicks on headings, the room at hand and stored text become a ListLayout, which holds
 * an order of sort keys and one width per column. Stored text names its columns, so the tests hand
 * NAMES to the storing and both reading functions. A reader changes the layout it is given, so
 * whatever the text doesn't settle stays as it was.
 */
#include "gui/list/ListLayout.h"

#include <gtest/gtest.h>

namespace {

// The column at position 2 has an empty name, so its sort key isn't stored.
const std::vector<wxString> NAMES{"N", "Z", "", "P"};

ListLayout FirstLayout()
{
	return {{}, {260, 80, 50, 170}};
}

/// Which way it is sorted after so many clicks on its heading.
std::string ClickThrough(bool hasSecond)
{
	std::string orders;
	std::vector<SortKey> order;
	for (int i = 0; i < 5; ++i) {
		order = OrderAfterClick(order, 1, hasSecond);
		orders += (order.front().isSecond ? "second " : "") +
		          std::string(order.front().isDescending ? "down, " : "up, ");
	}
	return orders;
}

} // namespace

TEST(ListLayout, ClicksOnOneHeadingGoThroughItsOrders)
{
	EXPECT_EQ(ClickThrough(false), "up, down, up, down, up, ");
	EXPECT_EQ(ClickThrough(true), "up, down, second up, second down, up, ");
}

TEST(ListLayout, AHeadingClickedAgainLaterHasKeptItsOrder)
{
	std::vector<SortKey> order{{1, true}, {0, false}};
	order = OrderAfterClick(order, 0, false);
	EXPECT_EQ(order, (std::vector<SortKey>{{0, false}, {1, true}}));
	EXPECT_EQ(OrderAfterClick(order, 1, false), (std::vector<SortKey>{{1, true}, {0, false}}));
}

TEST(ListLayout, SomeColumnsGiveWayWhereTheRoomIsShort)
{
	// With 240 there are 50 too few for 290. The columns can give 40, 0 and 60 down to their least
	// widths, so each gives half: 80, 40 and 120. Below 190 the least widths stay, and room beyond
	// 290 is left over.
	for (const auto& [room, widths] : std::map<int, std::vector<int>>{
	         {100, {60, 40, 90}}, {240, {80, 40, 120}}, {290, {100, 40, 150}}, {999, {100, 40, 150}}}) {
		EXPECT_EQ(FitWidths({60, 40, 90}, {100, 40, 150}, room), widths) << room;
	}
}

TEST(ListLayout, ComesBackFromTheConfiguration)
{
	// A hidden column has a negative width, which keeps its size. The 50 is as in FirstLayout, so
	// it isn't stored and still comes back.
	ListLayout layout{{{3, true, true}, {2}, {0}}, {300, -80, 50, 0}};
	const StoredLayout stored = StoreLayout(layout, FirstLayout().widths, NAMES);
	EXPECT_EQ(stored, (StoredLayout{"P:1:1,N:0:0", "N:300,Z:-80,P:0"}));
	EXPECT_EQ(StoreLayout(FirstLayout(), FirstLayout().widths, NAMES), StoredLayout())
	    << "nobody has changed it";

	ListLayout restored = FirstLayout();
	TakeStoredLayout(stored, NAMES, restored);
	layout.order.erase(layout.order.begin() + 1); // has no name
	EXPECT_EQ(restored, layout);
}

TEST(ListLayout, WhatCantBeReadIsPassedOver)
{
	ListLayout layout = FirstLayout();
	// Z's single number ends up in the third field, and N:x:0 still counts as a key for N. Z's
	// width is capped at 10,000, while a 3 for P leaves 170.
	TakeStoredLayout({"?:1:0,,Z:1,N:x:0,", "N,Q:7,:9,Z:99999999999,P:3"}, NAMES, layout);
	EXPECT_EQ(layout.order, (std::vector<SortKey>{{1, false, true}, {0}}));
	EXPECT_EQ(layout.widths, (std::vector<int>{260, 10'000, 50, 170}));
}

TEST(ListLayout, OldVersionsHaveStoredPositions)
{
	ListLayout layout = FirstLayout();
	// Positions count in "Z,gone,P", so 2 is P, now column 3, and 0 is Z, now column 1. The key
	// listed last becomes the first.
	TakeOlderLayout({"9 0,0 4096,x 0,2 8192,1 7", "150,0,90"}, "Z,gone,P", NAMES, layout);
	EXPECT_EQ(layout.order, (std::vector<SortKey>{{3, false, true}, {1, true, false}}));
	EXPECT_EQ(layout.widths, (std::vector<int>{260, 150, 50, 90}));

	const ListLayout before = layout;
	// Each reader gets the other's format here and must leave the layout alone.
	TakeStoredLayout({"0 4096", "150,0,90"}, NAMES, layout);
	TakeOlderLayout({"N:1:0", "N:70"}, "Z,gone,P", NAMES, layout);
	EXPECT_EQ(layout, before);
}
