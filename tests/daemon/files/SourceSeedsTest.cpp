#include "daemon/files/SourceSeeds.h"

#include <gtest/gtest.h>

#include "KnownFiles.h"
#include "prefs/Preferences.h"
#include "support/CapturedLog.h"
#include "support/TempDir.h"

namespace {

constexpr int64_t SAVED = 1'700'000'000;

struct SourceSeeds : testing::Test {
	[[nodiscard]] unsigned Save(std::size_t count) const
	{
		const CI2PAddress dest = CI2PAddress::FromBinary(CI2PAddress::Raw{1});
		const NamedSource seed{.dest = dest, .userHash = HashOf(2), .connectOptions = 3};
		return SaveSourceSeeds(metFile, "film", std::vector(count, seed), SAVED);
	}

	/// Bytes of the answer that is made of them.
	[[nodiscard]] std::size_t Load(int64_t now = SAVED) const
	{
		return LoadSourceSeeds(metFile, "film", now).size();
	}

	void SetContent(const std::string& content) const { WriteWholeFile(file, content); }

	TempDir dir;
	CPath metFile{wxString::FromUTF8(dir.File("001.part.met"))};
	std::string file = dir.File("001.part.met.seeds");
	CapturedLog log;
};

} // namespace

TEST_F(SourceSeeds, AreGoodForTwoHours)
{
	EXPECT_EQ(Load(), 0U);
	EXPECT_TRUE(log.Lines().empty());
	EXPECT_EQ(Save(1), 1U);
	const std::vector<uint8_t> answer = LoadSourceSeeds(metFile, "film", SAVED + 7200);
	ASSERT_EQ(answer.size(), 2 + 404U);
	EXPECT_EQ(HexOf(std::span(answer).first(4)), "01 00 01 00");
	EXPECT_EQ(HexOf(std::span(answer).subspan(389, 2)), "02 00");
	EXPECT_EQ(answer.back(), 3);
	EXPECT_EQ(Load(SAVED + 7201), 0U);

	const std::string content = ReadWholeFile(file);
	SetContent(content.substr(0, content.size() - 4)); // without a date
	EXPECT_EQ(Load(SAVED * 2), 2 + 404U);
}

TEST_F(SourceSeeds, AreTenAtMostAndNoneLeavesTheOldOnes)
{
	EXPECT_EQ(Save(12), 10U);
	EXPECT_EQ(Save(0), 0U);
	EXPECT_EQ(Load(), 2 + 10 * 404U);
}

TEST_F(SourceSeeds, HearNothingOfANewDestination)
{
	EXPECT_EQ(Save(1), 1U);
	CPreferences::IsNewcomer = true;
	EXPECT_EQ(Load(), 0U);
	CPreferences::IsNewcomer = false;
	EXPECT_EQ(Load(), 0U) << "nor after the next start";
}

TEST_F(SourceSeeds, ADamagedFileGivesNone)
{
	SetContent("\x01");
	EXPECT_EQ(Load(), 0U);
	EXPECT_TRUE(log.Contains("Partfile 001.part.met (film) has a void seeds file"));
	SetContent(std::string("\0\x02", 2) + std::string(500, 'x'));
	EXPECT_EQ(Load(), 0U);
	EXPECT_TRUE(log.Contains("Error reading partfile's seeds file (001.part.met - film): "));
	SetContent("\x03" + std::string(3 * 387, 'x')); // addresses alone
	EXPECT_EQ(Load(), 0U);
}
