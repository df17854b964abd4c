#pragma once

#include <vector>

#include "data/Tag.h"

/// The counted tags behind a record or in a packet.
class TagList : public std::vector<CTag> {
public:
	static constexpr std::size_t MAX_TAGS = 254;

	using std::vector<CTag>::vector;
	/// Reads a whole list.
	TagList(CFileDataIO& file, bool optUTF8);

	/// Throws CInvalidParamsEx, and writes nothing, when there are more than MAX_TAGS.
	void WriteTo(CFileDataIO& file) const;

	/// The first tag of that name, or EmptyTag.
	[[nodiscard]] const CTag& Find(uint8_t name) const;
};
