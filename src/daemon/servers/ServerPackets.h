#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include <wx/string.h>

#include "data/NamedSource.h"
#include "data/ObfuscationOptions.h"
#include "data/Packet.h"

class CMemFile;

// What servers send on their stream, read whole before anything changes. Each function throws when the
// payload is no such packet; only OP_FOUNDSOURCES and what datagrams share with it leave the reader behind
// what they have read.

/// OP_IDCHANGE: the server has taken us, unless the id is 0.
struct LoginAnswer {
	uint32_t clientId = 0;
	uint32_t tcpFlags = 0;           ///< see CServer::TCPFlag
	CI2PAddress serverDest;          ///< under which others know the server, when it tells that
	uint16_t obfuscationPortTCP = 0; ///< 0 when it doesn't tell
};
[[nodiscard]] LoginAnswer ReadLoginAnswer(CMemFile& payload);

/// OP_SERVERLIST
[[nodiscard]] std::vector<CI2PAddress> ReadServerAddresses(CMemFile& payload);

/// OP_SERVERSTATUS
struct ServerCounts {
	uint32_t users = 0;
	uint32_t files = 0;
};
[[nodiscard]] ServerCounts ReadServerCounts(CMemFile& payload);

/// OP_CALLBACKREQUESTED: a peer that can't be called wants us to call him.
[[nodiscard]] NamedSource ReadCallbackRequest(CMemFile& payload);

/// OP_SERVERMESSAGE: its first lines, without empty ones; an endless one becomes several.
[[nodiscard]] std::vector<wxString> ReadServerMessage(std::span<const uint8_t> payload);
/// The name that a server says it can be found by: "[zqDynIP: NAME]" anywhere in a line. Empty without one.
[[nodiscard]] wxString FindDynIP(const wxString& line);

/// OP_SERVERIDENT, and the answer to a question for it.
struct ServerDescription {
	bool isFarm = false;
	std::optional<wxString> name;
	std::optional<wxString> description;
	std::optional<wxString> dynIP;
	std::optional<wxString> version;
};
[[nodiscard]] ServerDescription ReadServerIdent(CMemFile& payload, bool isUnicode);
/// The tags behind their 32-bit count.
[[nodiscard]] ServerDescription ReadServerDescription(CMemFile& payload, bool isUnicode);

/// OP_FOUNDSOURCES and OP_FOUNDSOURCES_OBFUSCATED
struct FoundSources {
	CMD4Hash file;
	std::vector<NamedSource> sources;
};
[[nodiscard]] FoundSources ReadFoundSources(CMemFile& payload, bool hasConnectOptions);

/// What we say of ourselves when we log in.
struct LoginRequest {
	CMD4Hash userHash;
	CI2PAddress ownDest;
	wxString nick;
	ObfuscationOptions obfuscation;
};
[[nodiscard]] CPacket MakeLoginRequest(const LoginRequest& request);
