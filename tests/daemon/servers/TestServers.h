/*
 * Builds the server side of one daemon for tests, with a fake user, an event loop and a clock set
 * by hand. A test calls GoOnline if it needs the network, adds servers, and then uses RunUntil,
 * which processes the servers and runs the loop until a condition holds. The fake user counts what
 * it is told, so conditions can wait for these counts.
 */
#pragma once

#include <map>

#include "FakeServer.h"
#include "daemon/net/IPFilter.h"
#include "daemon/net/Node.h"
#include "daemon/net/UploadBandwidthThrottler.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "daemon/servers/SearchList.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerConnect.h"
#include "daemon/servers/ServerList.h"
#include "daemon/servers/ServerListUpdate.h"
#include "daemon/servers/ServerUDPSocket.h"
#include "daemon/servers/ServerUser.h"
#include "daemon/servers/Servers.h"
#include "kademlia/kademlia/Kademlia.h"
#include "router/Router.h"
#include "support/CapturedLog.h"
#include "support/EventLoop.h"

/// A destination that begins with the number; none for 0.
[[nodiscard]] inline CI2PAddress Destination(uint8_t number)
{
	return CI2PAddress::FromBinary(CI2PAddress::Raw{number});
}

/// Those who exchange files, as servers see them.
struct FakeServerUser : CServerUser {
	void OnServerConnected() override { ++timesConnected; }
	void OnServerLost() override { ++timesLost; }
	void OnSourcesFound(const CMD4Hash&, std::span<const NamedSource> found, const CI2PAddress&) override
	{
		sources += found.size();
	}
	void OnCallbackRequested(const NamedSource&) override { ++callbacks; }
	[[nodiscard]] FoundFileState GetFileState(const CMD4Hash& file, uint64_t /*size*/) const override
	{
		const auto state = states.find(file);
		return state != states.end() ? state->second : FoundFileState::New;
	}

	int timesConnected = 0;
	int timesLost = 0;
	std::size_t sources = 0;
	int callbacks = 0;
	std::map<CMD4Hash, FoundFileState> states;
};

/// The servers of one daemon.
class TestServers {
public:
	TestServers()
	{
		CPreferences::ConnectToED2K = true;
		servers.user = &user;
		// Reads the member at each call, so a test moves time by changing now. The lambda holds
		// this, so the object must stay where it is.
		servers.now = [this] { return now; };
	}

	/// From now on there is an I2P network, and everybody may talk to us.
	void GoOnline(const Router& router)
	{
		// These settings are static and must point to the test router before Connect is called.
		CPreferences::I2PServerInternal = false;
		CPreferences::I2PServerIP = "127.0.0.1";
		CPreferences::I2PSamTcpPort = router.GetPort();
		CThreadScheduler::Start();
		node.network.throttler->StartThread();
		node.network.ipfilter->Start(wxString::FromUTF8(settings.File("")));
		node.network.connection->Connect();
		EXPECT_TRUE(loop.RunUntil(
		    [&] { return node.network.endpoints.m_networkReady && node.network.ipfilter->IsReady(); }));
		// Stopped only after the filter has reported that it is ready; GoOnline leaves no
		// scheduler running behind it.
		CThreadScheduler::Terminate();
	}
	/// Runs everything until the condition holds. Time stands still unless the test moves it.
	[[nodiscard]] bool RunUntil(const std::function<bool()>& condition)
	{
		return loop.RunUntil([&] {
			servers.Process();
			return condition();
		});
	}

	CServer& Add(const CI2PAddress& destination, const wxString& name = "server")
	{
		auto server = std::make_unique<CServer>(destination);
		server->SetListName(name);
		EXPECT_TRUE(servers.serverlist->AddServer(std::move(server)));
		// The list has taken over the server, so the reference has to come from there.
		return *servers.serverlist->GetServerByDest(destination);
	}
	/// The names of the servers, in their order.
	[[nodiscard]] std::string Names() const
	{
		std::string names;
		for (const CServer* server : servers.serverlist->CopySnapshot()) {
			// A space follows the last name too: "a" and "b" give "a b ".
			names += server->GetListName().utf8_string() + " ";
		}
		return names;
	}

	// Order matters: node uses settings, kademlia uses node, and servers, which points to user and
	// reads the clock, is built last and destroyed first.
	Settings settings;
	CapturedLog log;
	std::chrono::milliseconds now{1'000'000};
	EventLoop loop;
	FakeServerUser user;
	Node node{settings};
	Kademlia::CKademlia kademlia{
	    node.network, *node.network.clientudp, wxString::FromUTF8(settings.File(""))};
	Servers servers{node.network, kademlia, wxString::FromUTF8(settings.File(""))};
};
