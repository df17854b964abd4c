/*
 * Gives tests a node that listens for streams and opens streams of its own. Events of the listener
 * come to OnEvent: the first connection event after Open means that the listener is ready, and
 * each later one is a caller, who gets a new PacketSocket. Sockets of both directions stay in the
 * same list, and each keeps its packets unless a test has set onPacket.
 */
#pragma once

#include <deque>
#include <functional>
#include <optional>
#include <vector>

#include "daemon/net/Node.h"
#include "daemon/net/UploadBandwidthThrottler.h"
#include "daemon/net/ZQSocket.h"
#include "libs/i2p/I2PNetwork.h"

/// One end of a stream, with the packets that came there.
class PacketSocket : public CZQSocket {
public:
	using CZQSocket::CZQSocket;

	std::vector<CPacket> packets;
	bool isOpen = false;
	std::optional<StreamError> closed;
	std::function<void(const CPacket&)> onPacket;                      ///< instead of keeping it
	std::function<std::chrono::milliseconds(const CPacket&)> getPause; ///< before it is handled

private:
	void OnConnect() override { isOpen = true; }
	std::chrono::milliseconds GetPauseBefore(const CPacket& packet) override
	{
		return getPause ? getPause(packet) : std::chrono::milliseconds(0);
	}
	void PacketReceived(const CPacket& packet) override
	{
		if (onPacket) {
			onPacket(packet);
		} else {
			packets.push_back(packet);
		}
	}
	void OnClosed(StreamError reason) override { closed = reason; }
};

/// What a program has that talks to others: it can be called, and it calls.
class StreamNode : public Node {
public:
	StreamNode(const Settings& settings, uint8_t name) : Node(settings)
	{
		network.own.userHash[0] = name;
		network.throttler->StartThread();
		Open();
	}

	/// After the router was away, too.
	void Open()
	{
		// Without this, the first event of a new listener would be taken for a caller.
		m_isReady = false;
		m_listener = MakeSocket<wxI2PSocketServer>(wxString());
		m_user.Use(*m_listener);
	}
	[[nodiscard]] bool IsReady() const { return m_isReady; }
	[[nodiscard]] const CI2PAddress& GetDest() const { return m_listener->GetLocal(); }

	PacketSocket& Call(const CI2PAddress& dest, const CMD4Hash& userHash, bool isHidden)
	{
		PacketSocket& stream = *streams.emplace_back(MakeSocket<PacketSocket>(network));
		// This comes before Connect, because the handshake is the first thing on a hidden stream.
		stream.SetConnectionEncryption(isHidden, userHash);
		stream.Connect(dest, false, m_listener->GetPrivKey());
		return stream;
	}

	std::deque<SocketPointer<PacketSocket>> streams;
	std::function<void(PacketSocket&)> onCalled;

private:
	void OnEvent(const CI2PSocketEvent& event)
	{
		// The exchange happens only for connection events, and returns false just for the first of
		// them.
		if (event.GetSocketEvent() == wxSOCKET_CONNECTION && std::exchange(m_isReady, true)) {
			PacketSocket& stream = *streams.emplace_back(MakeSocket<PacketSocket>(network));
			m_listener->AcceptWith(stream);
			if (onCalled) {
				onCalled(stream);
			}
		}
	}

	// Declared before the listener and therefore destroyed after it, so the listener never
	// outlives the one that handles its events.
	SocketUser m_user{[this](CI2PSocketEvent& event) { OnEvent(event); }};
	bool m_isReady = false;
	SocketPointer<wxI2PSocketServer> m_listener;
};
