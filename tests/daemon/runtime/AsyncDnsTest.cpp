#include <gtest/gtest.h>

#include "app/InternalEvent.h"
#include "daemon/prefs/Preferences.h"
#include "daemon/runtime/AsyncDns.h"
#include "router/Router.h"
#include "support/EventLoop.h"

namespace {

/// What comes back from a look-up, with a mark when it is not for the requester.
class Requester : public wxEvtHandler {
public:
	Requester() { Bind(EVT_SERVER_NAME_RESOLVED, &Requester::OnResolved, this); }

	std::string LookUp(EventLoop& loop, const wxString& name)
	{
		m_answer = "none";
		CAsyncDNS::LookUp(name, DnsRequest::Server, *this, this);
		EXPECT_TRUE(loop.RunUntil([this] { return m_answer != "none"; })) << name;
		return m_answer;
	}

private:
	void OnResolved(CVarkInternalEvent& event)
	{
		m_answer = (event.m_data == this ? "" : "stranger: ") + event.m_text.utf8_string();
	}

	std::string m_answer;
};

} // namespace

TEST(AsyncDns, NamesAreLookedUpAtTheRouterAlone)
{
	const std::string destination(516, 'A');
	Router router;
	router.AddName("server.i2p", destination);
	CPreferences::I2PServerInternal = true;
	CPreferences::I2PSamTcpPort = router.GetPort();
	EventLoop loop;
	Requester requester;

	EXPECT_EQ(requester.LookUp(loop, "server.i2p"), destination);
	EXPECT_EQ(requester.LookUp(loop, "localhost"), "");
	EXPECT_EQ(requester.LookUp(loop, "two words"), "");
	CPreferences::I2PSamTcpPort = 1;
	EXPECT_EQ(requester.LookUp(loop, "server.i2p"), "");
}

TEST(AsyncDns, StopAllDoesNotWaitForASilentRouter)
{
	Router router;
	router.SetFaults({.answers = {{"NAMING LOOKUP", {.line = ""}}}});
	CPreferences::I2PServerInternal = true;
	CPreferences::I2PSamTcpPort = router.GetPort();
	EventLoop loop;
	Requester requester;
	CAsyncDNS::LookUp("server.i2p", DnsRequest::Source, requester);
	CAsyncDNS::StopAll();
}
