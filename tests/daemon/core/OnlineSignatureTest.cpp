#include "daemon/core/OnlineSignature.h"

#include <gtest/gtest.h>

TEST(OnlineSignature, ADaemonWithoutAServerShowsItsRates)
{
	OnlineSignature values;
	values.downloadRate = 1536;
	values.waitingUploads = 7;
	values.sharedFiles = 3;
	values.sessionUploaded = 5'000'000'000;
	values.uptime = 61;
	values.nick = "Zoe";
	values.totalDownloaded = 9'000'000'000;
	EXPECT_EQ(FormatOnlineSig(values), "0\n1.5|0.0|7\n");
	EXPECT_EQ(FormatOrvexSig(values),
	    "0\n0\n0\n0\n0\n0\n1.5\n0.0\n7\n3\nZoe\n9000000000\n0\n2.3.2.5\n0\n5000000000\n61\n");
}

TEST(OnlineSignature, ANameCannotShiftTheLines)
{
	OnlineSignature values;
	values.server = OnlineSignature::Server::Connected;
	values.serverName = "A|B\r\n2";
	values.serverAddress = "dest";
	EXPECT_EQ(FormatOnlineSig(values), "1|A|B  2|dest|dest\n0.0|0.0|0\n");
	EXPECT_TRUE(FormatOrvexSig(values).starts_with("1\nA|B  2\ndest\ndest\nL\n0\n0."));
}
