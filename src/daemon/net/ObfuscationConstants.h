#pragma once

#include <array>
#include <cstdint>

// What hides streams and datagrams. Peers and servers understand one another only as long as all of them use
// the same values: these never change.

// --- Streams
/// Proves, encrypted, that the sender has the same keys.
inline constexpr uint32_t STREAM_SYNC_VALUE = 0x5AD1C36E;
inline constexpr uint8_t KEY_MARKER_REQUESTER = 0x51; ///< for what the connecting side sends
inline constexpr uint8_t KEY_MARKER_RESPONDER = 0xA6; ///< for what the accepting side sends

/// The modulus of the key agreement with servers, first byte first: a safe prime of 768 bits. The generator
/// is 2.
inline constexpr std::array<uint8_t, 96> DH_PRIME = {
    0xFF,
    0xFF,
    0xFF,
    0xFF,
    0xFF,
    0xFF,
    0xFF,
    0xFF,
    0xC9,
    0x0F,
    0xDA,
    0xA2,
    0x21,
    0x68,
    0xC2,
    0x34,
    0xC4,
    0xC6,
    0x62,
    0x8B,
    0x80,
    0xDC,
    0x1C,
    0xD1,
    0x29,
    0x02,
    0x4E,
    0x08,
    0x8A,
    0x67,
    0xCC,
    0x74,
    0x02,
    0x0B,
    0xBE,
    0xA6,
    0x3B,
    0x13,
    0x9B,
    0x22,
    0x51,
    0x4A,
    0x08,
    0x79,
    0x8E,
    0x34,
    0x04,
    0xDD,
    0xEF,
    0x95,
    0x19,
    0xB3,
    0xCD,
    0x3A,
    0x43,
    0x1B,
    0x30,
    0x2B,
    0x0A,
    0x6D,
    0xF2,
    0x5F,
    0x14,
    0x37,
    0x4F,
    0xE1,
    0x35,
    0x6D,
    0x6D,
    0x51,
    0xC2,
    0x45,
    0xE4,
    0x85,
    0xB5,
    0x76,
    0x62,
    0x5E,
    0x7E,
    0xC6,
    0xF4,
    0x4C,
    0x42,
    0xE9,
    0xA6,
    0x3A,
    0x36,
    0x20,
    0xFF,
    0xFF,
    0xFF,
    0xFF,
    0xFF,
    0xFF,
    0xFF,
    0xFF,
};

// --- Datagrams
/// Each proves, encrypted, that the sender has the same key.
inline constexpr uint32_t DATAGRAM_SYNC_CLIENT = 0x2F98B47D; ///< between peers, and between Kad nodes
inline constexpr uint32_t DATAGRAM_SYNC_SERVER = 0xC413E95B;
inline constexpr uint8_t KEY_MARKER_DATAGRAM = 0x3D;    ///< from peer to peer
inline constexpr uint8_t KEY_MARKER_TO_SERVER = 0x72;   ///< from us to a server
inline constexpr uint8_t KEY_MARKER_FROM_SERVER = 0xE8; ///< from a server to us
