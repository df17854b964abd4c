#pragma once

#include "daemon/transfers/downloads/ScriptedSource.h"

/// Downloads from sources who do what the test wants.
struct Source : Downloader {
	/// A download with a source who has just given us a slot.
	struct Transfer {
		Transfer(Source& test, std::size_t size)
		    : content(size), file(test.Download(content)), source(test.i2p, content),
		      client(test.Begin(source, file))
		{
		}

		SharedContent content;
		CPartFile& file;
		ScriptedSource source;
		CClientRef client;
	};

	/// Its link doesn't tell the hashes of the parts: somebody has to.
	CPartFile& DownloadWithoutHashes(const SharedContent& content)
	{
		const wxString link =
		    CFormat("ed2k://|file|Some file.bin|%u|%s|/") % content.bytes.size() % content.hash.Encode();
		EXPECT_TRUE(Queue().AddLink(link));
		return WaitForFiles(content);
	}

	[[nodiscard]] CClientRef Begin(ScriptedSource& from, CPartFile& file)
	{
		const CClientRef client = from.Offer(peer, file, true);
		from.AnswerQuestions();
		from.GiveSlot();
		EXPECT_TRUE(HasState(client, DS_DOWNLOADING));
		return client;
	}

	[[nodiscard]] bool HasState(const CClientRef& client, DownloadState state)
	{
		return i2p.loop.RunUntil([&] { return client->Download().GetDownloadState() == state; });
	}
	/// He sends what he is asked for, block by block.
	static void SendAll(ScriptedSource& from, uint64_t size)
	{
		for (uint64_t sent = 0; sent < size;) {
			const std::vector<ByteRange> blocks = from.WaitForBlocks();
			ASSERT_FALSE(blocks.empty());
			from.SendBlock(blocks.front()); // the others are asked for again as long as they haven't come
			sent += blocks.front().GetLength();
		}
	}
	/// Everything that he has sent so far has been read.
	[[nodiscard]] bool HasHeard(const CClientRef& client, ScriptedSource& from)
	{
		client->Download().SetRemoteQueueRank(0); // he may have been asked before
		from.SendQueueRank(5);
		return i2p.loop.RunUntil([&] { return client->Download().GetRemoteQueueRank() == 5; });
	}

	/// The file lies in the directory of complete ones, byte for byte.
	[[nodiscard]] bool IsDelivered(const CPartFile& file, const SharedContent& content)
	{
		const std::string path = incoming.File("Some file.bin");
		const bool isRight = i2p.loop.RunUntil([&] { return file.GetData().GetMissing().size() == 0; }) &&
		                     TickUntil([&] { return !file.IsPartFile(); }) &&
		                     ReadWholeFile(path) == content.bytes;
		std::filesystem::remove(path);
		return isRight;
	}
};
