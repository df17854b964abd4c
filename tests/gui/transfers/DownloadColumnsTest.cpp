/*
 * Checks what the columns of the download list show and how they sort, without a window for the
 * list. The tests take a column by its place, the number at the front and the last reception at
 * the back, so reordering the columns affects them.
 */
#include "gui/transfers/DownloadColumns.h"

#include <gtest/gtest.h>

#include "gui/list/ShortenedValues.h"
#include "gui/mirror/PartFile.h"
#include "support/EventLoop.h"

TEST(DownloadColumns, ADownloadHasNoNumberBeforeItsFilesAreMade)
{
	const CListColumn<CPartFile> number = GetDownloadColumns().front();
	CPartFile file;
	EXPECT_EQ(number.text(file), "");
	file.partMetNumber = 7;
	EXPECT_EQ(number.text(file), "007");
}

TEST(DownloadColumns, CompleteDownloadsStandBehindTheNumberedOnes)
{
	CPartFile complete;
	complete.partMetNumber = 1;
	// Its number 1 would come first. The status has to outweigh it.
	complete.status = PartFileStatus::Complete;
	CPartFile unfinished;
	unfinished.partMetNumber = 2;
	EXPECT_GT(GetDownloadColumns().front().compare(complete, unfinished), 0);
}

TEST(DownloadColumns, ADownloadThatNeverReceivedAnythingShowsNoTimeOfIt)
{
	const CListColumn<CPartFile> time = GetDownloadColumns().back();
	CPartFile file;
	file.lastReception = 1'798'700'000; // when it was made
	EXPECT_EQ(time.text(file), "Unknown");
	file.transferred = 1;
	// In UTC this is the morning of 31 December 2026, but still the 30th far to the west, so the
	// last digit is left open.
	EXPECT_TRUE(time.text(file).StartsWith("26/12/3")) << time.text(file);
}

TEST(DownloadColumns, NumbersAreWholeAtAnyTextSize)
{
	const EventLoop loop;
	CPartFile file;
	file.partMetNumber = 108;
	file.status = PartFileStatus::Ready;
	file.size = 904'035'123'456;
	file.transferred = 88'746'123'456;
	file.completed = 850'746'123'456;
	file.speed = 1'481'472;
	file.sourceCount = 1056;
	file.notCurrentSourceCount = 396;
	file.a4afSourceCount = 84;
	file.transferringSourceCount = 12;
	file.isAutoDownPriority = true;
	file.lastSeenComplete = 1'798'000'000;
	file.lastReception = 1'798'700'000;
	EXPECT_EQ(FindShortenedValues(GetDownloadColumns(), file), "");
	// About 53.3 GB are left. At the speed above that takes some ten hours, at this one more than
	// nine days, which is a different text.
	file.speed = 67'000; // days remain
	file.status = PartFileStatus::Insufficient;
	EXPECT_EQ(FindShortenedValues(GetDownloadColumns(), file), "");
}
