#pragma once

#include <map>

#include "daemon/net/ReceivedDatagram.h"
#include "daemon/net/VarkUDPSocket.h"

/// The datagrams of peers and Kad nodes. Hands each on by its protocol, without its obfuscation.
class CClientUDPSocket : public CVarkUDPSocket {
public:
	explicit CClientUDPSocket(Network& network) : CVarkUDPSocket(network, "Client UDP-Socket") {}

	/// Who gets the datagrams with this first byte. Packed ones of Kad arrive unpacked, as OP_KADEMLIAHEADER.
	/// @param receiver null when there is nobody any more
	void SetReceiver(uint8_t protocol, DatagramReceiver receiver);

protected:
	void OnPacketReceived(const CI2PAddress& sender, std::span<uint8_t> datagram) override;

private:
	/// @param receivedSize before it was opened
	void Dispatch(ReceivedDatagram datagram, std::size_t receivedSize);

	std::map<uint8_t, DatagramReceiver> m_receivers;
};
