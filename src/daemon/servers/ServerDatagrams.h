#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "daemon/servers/SearchFile.h"
#include "daemon/servers/ServerPackets.h"
#include "data/Packet.h"

class CMemFile;

// What servers send in datagrams, read whole before anything changes. Each function throws when the payload
// is no such answer.

/// OP_GLOBSERVSTATRES. Old servers send only its beginning; what is missing is 0.
struct ServerStatus {
	uint32_t challenge = 0; ///< of our question
	uint32_t users = 0;
	uint32_t files = 0;
	uint32_t maxUsers = 0;
	uint32_t softFiles = 0;
	uint32_t hardFiles = 0;
	uint32_t udpFlags = 0; ///< see CServer::UDPFlag
	uint32_t lowIdUsers = 0;
	uint16_t obfuscationPortUDP = 0;
	uint16_t obfuscationPortTCP = 0;
	uint32_t serverKeyUDP = 0;
};
[[nodiscard]] ServerStatus ReadServerStatus(CMemFile& payload);

/// OP_SERVER_DESC_RES
struct DescriptionAnswer {
	std::optional<uint32_t> challenge; ///< of our question; old servers don't repeat it
	ServerDescription description;
};
[[nodiscard]] DescriptionAnswer ReadDescriptionAnswer(CMemFile& payload, bool isUnicode);

/// OP_GLOBSEARCHRES: as many as could be read.
[[nodiscard]] std::vector<SearchRecord> ReadSearchRecords(CMemFile& payload);
/// OP_GLOBFOUNDSOURCES: as many as could be read.
[[nodiscard]] std::vector<FoundSources> ReadSourcesOfFiles(CMemFile& payload);

/// A datagram whose first two bytes are anything.
[[nodiscard]] CPacket PacketOf(std::span<const uint8_t> datagram);
/// A question for the status that nobody can tell from noise. Its first four bytes are the challenge.
[[nodiscard]] std::vector<uint8_t> MakeHiddenPing();
[[nodiscard]] CPacket MakePing(uint32_t challenge);
[[nodiscard]] CPacket MakeDescriptionRequest(uint32_t challenge);
