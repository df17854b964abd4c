#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "data/MD4Hash.h"
#include "kademlia/utils/UInt128.h"

class CI2PAddress;
struct DatagramKey;

// Hides what a datagram is from everybody but its receiver. Pure functions: the keys come from their
// arguments, and a random part that travels in front makes each datagram look different.

/// What the keys of a node are made of.
struct NodeSecrets {
	CMD4Hash userHash;
	std::optional<CUInt128> kadId; ///< while Kad runs
	uint32_t keyForSender = 0;     ///< the verify key that the sender has from us, if he is there
};

/// A Kad id as the target of a DatagramKey.
[[nodiscard]] CMD4Hash CryptValueOf(const CUInt128& kadId);

/// The number that we ask a node to put into its Kad datagrams to us: whoever knows it gets what we send to
/// that destination. It is made of the whole destination, as anybody can have the first bytes of another.
/// Never 0.
/// @param kadUDPKey known to nobody else
[[nodiscard]] uint32_t GetUDPVerifyKey(const CI2PAddress& target, uint32_t kadUDPKey);

/// A datagram as it came out of its obfuscation. Kad's two numbers are 0 when it carried none.
struct OpenedDatagram {
	std::span<uint8_t> bytes; ///< inside the received ones
	uint32_t receiverVerifyKey = 0;
	uint32_t senderVerifyKey = 0;
};

/// Unchanged when the key is that of a plain datagram.
/// @param ownDest hash code of the destination that sends it
/// @param senderVerifyKey by which Kad wants to be answered
[[nodiscard]] std::vector<uint8_t> EncryptSendClient(
    std::vector<uint8_t> datagram, const DatagramKey& key, uint32_t ownDest, uint32_t senderVerifyKey);

/// Decrypts in place. What none of our keys opens is returned as it came.
/// @param sender hash code of the destination that it came from
[[nodiscard]] OpenedDatagram DecryptReceivedClient(
    std::span<uint8_t> received, uint32_t sender, const NodeSecrets& own);

/// @param baseKey the server's own; he has named it
[[nodiscard]] std::vector<uint8_t> EncryptSendServer(std::span<const uint8_t> datagram, uint32_t baseKey);

/// Decrypts in place. What the key doesn't open is returned as it came, and so is all without a key.
[[nodiscard]] std::span<uint8_t> DecryptReceivedServer(std::span<uint8_t> received, uint32_t baseKey);
