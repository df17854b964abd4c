#include "daemon/net/ClientUDPSocket.h"

#include <utility>
#include <vector>

#include <zlib.h>

#include "daemon/net/DatagramObfuscation.h"
#include "daemon/net/Network.h"
#include "daemon/statistics/Statistics.h"
#include "data/Packet.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

namespace {

/// Kad packs what would be too long. What comes out is at most ten times as long.
std::vector<uint8_t> UnpackKadDatagram(std::span<const uint8_t> datagram)
{
	// A datagram of 100 bytes gets room for 1300. If more would come out, uncompress fails and the
	// datagram is dropped. Dispatch has already made sure that the header is there.
	std::vector<uint8_t> unpacked(datagram.size() * 10 + 300);
	// Going in, this is the room behind the header; coming out, it is the number of bytes
	// unpacked.
	uLongf length = unpacked.size() - CPacket::UDP_HEADER_SIZE;
	const std::span<const uint8_t> packed = datagram.subspan(CPacket::UDP_HEADER_SIZE);
	if (uncompress(&unpacked[CPacket::UDP_HEADER_SIZE], &length, packed.data(), packed.size()) != Z_OK) {
		throw CInvalidPacket("Failed to uncompress Kademlia packet");
	}
	unpacked[0] = OP_KADEMLIAHEADER;
	unpacked[1] = datagram[1];
	unpacked.resize(CPacket::UDP_HEADER_SIZE + length);
	return unpacked;
}

} // namespace

void CClientUDPSocket::SetReceiver(uint8_t protocol, DatagramReceiver receiver)
{
	m_receivers[protocol] = std::move(receiver);
}

void CClientUDPSocket::OnPacketReceived(const CI2PAddress& sender, std::span<uint8_t> datagram)
{
	const NodeSecrets secrets{.userHash = m_network.own.userHash,
	    .kadId = m_network.own.kadId,
	    .keyForSender = GetUDPVerifyKey(sender, CPreferences::CryptoKadUDPKey)};
	const OpenedDatagram opened = DecryptReceivedClient(datagram, sender.hashCode(), secrets);
	m_network.statistics.AddDownCryptOverhead(static_cast<uint32_t>(datagram.size() - opened.bytes.size()));
	ReceivedDatagram received{.bytes = opened.bytes, .sender = sender, .senderKey = opened.senderVerifyKey};
	// A datagram without verify keys has 0 here, which GetUDPVerifyKey never returns, so it can't
	// match.
	received.hasOurKey = opened.receiverVerifyKey == secrets.keyForSender;
	try {
		Dispatch(received, datagram.size());
	} catch (const CEOFException&) {
		LOG_DEBUG(LogCategory::ClientUDP, "Malformed packet encountered while parsing UDP packet: ");
	} catch (const CVarkException& problem) {
		LOG_DEBUG(LogCategory::ClientUDP, CFormat("Invalid UDP packet encountered from %s: %s") %
		                                      sender.GetHashCodeText() % problem.what());
	}
}

void CClientUDPSocket::Dispatch(ReceivedDatagram datagram, std::size_t receivedSize)
{
	if (datagram.bytes.size() < CPacket::UDP_HEADER_SIZE) {
		throw CInvalidPacket("packet too short");
	}
	uint8_t protocol = datagram.bytes[0];
	std::vector<uint8_t> unpacked;
	if (protocol == OP_KADEMLIAHEADER || protocol == OP_KADEMLIAPACKEDPROT) {
		m_network.statistics.AddDownOverhead(Overhead::Kad, static_cast<uint32_t>(receivedSize));
	}
	if (protocol == OP_KADEMLIAPACKEDPROT) {
		unpacked = UnpackKadDatagram(datagram.bytes);
		// The vector is declared outside this block because the receiver reads from it; its bytes
		// are gone when Dispatch returns.
		datagram.bytes = unpacked;
		protocol = OP_KADEMLIAHEADER;
	}
	const auto receiver = m_receivers.find(protocol);
	if (receiver != m_receivers.end() && receiver->second) {
		receiver->second(datagram);
	} else {
		LOG_DEBUG(LogCategory::ClientUDP, CFormat("Unknown opcode on received packet: 0x%x") % protocol);
	}
}
