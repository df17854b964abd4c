/*
 * Sets up a daemon inside the test process that remote controls can reach through a real port.
 * FakeCore stands in for the application and notes the commands that it gets, while network,
 * servers and transfers are the daemon's own classes. RemoteServer builds them one upon the other
 * and starts the listener last, once the preferences are set. Tests read and change its public
 * members directly, including the clock.
 */
#pragma once

#include <string>

#include "daemon/net/ClientUDPSocket.h"
#include "daemon/net/Network.h"
#include "daemon/remote/ExternalConn.h"
#include "daemon/remote/RemoteCore.h"
#include "daemon/remote/RemoteServices.h"
#include "daemon/servers/Servers.h"
#include "daemon/statistics/Statistics.h"
#include "daemon/transfers/Transfers.h"
#include "kademlia/kademlia/Kademlia.h"
#include "libs/common/MD5Sum.h"
#include "prefs/Settings.h"
#include "support/CapturedLog.h"
#include "support/EventLoop.h"

/// The application, as far as remote controls see it.
class FakeCore : public CRemoteCore {
public:
	// Follows from the recorded calls, so emptying them would also take back the shutdown.
	[[nodiscard]] bool IsShuttingDown() const override { return calls.find("exit") != std::string::npos; }
	void ExitMainLoop() override { calls += "exit "; }
	[[nodiscard]] I2PState GetI2PState() const override { return i2p; }
	void ConnectI2P() override { calls += "connect "; }
	void DisconnectI2P() override { calls += "disconnect "; }
	// Lets tests see how an exception from the core is answered.
	void ReconnectI2P() override { throw CInvalidPacket("bad destination"); }
	[[nodiscard]] std::vector<wxString> ConnectNetworks() override { return networks; }
	std::vector<wxString> DisconnectNetworks() override { return networks; }
	void StartKad() override { calls += "start "; }
	void StopKad() override { calls += "stop "; }
	void BootstrapKad(const CI2PAddress& contact) override
	{
		calls += "bootstrap " + contact.GetHashCodeText().utf8_string() + " ";
	}
	void UpdateNodesDat(const wxString& url) override { calls += "update " + url.utf8_string() + " "; }
	void OnCategoryRemoved(uint8_t category) override
	{
		calls += "category " + std::to_string(category) + " ";
	}
	[[nodiscard]] wxString GetLogfileName() const override { return logfile; }
	[[nodiscard]] wxString GetLog(std::size_t /*maxBytes*/) const override { return log; }
	void ResetLog() override { log.clear(); }
	[[nodiscard]] wxString GetServerLog() const override { return serverLog; }
	void ResetServerLog() override { serverLog.clear(); }

	// The commands in their order, each with a space after it, as in "start bootstrap abcd stop ".
	std::string calls;
	I2PState i2p;
	std::vector<wxString> networks; ///< what is done with them
	wxString logfile;
	wxString log;
	wxString serverLog;
};

/// A listener for remote controls on a free port of this machine. The password is "orvex".
class RemoteServer {
public:
	static const wxString& Password()
	{
		// Preferences and clients use the digest, not the word itself.
		static const wxString password = MD5Sum(wxString("orvex")).GetHash();
		return password;
	}

	explicit RemoteServer(const RemoteTimes& times = {})
	{
		core.logfile = wxString::FromUTF8(settings.File("logfile"));
		CPreferences::AcceptExternalConnections = true;
		CPreferences::ECPassword = Password();
		wxIPV4address address;
		address.Hostname("127.0.0.1");
		// With port 0 the system picks a free one, which Port() then reads from the listener's
		// message.
		address.Service(0);
		listener.emplace(
		    RemoteServices{core, settings.Prefs(), statistics, transfers}, address, message, times);
	}

	// Takes what follows the last colon: a message that ends in ":4711" gives 4711.
	[[nodiscard]] uint16_t Port() const { return static_cast<uint16_t>(wxAtoi(message.AfterLast(':'))); }

	// Later members refer to earlier ones, so the order of these declarations matters.
	CapturedLog log;
	Settings settings;
	EventLoop loop;
	FakeCore core;
	// Stands still unless a test moves it.
	std::chrono::milliseconds now{0};
	CStatistics statistics{
	    std::make_unique<CStatisticsFile>(
	        CPath(wxString::FromUTF8(settings.File("statistics.dat"))), *wxConfigBase::Get()),
	    [this] { return now; }};
	Network network{statistics, {}};
	const wxString configDir = wxString::FromUTF8(settings.File(""));
	Kademlia::CKademlia kademlia{network, *network.clientudp, configDir};
	Servers servers{network, kademlia, configDir};
	CTransfers transfers{servers, settings.Prefs(), configDir};
	wxString message;
	// Made in the constructor's body, and destroyed first because it is the last member.
	std::optional<ExternalConn> listener;
};
