#pragma once

#include <string>
#include <string_view>

#include "daemon/transfers/messages/Hello.h"
#include "data/MemFile.h"
#include "data/Packet.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Bytes.h"
#include "support/SamClient.h"

// What a peer says who is no daemon.

[[nodiscard]] inline std::string BytesOf(CPacket packet)
{
	return std::string(AsCharacters(packet.GetPacket()));
}

[[nodiscard]] inline std::string MakeHello()
{
	CMD4Hash userHash;
	userHash[0] = 9;
	CMemFile out;
	WriteHello(out, {.userHash = userHash, .nick = "Stranger", .udpDest = {}});
	return BytesOf(CPacket(out, OP_EDONKEYPROT, OP_HELLO));
}

/// The kind of the next message that is one of these; 0 when the stream ends first.
inline uint8_t WaitForOne(SamClient& stream, std::string_view opcodes)
{
	for (;;) {
		const std::string header = stream.Read(CPacket::HEADER_SIZE);
		if (header.size() < CPacket::HEADER_SIZE) {
			return 0;
		}
		CMemFile in(AsBytes(header));
		(void)in.ReadUInt8();
		(void)stream.Read(in.ReadUInt32() - 1);
		if (opcodes.find(header.back()) != std::string_view::npos) {
			return static_cast<uint8_t>(header.back());
		}
	}
}
