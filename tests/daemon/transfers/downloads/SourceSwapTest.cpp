#include <gtest/gtest.h>

#include "daemon/transfers/downloads/Downloader.h"

using namespace std::chrono_literals;

TEST_F(Downloader, ASourceIsSwappedToTheMostUrgentFileAndNotBackTooSoon)
{
	CPartFile& normal = Download(SharedContent(1000));
	CPartFile& low = Download(SharedContent(1001));
	CPartFile& high = Download(SharedContent(1002));
	low.SetDownPriority(PRIORITY_LOW);
	high.SetDownPriority(PRIORITY_HIGH);
	Peer other(i2p, settings, 2);
	for (CPartFile* file : {&normal, &low, &high}) {
		EXPECT_TRUE(Queue().AddNewSource(*file, *MakeClient(peer.transfers, other.GetDest())));
	}
	ASSERT_EQ(normal.GetSourceCount(), 1U);
	const CClientRef client = *normal.GetSources().begin();
	DownloadSide& side = client->Download();

	EXPECT_TRUE(side.SwapToAnotherFile({}));
	EXPECT_EQ(side.GetRequestFile(), &high);
	EXPECT_EQ(high.GetSourceCount(), 1U);
	EXPECT_EQ(normal.GetSourceCount(), 0U);
	EXPECT_TRUE(side.SwapToAnotherFile({}));
	EXPECT_EQ(side.GetRequestFile(), &low);

	EXPECT_FALSE(side.SwapToAnotherFile({})) << "the other two were left just now";
	peer.node.now += 899'999ms;
	EXPECT_FALSE(side.SwapToAnotherFile({}));
	EXPECT_TRUE(side.SwapToAnotherFile({}, &normal)) << "the user may want it all the same";
	peer.node.now += 1ms;
	EXPECT_TRUE(side.SwapToAnotherFile({.removeCompletely = true}));
	EXPECT_EQ(side.GetRequestFile(), &high);

	low.StopFile();
	EXPECT_FALSE(side.SwapToAnotherFile({.ignoreNoNeeded = true, .ignoreSuspension = true}));
	side.SetDownloadState(DS_DOWNLOADING);
	low.ResumeFile();
	EXPECT_FALSE(side.SwapToAnotherFile({.ignoreNoNeeded = true, .ignoreSuspension = true}));
}
