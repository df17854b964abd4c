/*
 * Derives from a file's name and hash what lists show and sort by, so that sorting can compare
 * numbers instead of texts.
 */
#include "gui/mirror/MirroredFile.h"

#include <array>

void MirroredFile::SetName(const wxString& newName)
{
	name = newName;
	type = GetFileType(CPath(name));
	typeIndex = static_cast<uint8_t>(GetFileTypeIndex(CPath(name)));
}

wxString MirroredFile::GetTypeText() const
{
	return GetFileTypeDescriptionByIndex(typeIndex, true);
}

unsigned MirroredFile::GetTypeRank() const
{
	constexpr unsigned TYPES = 8;
	// Worked out once, at the first call. A rank counts the texts that sort before: Audio, Video,
	// Archive would get 1, 2, 0.
	static const std::array<unsigned, TYPES> RANKS = [] {
		std::array<unsigned, TYPES> ranks{};
		for (unsigned index = 0; index < TYPES; ++index) {
			for (unsigned other = 0; other < TYPES; ++other) {
				const int order = GetFileTypeDescriptionByIndex(other, true)
				                      .CmpNoCase(GetFileTypeDescriptionByIndex(index, true));
				ranks.at(index) += order < 0 ? 1 : 0;
			}
		}
		return ranks;
	}();
	return RANKS.at(typeIndex);
}

uint64_t MirroredFile::GetHashStart() const
{
	uint64_t start = 0;
	for (unsigned i = 0; i < sizeof(start); ++i) {
		// The first byte ends up highest, so the numbers sort as the bytes do.
		start = start << 8 | hash[i];
	}
	return start;
}
