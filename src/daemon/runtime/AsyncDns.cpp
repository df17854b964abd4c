/*
 * Turns names into I2P destinations by a short talk with the router's SAM bridge, away from the
 * main thread. LookUp reads host and port from the preferences and hands copies to a worker, which
 * connects, greets, asks for the name and parses the answer. The result goes back through
 * RunOnMainThread. Look-ups share only the pool of workers: each has a connection and a buffer of
 * its own.
 */
#include "daemon/runtime/AsyncDns.h"

#include <array>

#include "app/MainThread.h"
#include "app/WorkerThreads.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/i2p/I2PAddress.h"
#include "libs/i2p/SamCommands.h"
#include "libs/i2p/SamReplyParser.h"
#include "libs/platform/TcpStream.h"
#include "prefs/Preferences.h"

namespace {

/// The router may have to ask others first.
constexpr std::chrono::minutes PATIENCE{2};
constexpr std::size_t MAX_REPLY = 4096;

CWorkerThreads g_lookUps;

/// A short talk with the router's SAM bridge.
class Bridge {
public:
	explicit Bridge(const std::stop_token& stop) : m_connection(stop, PATIENCE) {}

	[[nodiscard]] bool Connect(const wxString& host, uint16_t port)
	{
		return !m_connection.Connect(host.utf8_string(), port);
	}

	/// Nothing when the connection broke or the reply is endless.
	[[nodiscard]] std::optional<SamReply> Ask(const std::string& command)
	{
		if (m_connection.Send(command)) {
			return std::nullopt;
		}
		for (;;) {
			// One read may bring part of a line or more than one, so what follows the newline
			// stays in m_received for the next Ask.
			const std::size_t end = m_received.find('\n');
			if (end != m_received.npos) {
				// Parsed before the erase, which would move the bytes that this view points to.
				const SamReply reply = ParseSamReply(std::string_view(m_received).substr(0, end));
				m_received.erase(0, end + 1);
				return reply;
			}
			std::array<char, 1024> block{};
			std::size_t count = 0;
			// The size is checked before the new block is added: with 4096 bytes and no newline,
			// up to 1024 more are still taken, and with 4097 it gives up.
			if (m_connection.Receive(block.data(), block.size(), count) || count == 0 ||
			    m_received.size() > MAX_REPLY) {
				return std::nullopt;
			}
			m_received.append(block.data(), count);
		}
	}

private:
	platform::TcpStream m_connection;
	std::string m_received;
};

/// Not valid when there is no answer.
CI2PAddress FindDestination(const wxString& name, Bridge bridge, const wxString& host, uint16_t port)
{
	// Made before connecting, so a name that gives no command costs no connection.
	const std::optional<std::string> command = sam_command::LookUpName(name);
	if (!command || !bridge.Connect(host, port) || !bridge.Ask(sam_command::Hello())) {
		return {};
	}
	const std::optional<SamReply> reply = bridge.Ask(*command);
	const bool isKnown = reply && reply->Is("NAMING", "REPLY") && reply->Get("RESULT") == "OK";
	return isKnown ? CI2PAddress::FromDestinationText(reply->Get("VALUE")) : CI2PAddress();
}

} // namespace

void CAsyncDNS::LookUp(const wxString& name, const std::function<void(const CI2PAddress&)>& onEnd)
{
	const wxString host = CPreferences::GetI2PServerHost();
	const uint16_t port = CPreferences::I2PSamTcpPort;
	// Everything is captured by value, as LookUp returns while the worker still runs.
	const bool isStarted = g_lookUps.Run([=](const std::stop_token& stop) {
		const CI2PAddress destination = FindDestination(name, Bridge(stop), host, port);
		LOG_DEBUG(LogCategory::General,
		    CFormat("Looked up %s: %s") % name % (destination.IsValid() ? "found" : "not found"));
		RunOnMainThread([=] { onEnd(destination); });
	});
	// No worker will call onEnd now, so it is called from here with a destination that isn't
	// valid.
	if (!isStarted) {
		RunOnMainThread([=] { onEnd({}); });
	}
}

void CAsyncDNS::StopAll()
{
	g_lookUps.StopAll();
}
