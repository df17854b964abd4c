#include <cstring>
#include <filesystem>

#include <sys/stat.h>

#include <gtest/gtest.h>

#include "daemon/transfers/Peer.h"
#include "support/CapturedLog.h"
#include "support/KillAfter.h"

using namespace std::chrono_literals;

namespace {

/// They all begin alike: anybody can have such a destination made.
CI2PAddress Destination(uint8_t number)
{
	CI2PAddress::Raw bytes{1, 2, 3, 4};
	bytes[100] = number;
	return CI2PAddress::FromBinary(bytes);
}

const CI2PAddress HOME = Destination(1);
const CI2PAddress ELSEWHERE = Destination(2);

CClientCredits WithTraffic(uint32_t down, uint32_t up)
{
	CClientCredits credits{CreditData()};
	credits.AddDownloaded(down, HOME, true);
	credits.AddUploaded(up, HOME, true);
	return credits;
}

/// The credits of one daemon after another in the same directory.
struct CreditFiles {
	[[nodiscard]] std::unique_ptr<CTransfers> Start()
	{
		auto transfers =
		    std::make_unique<CTransfers>(servers, settings.Prefs(), wxString::FromUTF8(settings.File("")));
		transfers->clientcredits->LoadList();
		return transfers;
	}

	Settings settings;
	Node node{settings};
	Kademlia::CKademlia kademlia{
	    node.network, *node.network.clientudp, wxString::FromUTF8(settings.File(""))};
	Servers servers{node.network, kademlia, wxString::FromUTF8(settings.File(""))};
};

} // namespace

TEST(ClientCredits, TheRatioRewardsWhatAPeerGave)
{
	EXPECT_FLOAT_EQ(WithTraffic(999'999, 0).GetScoreRatio(HOME, true), 1.0F);
	EXPECT_NEAR(WithTraffic(1'000'000, 0).GetScoreRatio(HOME, true), 1.7186, 0.0001);
	EXPECT_NEAR(WithTraffic(2'000'000, 1'000'000).GetScoreRatio(HOME, true), 1.9767, 0.0001);
	EXPECT_FLOAT_EQ(WithTraffic(104'857'600, 0).GetScoreRatio(HOME, true), 10.0F);
	EXPECT_FLOAT_EQ(WithTraffic(1'000'000, 9'000'000).GetScoreRatio(HOME, true), 1.0F);
}

TEST(ClientCredits, OnlyWhoProvesWhoHeIsEarnsAndKeepsHisPlace)
{
	CClientCredits credits = WithTraffic(5'000'000, 0);
	EXPECT_TRUE(credits.SetSecureIdent({1, 2, 3}));
	credits.AddUploaded(1, HOME, true);
	EXPECT_EQ(credits.GetUploadedTotal(), 0U);
	credits.AddUploaded(1, HOME, false); // we can't examine anybody's proof
	EXPECT_EQ(credits.GetUploadedTotal(), 1U);

	EXPECT_TRUE(credits.Verified(HOME)); // what strangers earned under this hash is lost
	EXPECT_EQ(credits.GetDownloadedTotal(), 1U);
	EXPECT_FALSE(credits.SetSecureIdent({4, 5, 6}));
	EXPECT_EQ(credits.GetCurrentIdentState(HOME), IdentState::Identified);
	EXPECT_EQ(credits.GetCurrentIdentState(ELSEWHERE), IdentState::BadGuy);

	credits.SetWaitStartTime(HOME, 10ms);
	EXPECT_EQ(credits.GetSecureWaitStartTime(HOME, 99ms), 10ms);
	EXPECT_EQ(credits.GetSecureWaitStartTime(ELSEWHERE, 99ms), 99ms);
	EXPECT_EQ(credits.GetSecureWaitStartTime(HOME, 100ms), 10ms);
}

TEST(ClientCreditsList, KeepsWhoeverHasExchangedData)
{
	CreditFiles files;
	{
		const auto transfers = files.Start();
		transfers->clientcredits->GetCredit(HashOf(1))->AddDownloaded(7, HOME, false);
		(void)transfers->clientcredits->GetCredit(HashOf(2));
		transfers->clientcredits->SaveList();
	}
	EXPECT_EQ(files.settings.Content("clients.met").size(), 5U + 119U);
	struct stat status {};
	ASSERT_EQ(stat(files.settings.File("clients.met").c_str(), &status), 0);
	EXPECT_EQ(status.st_mode & 0777, 0600U);
	const auto transfers = files.Start();
	EXPECT_EQ(transfers->clientcredits->GetCount(), 1U);
	EXPECT_EQ(transfers->clientcredits->GetCredit(HashOf(1))->GetDownloadedTotal(), 7U);
}

TEST(ClientCreditsList, ADamagedFileCostsNothing)
{
	CreditFiles files;
	{
		const auto transfers = files.Start();
		transfers->clientcredits->GetCredit(HashOf(1))->AddDownloaded(7, HOME, false);
		transfers->clientcredits->SaveList();
	}
	(void)files.Start(); // makes the backup
	const std::string good = files.settings.Content("clients.met");
	std::string longKey = good;
	longKey[5 + 16 + 8 + 8 + 4 + 2] = 81;
	for (const std::string& damaged : {good.substr(0, 50), longKey, std::string()}) {
		WriteWholeFile(files.settings.File("clients.met"), damaged);
		const CapturedLog log;
		const auto transfers = files.Start();
		EXPECT_EQ(transfers->clientcredits->GetCount(), 1U) << damaged.size();
		EXPECT_TRUE(log.Contains("WARNING: Corruptions found while reading Creditfile!"));
		transfers->clientcredits->SaveList();
		EXPECT_EQ(files.settings.Content("clients.met"), good);
		EXPECT_EQ(files.settings.Content("clients.met.damaged"), damaged);
	}
	std::filesystem::remove(files.settings.File("clients.met.damaged"));
	std::filesystem::create_directories(files.settings.File("clients.met.damaged/in the way"));
	WriteWholeFile(files.settings.File("clients.met"), longKey);
	files.Start()->clientcredits->SaveList();
	EXPECT_EQ(files.settings.Content("clients.met"), longKey) << "It could not be kept";
}

TEST(ClientCreditsList, AKillWhileItIsSavedCostsNothing)
{
	constexpr uint32_t PEERS = 1'000;
	CreditFiles files;
	uint64_t earned = 0;
	for (unsigned saves = 1; saves <= 10; ++saves) {
		earned += KillAfter(saves, [&](const std::function<void()>& onSaved) {
			const auto transfers = files.Start();
			for (;;) {
				for (uint32_t peer = 0; peer < PEERS; ++peer) {
					CMD4Hash hash;
					std::memcpy(hash.GetHash(), &peer, sizeof peer);
					transfers->clientcredits->GetCredit(hash)->AddDownloaded(1, HOME, false);
				}
				transfers->clientcredits->SaveList();
				onSaved();
			}
		});
		const auto transfers = files.Start();
		EXPECT_EQ(transfers->clientcredits->GetCount(), PEERS);
		const uint64_t kept = transfers->clientcredits->GetCredit(CMD4Hash())->GetDownloadedTotal();
		EXPECT_TRUE(kept == earned || kept == earned + 1) << kept << " of " << earned;
		earned = kept;
	}
}

TEST(ClientCreditsList, TheKeyIsMadeOnceAndKeptSecret)
{
	CreditFiles files;
	const auto first = files.Start();
	first->clientcredits->LoadKeyPair();
	ASSERT_TRUE(first->clientcredits->CryptoAvailable());
	struct stat status {};
	ASSERT_EQ(stat(files.settings.File("cryptkey.dat").c_str(), &status), 0);
	EXPECT_EQ(status.st_mode & 0777, 0600U);
	const auto second = files.Start();
	second->clientcredits->LoadKeyPair();
	EXPECT_EQ(second->clientcredits->GetIdentity()->GetPublicKey(),
	    first->clientcredits->GetIdentity()->GetPublicKey());
	EXPECT_EQ(second->clientcredits->GetIdentity()->GetPublicKey().size(), 76U);

	WriteWholeFile(files.settings.File("cryptkey.dat"), "no key");
	const auto third = files.Start();
	third->clientcredits->LoadKeyPair();
	EXPECT_FALSE(third->clientcredits->CryptoAvailable());
	EXPECT_EQ(files.settings.Content("cryptkey.dat"), "no key");
}
