#pragma once

#include <filesystem>

#include <gtest/gtest.h>

#include "daemon/transfers/Peer.h"
#include "daemon/transfers/downloads/SharedContent.h"
#include "support/CapturedLog.h"

/// A daemon that downloads, and a source whose bytes come from the test.
struct Downloader : testing::Test {
	Downloader()
	{
		CPreferences::TempDir = CPath(wxString::FromUTF8(temp.Path().string()));
		CPreferences::IncomingDir = CPath(wxString::FromUTF8(incoming.Path().string()));
		CPreferences::DAPPref = false;
	}
	~Downloader() override
	{
		CThreadScheduler::Terminate();
		i2p.loop.RunPending(); // what files were hashed
	}
	Downloader(const Downloader&) = delete;
	Downloader& operator=(const Downloader&) = delete;

	[[nodiscard]] CDownloadQueue& Queue() { return *peer.transfers.downloadqueue; }
	CPartFile& Download(const SharedContent& content)
	{
		EXPECT_TRUE(Queue().AddLink(content.Link()));
		return WaitForFiles(content);
	}
	/// The disk has to make them.
	CPartFile& WaitForFiles(const SharedContent& content)
	{
		CPartFile* file = Queue().GetFileByID(content.hash);
		EXPECT_NE(file, nullptr);
		EXPECT_TRUE(i2p.loop.RunUntil([&] {
			Tick({}); // no time passes
			return file->GetStatus() != PartFileStatus::Allocating;
		}));
		return *file;
	}

	/// The source sends these bytes.
	uint32_t Receive(CPartFile& file, const SharedContent& content, std::size_t start, std::size_t count)
	{
		return file.BufferReceivedData(
		    start, AsBytes(content.bytes).subspan(start, count), *source, static_cast<uint32_t>(count));
	}

	/// All of a part, or the rest of it.
	void ReceivePart(CPartFile& file, const SharedContent& content, std::size_t part, std::size_t skip = 0)
	{
		const std::size_t start = part * PARTSIZE + skip;
		Receive(
		    file, content, start, std::min<std::size_t>((part + 1) * PARTSIZE, content.bytes.size()) - start);
	}
	[[nodiscard]] uint64_t Missing(const CPartFile& file) const
	{
		return file.GetData().GetGaps().GetGapSize();
	}

	/// Ends the daemon, and starts it again with the same files, unless somebody changes them meanwhile.
	void Restart(const std::function<void()>& meanwhile = [] {})
	{
		peer.transfers.canceledfiles->SaveChanges();
		EXPECT_TRUE(Queue().SaveAll());
		StartAfterKill(meanwhile);
	}
	/// The same without an orderly end.
	void StartAfterKill(const std::function<void()>& meanwhile)
	{
		meanwhile();
		peer.transfers.canceledfiles = std::make_unique<CCanceledFileList>(peer.transfers.configDir);
		peer.transfers.sharedfiles = std::make_unique<CSharedFileList>(peer.transfers);
		peer.transfers.downloadqueue = std::make_unique<CDownloadQueue>(peer.transfers);
		Queue().LoadPartFiles(CPreferences::TempDir);
		EXPECT_TRUE(i2p.loop.RunUntil([this] { return !Queue().folders.IsLoading(); }));
	}

	/// Lets time pass, as fast as the work in the background allows.
	[[nodiscard]] bool TickUntil(const std::function<bool()>& condition)
	{
		return i2p.loop.RunUntil([&] {
			Tick();
			return condition();
		});
	}
	void Tick(std::chrono::milliseconds pause = std::chrono::milliseconds(300))
	{
		peer.node.now += pause;
		Queue().Process(peer.transfers.Now());
	}
	/// Each of them is looked at, as in the running program.
	void TickSeconds(int count)
	{
		for (int second = 0; second < count; ++second) {
			Tick(std::chrono::seconds(1));
		}
	}

	CapturedLog log;
	TempDir temp;
	TempDir incoming;
	Settings settings;
	I2PNetwork i2p;
	Peer peer{i2p, settings, 1};
	CClientRef source = MakeClient(peer.transfers, CI2PAddress());
};
