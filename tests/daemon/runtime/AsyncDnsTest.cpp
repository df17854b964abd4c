#include <gtest/gtest.h>

#include "daemon/runtime/AsyncDns.h"
#include "libs/i2p/I2PAddress.h"
#include "prefs/Preferences.h"
#include "router/Router.h"
#include "support/EventLoop.h"

namespace {

/// The destination, or "" when the answer is not valid.
std::string LookUp(EventLoop& loop, const wxString& name)
{
	// Keeps a callback that never came ("none") apart from one that came with an address that is
	// not valid ("").
	std::optional<CI2PAddress> answer;
	CAsyncDNS::LookUp(name, [&](const CI2PAddress& destination) { answer = destination; });
	EXPECT_TRUE(loop.RunUntil([&] { return answer.has_value(); })) << name;
	return answer ? answer->GetDestinationText() : "none";
}

} // namespace

TEST(AsyncDns, NamesAreLookedUpAtTheRouterAlone)
{
	// 4 + 512 gives 516 characters, the usual length of an I2P destination in base64.
	const std::string destination = "BBBB" + std::string(512, 'A');
	Router router;
	router.AddName("server.i2p", destination);
	CPreferences::I2PServerInternal = true;
	CPreferences::I2PSamTcpPort = router.GetPort();
	EventLoop loop;

	EXPECT_EQ(LookUp(loop, "server.i2p"), destination);
	EXPECT_EQ(LookUp(loop, "localhost"), "");
	EXPECT_EQ(LookUp(loop, "two words"), "");
	// The name was found a moment ago, so the empty answer shows that the router is asked again
	// and that a failed connection still reaches the callback.
	CPreferences::I2PSamTcpPort = 1;
	EXPECT_EQ(LookUp(loop, "server.i2p"), "");
}

TEST(AsyncDns, StopAllDoesNotWaitForASilentRouter)
{
	Router router;
	router.SetFaults({.answers = {{"NAMING LOOKUP", {.line = ""}}}});
	CPreferences::I2PServerInternal = true;
	CPreferences::I2PSamTcpPort = router.GetPort();
	EventLoop loop;
	CAsyncDNS::LookUp("server.i2p", [](const CI2PAddress&) {});
	CAsyncDNS::StopAll();
}
