/*
 * Turns the payloads of server packets into plain structures, and our login data into a packet.
 * The readers take fields in wire order from the current position and change nothing but that
 * position, so a caller can apply the result once the whole packet has been understood. HasMore
 * tells whether a field that may be missing is there; a missing one keeps the default of its
 * structure.
 */
#include "daemon/servers/ServerPackets.h"

#include <algorithm>

#include "daemon/servers/Server.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "data/TagList.h"
#include "libs/common/Bytes.h"
#include "libs/common/Exceptions.h"
#include "libs/common/StringFunctions.h"
#include "libs/common/TextEncoding.h"

namespace {

bool HasMore(const CMemFile& payload, std::size_t size)
{
	return payload.GetAvailable() >= static_cast<int64_t>(size);
}

} // namespace

LoginAnswer ReadLoginAnswer(CMemFile& payload)
{
	if (!HasMore(payload, 4)) {
		throw CInvalidPacket("Corrupt or invalid loginanswer from server received");
	}
	LoginAnswer answer;
	answer.clientId = payload.ReadUInt32();
	// Each optional part lies behind the one before it, so the tests must stay in this order. A
	// shorter answer just ends early.
	if (HasMore(payload, 4)) {
		answer.tcpFlags = payload.ReadUInt32();
	}
	if (HasMore(payload, CI2PAddress::RAW_SIZE)) {
		answer.serverDest = payload.ReadAddress();
	}
	// The port can only be reached through the address before it, so both must be there.
	if (HasMore(payload, CI2PAddress::RAW_SIZE + 4)) {
		(void)payload.ReadAddress(); // our own, as the server sees it
		// The port takes 32 bits on the wire, of which the low 16 are kept: 0x00011235 gives
		// 0x1235.
		answer.obfuscationPortTCP = static_cast<uint16_t>(payload.ReadUInt32());
	}
	return answer;
}

std::vector<CI2PAddress> ReadServerAddresses(CMemFile& payload)
{
	// The count is one byte, so no more than 255 entries are set up before the addresses are read.
	std::vector<CI2PAddress> servers(payload.ReadUInt8());
	std::ranges::generate(servers, [&] { return payload.ReadAddress(); });
	return servers;
}

ServerCounts ReadServerCounts(CMemFile& payload)
{
	if (!HasMore(payload, 8)) {
		throw CInvalidPacket("Invalid server status packet");
	}
	const uint32_t users = payload.ReadUInt32();
	return {users, payload.ReadUInt32()};
}

NamedSource ReadCallbackRequest(CMemFile& payload)
{
	NamedSource peer;
	peer.dest = payload.ReadAddress();
	(void)payload.ReadUInt16(); // a port, which means nothing here
	// Options and hash come as a pair. A tail too short for both is ignored and leaves the
	// defaults.
	if (HasMore(payload, 1 + MD4HASH_LENGTH)) {
		peer.connectOptions = payload.ReadUInt8();
		peer.userHash = payload.ReadHash();
	}
	return peer;
}

std::vector<wxString> ReadServerMessage(std::span<const uint8_t> payload)
{
	constexpr std::size_t MAX_LINES = 1000;
	constexpr std::size_t MAX_LENGTH = 1000;
	constexpr std::size_t MAX_TEXT = 250'000; // more would hold up the window for seconds
	// Skips the 16-bit length in front, which isn't needed. The minimum keeps subspan within a
	// payload of less than two bytes.
	std::string_view text = AsCharacters(payload.subspan(std::min<std::size_t>(2, payload.size())));
	text = text.substr(0, std::min(text.find('\0'), MAX_TEXT));
	std::vector<wxString> lines;
	while (!text.empty() && lines.size() < MAX_LINES) {
		const std::string_view line = text.substr(0, text.find_first_of("\r\n"));
		const wxString whole = OneLine(TextOfBytes(line));
		// A line of 2500 characters becomes pieces of 1000, 1000 and 500. An empty line, as
		// between \r and \n, adds none.
		for (std::size_t i = 0; i < whole.length() && lines.size() < MAX_LINES; i += MAX_LENGTH) {
			lines.push_back(whole.Mid(i, MAX_LENGTH));
		}
		// Also removes the line break. The last line may have none, and then size + 1 would reach
		// past the end.
		text.remove_prefix(std::min(line.size() + 1, text.size()));
	}
	return lines;
}

wxString FindDynIP(const wxString& line)
{
	const wxString mark = "[zqDynIP: ";
	const std::size_t start = line.find(mark);
	const std::size_t end = line.find(']');
	if (start == line.npos || end == line.npos || end < start) {
		return {};
	}
	// The mark contains no bracket that closes, so end lies behind the whole mark and the length
	// can't wrap. In "Hi [zqDynIP: a.b]" start is 3 and end 16, which leaves 3 characters.
	return line.substr(start + mark.length(), end - start - mark.length()).Strip();
}

ServerDescription ReadServerIdent(CMemFile& payload, bool isUnicode)
{
	constexpr uint32_t FARM_MARK = 0x2A2A2A2A;
	const bool isFarm = payload.ReadUInt32() == FARM_MARK;
	payload.Seek(MD4HASH_LENGTH - 4 + 4 + 2, wxFromCurrent); // the rest of its hash, and an address
	ServerDescription ident = ReadServerDescription(payload, isUnicode);
	// Set last, because the reader of the tags returns a fresh description that knows nothing of
	// farms.
	ident.isFarm = isFarm;
	return ident;
}

ServerDescription ReadServerDescription(CMemFile& payload, bool isUnicode)
{
	ServerDescription description;
	for (uint32_t count = payload.ReadUInt32(); count > 0; --count) {
		const CTag tag = payload.ReadTag(isUnicode);
		switch (tag.GetNameId()) {
		case ST_SERVERNAME:
			description.name = tag.GetStr();
			break;
		case ST_DESCRIPTION:
			description.description = tag.GetStr();
			break;
		case ST_DYNIP:
			description.dynIP = tag.GetStr();
			break;
		case ST_VERSION:
			description.version = ReadServerVersion(tag);
			break;
		// The tag has been read already, so an unknown one is passed over and the next begins at
		// the right place.
		default:
			break;
		}
	}
	return description;
}

FoundSources ReadFoundSources(CMemFile& payload, bool hasConnectOptions)
{
	FoundSources found;
	found.file = payload.ReadHash();
	found.sources.resize(payload.ReadUInt8());
	for (NamedSource& source : found.sources) {
		source.dest = payload.ReadAddress();
		if (hasConnectOptions) {
			source.connectOptions = payload.ReadUInt8();
			// The hash is only on the wire when this bit is set. Reading it regardless would shift
			// all sources behind it.
			if ((source.connectOptions & ObfuscationOptions::HAS_USER_HASH) != 0) {
				source.userHash = payload.ReadHash();
			}
		}
	}
	return found;
}

CPacket MakeLoginRequest(const LoginRequest& request)
{
	constexpr uint32_t PROTOCOL_VERSION = 0x3C;
	constexpr uint32_t PROGRAM_VERSION = 0x07040C80;
	constexpr uint32_t FLAGS = 0x11D; // compression, an auxiliary port, new tags, Unicode, large files
	CMemFile payload;
	payload.WriteHash(request.userHash);
	payload.WriteAddress(request.ownDest);
	// The highest bit of FLAGS is bit 8, so the options shifted by 9 can't touch them: an options
	// byte of 3 gives 0x600, together 0x71D.
	TagList{
	    CTagString(CT_NAME, request.nick),
	    CTagInt64(CT_VERSION, PROTOCOL_VERSION),
	    CTagInt64(CT_SERVER_FLAGS, FLAGS | request.obfuscation.ToByte() << 9U),
	    CTagInt64(CT_PELDA_VERSION, PROGRAM_VERSION),
	}
	    .WriteTo(payload);
	return CPacket(payload, OP_EDONKEYPROT, OP_LOGINREQUEST);
}
