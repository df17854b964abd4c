#include <gtest/gtest.h>

#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/downloads/SharedContent.h"
#include "kademlia/kademlia/TestNetwork.h"
#include "prefs/Settings.h"
#include "support/CapturedLog.h"

using namespace std::chrono_literals;

TEST(KadSources, ADownloadWithoutSourcesIsSearchedForAgainSoon)
{
	CPreferences::IpFilterClients = false; // there is no list here
	TestNetwork kad;
	kad.Build(20);
	Settings settings;
	const wxString dir = wxString::FromUTF8(settings.File(""));
	CPreferences::TempDir = CPath(dir);
	TestNode& node = *kad.nodes[0];
	Servers servers(node.network, node.kad, dir);
	CTransfers transfers(servers, settings.Prefs(), dir);
	const SharedContent content(1000);
	ASSERT_TRUE(transfers.downloadqueue->AddLink(content.Link()));
	CPartFile& file = *transfers.downloadqueue->GetFileByID(content.hash);

	const EnabledCategory searches(LogCategory::KadSearch);
	const CapturedLog log;
	for (std::chrono::seconds passed = 0s; passed < 15min; passed += 5s) {
		transfers.downloadqueue->StartKadSearch(file, kad.now);
		kad.Run(5s);
	}
	const auto isStart = [](const std::string& line) { return line.find("Kad lookup started") != line.npos; };
	EXPECT_GE(std::ranges::count_if(log.Lines(), isStart), 3);
}
