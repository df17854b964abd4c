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
	// Its value; 0, empty or not valid when there is none or it is of another kind.
	[[nodiscard]] uint64_t GetInt(uint8_t name) const;
	[[nodiscard]] wxString GetStr(uint8_t name) const;
	[[nodiscard]] CI2PAddress GetAddress(uint8_t name) const;
};
