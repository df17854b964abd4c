#include "daemon/transfers/downloads/Downloader.h"

TEST_F(Downloader, WhatALinkNamesArrivesInTheIncomingDirectory)
{
	for (const std::size_t size : {std::size_t{1}, std::size_t{300'000}, PARTSIZE, PARTSIZE + 1}) {
		const SharedContent content(size);
		CPartFile& file = Download(content);
		EXPECT_TRUE(std::filesystem::exists(temp.File("001.part")));
		for (std::size_t start = 0; start < size; start += ZQBLOCKSIZE) {
			const std::size_t count = std::min<std::size_t>(ZQBLOCKSIZE, size - start);
			EXPECT_EQ(Receive(file, content, start, count), count);
		}
		ASSERT_TRUE(TickUntil([&] { return !file.IsPartFile(); })) << size;
		EXPECT_EQ(ReadWholeFile(incoming.File("Some file.bin")), content.bytes);
		EXPECT_TRUE(log.Contains("Finished downloading: Some file.bin"));
		EXPECT_EQ(peer.transfers.knownfiles->FindKnownFileByID(content.hash), &file);
		EXPECT_EQ(peer.transfers.sharedfiles->GetFileByID(content.hash), &file);
		EXPECT_EQ(Queue().GetFileCount(), 0U);
		std::filesystem::remove(incoming.File("Some file.bin"));
	}
}
