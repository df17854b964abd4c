#include <gtest/gtest.h>

#include "daemon/transfers/downloads/TransferRate.h"

using namespace std::chrono_literals;

TEST(TransferRate, IsSmoothedOverTenSeconds)
{
	for (const auto& [time, expected] :
	    std::vector<std::pair<std::chrono::milliseconds, float>>{
	        {1s, 1.0F},   // a tenth of the old rate is replaced
	        {10s, 1.0F},  // all of it
	        {20s, 0.5F},  //
	        {5ms, 1.0F}}) // counts as 10 ms: nobody is that fast
	{
		CTransferRate rate;
		rate.Start(100s);
		rate.Add(10'240);
		rate.Update(100s + time);
		EXPECT_NEAR(rate.GetKBps(), expected, 0.001F) << time.count();
		EXPECT_EQ(rate.GetDuration(), time);
	}
}

TEST(TransferRate, StaysWhenNothingComes)
{
	CTransferRate rate;
	rate.Start(0s);
	rate.Add(102'400);
	rate.Update(10s);
	rate.Update(15s);
	EXPECT_FALSE(rate.IsSilent(19'999ms));
	EXPECT_TRUE(rate.IsSilent(20s));
	EXPECT_NEAR(rate.GetKBps(), 10.0F, 0.001F);
	EXPECT_EQ(rate.GetDuration(), 10s);
}
