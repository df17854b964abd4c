#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include <wx/string.h>

#include "daemon/transfers/messages/PartStatus.h"
#include "data/AICHHash.h"
#include "data/MD4Hash.h"

class CFileDataIO;

/// The answers to a FileRequest, as far as there are any. The sources travel by themselves.
struct FileAnswer {
	CMD4Hash file;
	std::optional<wxString> name;
	std::optional<PartStatus> status;
	std::optional<CAICHHash> aichHash;
};

/// The name that a peer gives a file: one line, and not longer than names of files are.
[[nodiscard]] wxString ReadFileName(CFileDataIO& in, bool isUnicode);

/// @param isUnicode the peer writes and reads UTF-8
[[nodiscard]] FileAnswer ReadFileAnswer(CFileDataIO& in, bool isUnicode);
void WriteFileAnswer(CFileDataIO& out, const FileAnswer& answer, bool isUnicode);

/// The hashes of all parts.
struct HashSet {
	CMD4Hash file;
	std::vector<CMD4Hash> parts;
};

/// Throws CInvalidPacket when the payload holds more or fewer hashes than it says.
[[nodiscard]] HashSet ReadHashSet(CFileDataIO& in);
void WriteHashSet(CFileDataIO& out, const HashSet& hashes);

/// What somebody thinks of a file.
struct FileOpinion {
	static constexpr std::size_t MAX_COMMENT = 50; ///< characters

	uint8_t rating = 0; ///< 1 to 5, 0 for none
	wxString comment;
};

/// A rating that doesn't exist is none.
[[nodiscard]] FileOpinion ReadFileOpinion(CFileDataIO& in, bool isUnicode);
void WriteFileOpinion(CFileDataIO& out, const FileOpinion& opinion, bool isUnicode);
