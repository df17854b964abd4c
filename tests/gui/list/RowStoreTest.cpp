/*
 * Checks which rows a CRowStore calls selected and current while its rows are replaced. Both
 * follow the ids, not the positions, and SetRows returns whether the selection has lost a row.
 */
#include "gui/list/RowStore.h"

#include <gtest/gtest.h>

namespace {

using Rows = std::vector<RowId>;

CRowStore MakeRows(const Rows& rows, const Rows& selected)
{
	CRowStore store;
	store.SetRows(rows);
	store.Select(selected);
	return store;
}

} // namespace

TEST(RowStore, SelectionFollowsItsRowsAndGoesWithThem)
{
	// There is no row 4, so it isn't selected. The answer comes in the order of the rows.
	CRowStore rows = MakeRows({5, 9, 7, 3}, {9, 3, 4});
	EXPECT_EQ(rows.GetSelected(), Rows({9, 3}));
	EXPECT_FALSE(rows.SetRows({3, 5, 7, 9}));
	EXPECT_EQ(rows.GetSelected(), Rows({3, 9}));
	EXPECT_TRUE(rows.SetRows({3, 5, 7}));
	EXPECT_EQ(rows.GetSelected(), Rows({3}));
	rows.SetRows({3, 5, 7, 9});
	EXPECT_FALSE(rows.IsSelected(9));
}

TEST(RowStore, ARangeJoinsWhatIsSelected)
{
	CRowStore rows = MakeRows({5, 9, 7, 3, 8}, {5});
	// The ends are positions in either order; the result tells whether the selection has grown.
	EXPECT_TRUE(rows.AddRange(3, 2));
	EXPECT_EQ(rows.GetSelected(), Rows({5, 7, 3}));
	EXPECT_FALSE(rows.AddRange(2, 3));
}

TEST(RowStore, TheRowInTheOldPlaceBecomesCurrent)
{
	CRowStore rows = MakeRows({5, 9, 7}, {});
	EXPECT_EQ(rows.GetCurrent(), 5U);
	rows.SetCurrent(9);
	rows.SetRows({9, 7, 5});
	EXPECT_EQ(rows.GetCurrent(), 9U);
	rows.SetRows({7, 5});
	EXPECT_EQ(rows.GetCurrent(), 7U);
	rows.SetRows({});
	EXPECT_EQ(rows.GetCurrent(), NO_ROW);

	rows.SetRows({1, 2, 3, 4, 5, 6, 7, 8});
	rows.SetCurrent(4);
	// The nearest later row that is left becomes current, not the one now at position 3, which is
	// 7.
	rows.SetRows({1, 5, 6, 7, 8}); // all that were selected have gone at once
	EXPECT_EQ(rows.GetCurrent(), 5U);
}
