/*
 * A captured log is compared as a whole list, so a wrongly dropped or added line fails the test.
 */
#include <gtest/gtest.h>

#include "libs/common/Log.h"
#include "support/CapturedLog.h"

TEST(Log, ALineOfACategoryIsWrittenWhenTheCategoryIsOnOrTheLineIsCritical)
{
	CapturedLog log;
	AddLogLine(LogCategory::Hasher, "dropped");
	AddLogLine(LogCategory::Hasher, "kept", LOG_CRITICAL);
	AddLogLine("plain");
	{
		// The category is switched on for this block, so the same category's first line, written
		// before it, stays dropped.
		const EnabledCategory hasher(LogCategory::Hasher);
		LOG_DEBUG(LogCategory::Hasher, "now on");
		LOG_DEBUG(LogCategory::Crypto, "still off");
	}
	EXPECT_EQ(log.Lines(), (std::vector<std::string>{"Hasher: kept", "plain", "Hasher: now on"}));
}

TEST(Log, TheLastCategoryHasTheLastName)
{
	EXPECT_STREQ(LogCategoryName(LogCategory::Crypto), "Crypto");
	EXPECT_STREQ(LogCategoryName(LogCategory::ExternalConnect), "External Connect");
}
