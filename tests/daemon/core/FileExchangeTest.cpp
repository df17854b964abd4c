#include "daemon/core/KadDaemon.h"
#include "daemon/transfers/downloads/Downloader.h"
#include "router/Router.h"

namespace {

std::string LinkOf(const SharedContent& content, const std::string& name, const KadDaemon& source)
{
	return "ed2k://|file|" + name + "|" + std::to_string(content.bytes.size()) + "|" +
	       content.hash.Encode().utf8_string() + "|/|sources," +
	       source.GetDestination("tcpPrivKey").GetDestinationText() + "|/";
}

/// Its files have their hashes.
struct Source : KadDaemon {
	Source(uint16_t routerPort, const Files& files) : KadDaemon(routerPort, "", files)
	{
		WaitForLog("Kad started.");
		GetLog().WaitFor("start saving known.met");
	}
	[[nodiscard]] std::string MakeNodes() const { return ::MakeNodes(GetId(), GetDestination()); }
};

} // namespace

TEST(FileExchange, ALinkThatNamesItsSourceBringsTheFile)
{
	const std::map<std::string, SharedContent> contents{
	    {"byte", SharedContent(1)},
	    {"part", SharedContent(PARTSIZE)},
	    {"more", SharedContent(PARTSIZE + 1)},
	};
	KadDaemon::Files files;
	for (const auto& [name, content] : contents) {
		files[name] = content.bytes;
	}
	const Router router;
	Source source(router.GetPort(), files);
	KadDaemon daemon(router.GetPort(), source.MakeNodes());
	daemon.WaitForLog("Connected to Kad (ok)");

	for (const auto& [name, content] : contents) {
		daemon.Add(LinkOf(content, name, source));
		daemon.WaitForLog("Finished downloading: " + name);
		EXPECT_TRUE(daemon.GetDownload(name) == content.bytes) << name;
	}
	EXPECT_EQ(source.GetLog().GetText().find("Shared directory not found"), std::string::npos);
	daemon.End();
	source.End();
}

TEST(FileExchange, ADownloadGoesOnAfterARestart)
{
	const SharedContent content(PARTSIZE);
	const Router router;
	Source source(router.GetPort(), {{"film", content.bytes}});
	KadDaemon daemon(router.GetPort(), source.MakeNodes());
	daemon.WaitForLog("Connected to Kad (ok)");
	daemon.Add(LinkOf(content, "film", source));
	for (int blocks = 0; blocks < 5; ++blocks) {
		daemon.WaitForLog("OP_COMPRESSEDPART from");
	}
	daemon.End();
	EXPECT_EQ(daemon.GetDownload("film"), "");

	daemon.Start();
	daemon.WaitForLog("Connected to Kad (ok)");
	daemon.WaitForLog("Finished downloading: film");
	EXPECT_TRUE(daemon.GetDownload("film") == content.bytes);
	daemon.End();
	source.End();
}

TEST(FileExchange, KadKnowsWhoHasAFile)
{
	const SharedContent content(1000);
	const Router router;
	Source source(router.GetPort(), {{"film", content.bytes}});
	KadDaemon node(router.GetPort(), source.MakeNodes());
	KadDaemon daemon(router.GetPort(), source.MakeNodes());
	source.WaitForLog("Publish file film");        // when it has found its neighbours, which takes a minute
	source.WaitForLog("Publish keyword \"film\""); // they know the source

	daemon.Add(content.Link().utf8_string());
	daemon.WaitForLog("Finished downloading: Some file.bin");
	EXPECT_TRUE(daemon.GetDownload("Some file.bin") == content.bytes);
	daemon.End();
	node.End();
	source.End();
}
