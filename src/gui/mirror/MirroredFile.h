#pragma once

#include <cstdint>

#include <wx/string.h>

#include "app/LinkBuilder.h"
#include "data/FileTypes.h"
#include "data/MD4Hash.h"

/// What the daemon tells of every file, also of one that a search has found.
struct MirroredFile {
	uint32_t id = 0; ///< the daemon's number for it, under which the mirror has it
	CMD4Hash hash;
	wxString name;
	// Both are looked up only once for each name.
	FileType type = FILETYPE_ANY;
	uint8_t typeIndex = 0; ///< as GetFileTypeIndex tells it
	uint64_t size = 0;

	void SetName(const wxString& newName);
	[[nodiscard]] wxString GetTypeText() const;
	// Long lists are sorted by these: in the order of the texts, and of the hashes.
	[[nodiscard]] unsigned GetTypeRank() const;
	[[nodiscard]] uint64_t GetHashStart() const;

	/// For CreateED2kLink and its like.
	[[nodiscard]] LinkedFile GetLinked() const { return {.name = CPath(name), .size = size, .hash = hash}; }
};
