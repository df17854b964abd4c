/*
 * Turns the payloads of server datagrams into plain structs, and builds the questions that lead to
 * them. The readers take the fields in wire order and return them by value, so a throw halfway
 * changes nothing but the payload's position. The readers of search results and of sources share
 * one loop for datagrams with several answers. The challenge of a question comes back in the
 * answer, where a caller can compare it.
 */
#include "daemon/servers/ServerDatagrams.h"

#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/ByteOrder.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/RandomPool.h"

namespace {

/// Whether another answer of the same kind follows in the datagram.
bool HasAnother(CMemFile& payload, uint8_t opcode)
{
	// Two bytes or fewer can't hold a protocol, an opcode and an answer: they end the datagram
	// without a word in the log.
	if (payload.GetAvailable() <= 2) {
		return false;
	}
	const uint8_t protocol = payload.ReadUInt8();
	const bool hasAnother = payload.ReadUInt8() == opcode && protocol == OP_EDONKEYPROT;
	if (!hasAnother) {
		LOG_DEBUG(LogCategory::ServerUDP, opcode == OP_GLOBSEARCHRES
		                                      ? "Server search reply got additional bogus bytes."
		                                      : "Server sources reply got additional bogus bytes.");
	}
	return hasAnother;
}

/// What comes after a damaged answer is lost, but not what came before.
template <typename Answer>
std::vector<Answer> ReadAll(CMemFile& payload, uint8_t opcode, Answer (*read)(CMemFile&))
{
	// Read outside the try: when the first answer is damaged there is nothing to return yet, and
	// the exception goes to the caller.
	std::vector<Answer> answers{read(payload)};
	try {
		while (HasAnother(payload, opcode)) {
			answers.push_back(read(payload));
		}
	} catch (const CVarkException& error) {
		LOG_DEBUG(LogCategory::ServerUDP, "Invalid UDP packet encountered: " + error.what());
	}
	return answers;
}

CPacket MakeQuestion(uint8_t opcode, uint32_t challenge)
{
	CPacket packet(opcode, sizeof(challenge), OP_EDONKEYPROT);
	packet.CopyUInt32ToDataBuffer(challenge);
	return packet;
}

} // namespace

ServerStatus ReadServerStatus(CMemFile& payload)
{
	const uint64_t size = payload.GetLength();
	if (size < 12) {
		throw CInvalidPacket(CFormat("Invalid OP_GLOBSERVSTATRES packet (size=%u)") % size);
	}
	ServerStatus status{.challenge = payload.ReadUInt32()};
	status.users = payload.ReadUInt32();
	status.files = payload.ReadUInt32();
	// Each group is read only when the payload reaches its end. With 24 bytes all up to hardFiles
	// is read, and udpFlags and what follows stay 0.
	if (size >= 16) {
		status.maxUsers = payload.ReadUInt32();
	}
	if (size >= 24) {
		status.softFiles = payload.ReadUInt32();
		status.hardFiles = payload.ReadUInt32();
	}
	if (size >= 28) {
		status.udpFlags = payload.ReadUInt32();
	}
	if (size >= 32) {
		status.lowIdUsers = payload.ReadUInt32();
	}
	if (size >= 40) {
		status.obfuscationPortUDP = payload.ReadUInt16();
		status.obfuscationPortTCP = payload.ReadUInt16();
		status.serverKeyUDP = payload.ReadUInt32();
	}
	return status;
}

DescriptionAnswer ReadDescriptionAnswer(CMemFile& payload, bool isUnicode)
{
	// Only a look ahead: the same two bytes are either the mark of the newer form, and then part
	// of its challenge, or belong to the first string. Hence the rewind.
	const uint16_t length = payload.ReadUInt16();
	payload.Rewind();
	DescriptionAnswer answer;
	if (length == INV_SERV_DESC_LEN && payload.GetLength() >= 8) {
		answer.challenge = payload.ReadUInt32();
		answer.description = ReadServerDescription(payload, true);
	} else {
		answer.description.description = payload.ReadString(isUnicode);
		answer.description.name = payload.ReadString(isUnicode);
	}
	return answer;
}

std::vector<SearchRecord> ReadSearchRecords(CMemFile& payload)
{
	return ReadAll<SearchRecord>(
	    payload, OP_GLOBSEARCHRES, [](CMemFile& in) { return ReadSearchRecord(in); });
}

std::vector<FoundSources> ReadSourcesOfFiles(CMemFile& payload)
{
	return ReadAll<FoundSources>(
	    payload, OP_GLOBFOUNDSOURCES, [](CMemFile& in) { return ReadFoundSources(in, false); });
}

CPacket PacketOf(std::span<const uint8_t> datagram)
{
	// The datagram must hold a whole header: neither subspan nor the two indexes below check its
	// length.
	const std::span<const uint8_t> payload = datagram.subspan(CPacket::UDP_HEADER_SIZE);
	CPacket packet(datagram[1], static_cast<uint32_t>(payload.size()), datagram[0]);
	packet.CopyToDataBuffer(0, payload);
	return packet;
}

std::vector<uint8_t> MakeHiddenPing()
{
	std::vector<uint8_t> ping(4 + GetRandomUint8() % 16);
	// All 4 to 19 bytes are drawn again when the first would pass for the protocol of a plain
	// packet, or the challenge would be 0.
	do {
		FillRandom(ping);
	} while (ping[0] == OP_EDONKEYPROT || LoadLittleEndian<uint32_t>(ping.data()) == 0);
	return ping;
}

CPacket MakePing(uint32_t challenge)
{
	return MakeQuestion(OP_GLOBSERVSTATREQ, challenge);
}

CPacket MakeDescriptionRequest(uint32_t challenge)
{
	return MakeQuestion(OP_SERVER_DESC_REQ, challenge);
}
