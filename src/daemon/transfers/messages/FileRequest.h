#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "daemon/transfers/messages/PartStatus.h"
#include "data/MD4Hash.h"

class CFileDataIO;
class CMemFile;
class CPacket;

/// Many messages name a file and say no more.
[[nodiscard]] CPacket AboutFile(const CMD4Hash& file, uint8_t protocol, uint8_t opcode);
/// Throws CInvalidPacket with the complaint when such a message has another size.
[[nodiscard]] CMD4Hash ReadOnlyHash(CMemFile& in, const char* complaint);

/// What a downloader tells of his own copy of the file. How much of it travels depends on the version of such
/// requests that both sides know.
struct OwnCopy {
	static constexpr uint8_t VERSION = 2; ///< ours

	std::optional<PartStatus> parts;         ///< from version 1 on
	std::optional<uint16_t> completeSources; ///< from version 2 on: how many have all of it
};

/// @param version that the peer has announced
[[nodiscard]] OwnCopy ReadOwnCopy(CFileDataIO& in, uint8_t version);
void WriteOwnCopy(CFileDataIO& out, const OwnCopy& copy, uint8_t version);

/// Asks for others who have the file.
struct SourceQuestion {
	// How often a peer answers it for the same file.
	static constexpr std::chrono::minutes PAUSE{160};
	static constexpr std::chrono::minutes PAUSE_OF_RARE_FILES{40};
	static constexpr std::size_t FEW_SOURCES = 50;                ///< a file with no more is rare
	static constexpr std::chrono::milliseconds TOLERANCE{22'050}; ///< for his clock and the way to him

	uint8_t version = 0; ///< 0 in the first form of such questions
	uint16_t options = 0;
};

/// Several questions about one file in one packet, each at most once.
struct FileRequest {
	CMD4Hash file;
	uint64_t size = 0; ///< that the file must have; 0 for any
	std::optional<OwnCopy> name;
	bool wantsStatus = false;
	std::optional<SourceQuestion> sources;
	bool wantsAICHHash = false;
};

/// @param hasSize the size travels as well
[[nodiscard]] FileRequest ReadFileRequest(CFileDataIO& in, bool hasSize, uint8_t version);
void WriteFileRequest(CFileDataIO& out, const FileRequest& request, bool hasSize, uint8_t version);
