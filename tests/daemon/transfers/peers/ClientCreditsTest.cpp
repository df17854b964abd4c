/*
 * Follows what peers have earned by giving, from the ratio that rewards it to the file that must
 * keep it. CreditFiles starts one daemon after another in the same directory, so whatever a later
 * one knows has come from clients.met or its backup. The tests earn credits, save them, change or
 * cut the file between two starts, or kill the process while it saves. The key pair is loaded
 * separately from the list, by the tests that need it.
 */
#include <cstring>
#include <filesystem>

#include <sys/stat.h>

#include <gtest/gtest.h>

#include "daemon/transfers/Peer.h"
#include "support/CapturedLog.h"
#include "support/KillAfter.h"

using namespace std::chrono_literals;

namespace {

constexpr uint64_t GIFT = 100'000; ///< the least that is remembered

CClientCredits WithTraffic(uint32_t down, uint32_t up)
{
	CClientCredits credits{CreditData()};
	credits.AddDownloaded(down);
	credits.AddUploaded(up);
	return credits;
}

/// The credits of one daemon after another in the same directory.
struct CreditFiles {
	// Reads the list at once but not the key, and saves nothing by itself when it goes.
	[[nodiscard]] std::unique_ptr<CTransfers> Start()
	{
		auto transfers =
		    std::make_unique<CTransfers>(servers, settings.Prefs(), wxString::FromUTF8(settings.File("")));
		transfers->clientcredits->LoadList();
		return transfers;
	}

	/// How many of these peers are remembered by the second start from now on.
	/// @param days when each was last seen, seen from now
	[[nodiscard]] std::size_t CountKept(const std::vector<int>& days)
	{
		// The file is a header and records of equal length, so the time of record i lies at 5 + i
		// * 119 + 32, which is 156 for the second one.
		constexpr std::size_t HEADER = 5;
		constexpr std::size_t RECORD = 119;
		constexpr std::size_t LAST_SEEN = 32;
		std::filesystem::remove(settings.File("clients.met"));
		// Otherwise the peers of an earlier call could come back from the backup.
		std::filesystem::remove(settings.File("clients.met.bak"));
		auto transfers = Start();
		for (std::size_t i = 0; i < days.size(); ++i) {
			transfers->clientcredits->GetCredit(HashOf(static_cast<uint8_t>(i)))->AddDownloaded(GIFT);
		}
		transfers->clientcredits->SaveList();
		std::string content = settings.Content("clients.met");
		// The times are changed in the file, as a running daemon would enter the present. Which
		// peer gets which day doesn't matter, since only their number is compared.
		for (std::size_t i = 0; i < days.size(); ++i) {
			const auto time = static_cast<uint32_t>(std::time(nullptr) + days[i] * 24 * 60 * 60);
			std::memcpy(&content[HEADER + i * RECORD + LAST_SEEN], &time, sizeof time);
		}
		WriteWholeFile(settings.File("clients.met"), content);
		transfers = Start();
		// His hash must not be among those of the others, so there can't be more than 99 days. He
		// is seen now and is saved with those that the first start has kept.
		transfers->clientcredits->GetCredit(HashOf(99))->AddDownloaded(GIFT); // somebody new
		transfers->clientcredits->SaveList();
		// The newcomer is taken off again.
		return Start()->clientcredits->GetCount() - 1;
	}

	// The order matters: each member uses those above it, and they are destroyed from the bottom
	// up.
	Settings settings;
	Node node{settings};
	Kademlia::CKademlia kademlia{
	    node.network, *node.network.clientudp, wxString::FromUTF8(settings.File(""))};
	Servers servers{node.network, kademlia, wxString::FromUTF8(settings.File(""))};
};

} // namespace

TEST(ClientCredits, TheRatioRewardsWhatAPeerGave)
{
	// Below 1'000'000 bytes there is no reward. From there on it is the square root of the
	// mebibytes given plus 2: 1'000'000 bytes are 0.9537, and the root of 2.9537 is 1.7186. 100
	// mebibytes would give 10.1 but stop at 10, and who took far more than he gave doesn't fall
	// below 1.
	EXPECT_FLOAT_EQ(WithTraffic(999'999, 0).GetScoreRatio(), 1.0F);
	EXPECT_NEAR(WithTraffic(1'000'000, 0).GetScoreRatio(), 1.7186, 0.0001);
	EXPECT_NEAR(WithTraffic(2'000'000, 1'000'000).GetScoreRatio(), 1.9767, 0.0001);
	EXPECT_FLOAT_EQ(WithTraffic(104'857'600, 0).GetScoreRatio(), 10.0F);
	EXPECT_FLOAT_EQ(WithTraffic(1'000'000, 9'000'000).GetScoreRatio(), 1.0F);
}

TEST(ClientCredits, AProofThatMayBeAnothersMovesNothing)
{
	CI2PAddress::Raw bytes{1, 2, 3, 4};
	const CI2PAddress home = CI2PAddress::FromBinary(bytes);
	++bytes[100]; // it begins alike: anybody can have such a destination made
	const CI2PAddress elsewhere = CI2PAddress::FromBinary(bytes);
	CClientCredits credits{CreditData()};
	EXPECT_TRUE(credits.SetOwner(home, false));
	EXPECT_FALSE(credits.SetOwner(elsewhere, false));
	EXPECT_TRUE(credits.SetOwner(elsewhere, true));
	EXPECT_EQ(credits.GetOwner(), elsewhere);
	// What goes to the disk also tells how good the proof was, so a weak one can't win after a
	// restart either.
	CClientCredits loaded{credits.GetData()};
	EXPECT_FALSE(loaded.SetOwner(home, false)) << "the owner has a better one";
}

TEST(ClientCreditsList, KeepsWhoeverHasGivenSomething)
{
	CreditFiles files;
	{
		const auto transfers = files.Start();
		transfers->clientcredits->LoadKeyPair();
		transfers->clientcredits->GetCredit(HashOf(1))->AddDownloaded(GIFT + 7);
		// The same hash with another second argument is a peer of his own.
		transfers->clientcredits->GetCredit(HashOf(1), {1, 2, 3})->AddDownloaded(GIFT + 8);
		(void)transfers->clientcredits->GetCredit(HashOf(2));
		transfers->clientcredits->GetCredit(HashOf(3))->AddUploaded(900'000);
		transfers->clientcredits->GetCredit(HashOf(4))->AddDownloaded(100); // under thousands of names
		transfers->clientcredits->SaveList();
	}
	// Only the two entries of peer 1 are written. Peer 2 did nothing, peer 3 only took, and peer 4
	// gave less than GIFT.
	EXPECT_EQ(files.settings.Content("clients.met").size(), 5U + 2 * 119U);
	struct stat status {};
	ASSERT_EQ(stat(files.settings.File("clients.met").c_str(), &status), 0);
	EXPECT_EQ(status.st_mode & 0777, 0600U);
	const auto transfers = files.Start();
	transfers->clientcredits->LoadKeyPair();
	EXPECT_EQ(transfers->clientcredits->GetCount(), 2U);
	EXPECT_EQ(transfers->clientcredits->GetCredit(HashOf(1))->GetDownloadedTotal(), GIFT + 7);
	EXPECT_EQ(transfers->clientcredits->GetCredit(HashOf(1), {1, 2, 3})->GetDownloadedTotal(), GIFT + 8);
}

TEST(ClientCreditsList, OnlyWhoWasAwayForLongIsForgottenWhateverTheClockSays)
{
	CreditFiles files;
	// The limit lies between 149 and 152 days. In the next two calls all peers are beyond it, and
	// then none is dropped; in the last one a time in the future doesn't make the others look old.
	EXPECT_EQ(files.CountKept({-1, -149, -152}), 2U);
	EXPECT_EQ(files.CountKept({-160, -170}), 2U) << "it is ahead today";
	EXPECT_EQ(files.CountKept({-365}), 1U) << "it was behind on the first evening";
	EXPECT_EQ(files.CountKept({365, -100}), 2U) << "it was ahead once";
}

TEST(ClientCreditsList, ADamagedFileCostsNothing)
{
	CreditFiles files;
	{
		const auto transfers = files.Start();
		transfers->clientcredits->GetCredit(HashOf(1))->AddDownloaded(GIFT + 7);
		transfers->clientcredits->SaveList();
	}
	(void)files.Start(); // makes the backup
	const std::string good = files.settings.Content("clients.met");
	std::string longKey = good;
	// The length of the key stands behind 38 bytes of the record. 119 - 38 - 1 leaves room for 80
	// bytes, so 81 is one too many.
	longKey[5 + 16 + 8 + 8 + 4 + 2] = 81;
	// Each time the peer comes back from the backup, the next save writes the same good bytes, and
	// the damaged ones are put aside under another name.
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
	// A directory that isn't empty can't be replaced by a file, so the damaged list can't be put
	// aside. Then saving must leave it alone instead of overwriting the only copy.
	std::filesystem::create_directories(files.settings.File("clients.met.damaged/in the way"));
	WriteWholeFile(files.settings.File("clients.met"), longKey);
	files.Start()->clientcredits->SaveList();
	EXPECT_EQ(files.settings.Content("clients.met"), longKey) << "It could not be kept";
}

TEST(ClientCreditsList, ACutFileWithoutACopyKeepsThePeersBeforeTheCut)
{
	CreditFiles files;
	{
		const auto transfers = files.Start();
		for (uint8_t peer = 1; peer <= 3; ++peer) {
			transfers->clientcredits->GetCredit(HashOf(peer))->AddDownloaded(GIFT + peer);
		}
		transfers->clientcredits->SaveList();
	}
	// The header, two whole records and 60 bytes of the third, which has to be given up.
	const std::string cut = files.settings.Content("clients.met").substr(0, 5 + 2 * 119 + 60);
	for (const std::string copy : {"", "\x12\x01"}) {
		WriteWholeFile(files.settings.File("clients.met"), cut);
		WriteWholeFile(files.settings.File("clients.met.bak"), copy);
		const auto transfers = files.Start();
		EXPECT_EQ(transfers->clientcredits->GetCount(), 2U);
		EXPECT_EQ(transfers->clientcredits->GetCredit(HashOf(2))->GetDownloadedTotal(), GIFT + 2);
	}
}

TEST(ClientCreditsList, AKillWhileItIsSavedCostsNothing)
{
	constexpr uint32_t PEERS = 1'000;
	CreditFiles files;
	uint64_t earned = 0;
	for (unsigned saves = 1; saves <= 10; ++saves) {
		// KillAfter returns how many saves were reported, and each is worth one GIFT to each peer.
		earned += GIFT * KillAfter(saves, [&](const std::function<void()>& onSaved) {
			const auto transfers = files.Start();
			for (;;) {
				for (uint32_t peer = 0; peer < PEERS; ++peer) {
					CMD4Hash hash;
					std::memcpy(hash.GetHash(), &peer, sizeof peer);
					transfers->clientcredits->GetCredit(hash)->AddDownloaded(GIFT);
				}
				transfers->clientcredits->SaveList();
				onSaved();
			}
		});
		const auto transfers = files.Start();
		EXPECT_EQ(transfers->clientcredits->GetCount(), PEERS);
		const uint64_t kept = transfers->clientcredits->GetCredit(CMD4Hash())->GetDownloadedTotal();
		// The kill may come after the new file is in place but before onSaved has told of it, so
		// one GIFT more is right too. The next round goes on from what is really there.
		EXPECT_TRUE(kept == earned || kept == earned + GIFT) << kept << " of " << earned;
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
	// It fits into the 80 bytes that a record has for a key.
	EXPECT_EQ(second->clientcredits->GetIdentity()->GetPublicKey().size(), 76U);

	WriteWholeFile(files.settings.File("cryptkey.dat"), "no key");
	const auto third = files.Start();
	third->clientcredits->LoadKeyPair();
	// A key file that can't be read is neither used nor replaced by a new key: the daemon does
	// without one and leaves the file as it is.
	EXPECT_FALSE(third->clientcredits->CryptoAvailable());
	EXPECT_EQ(files.settings.Content("cryptkey.dat"), "no key");
}
