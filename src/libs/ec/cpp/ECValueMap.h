#pragma once

#include <cstdint>
#include <vector>

#include "libs/ec/cpp/ECBytes.h"

class CECTag;

/// What one peer knows already about one object: the last tag of each name that was sent to it.
class CECValueMap {
public:
	/// True, and remembered, when the peer doesn't have this tag yet.
	[[nodiscard]] bool Update(const CECTag& tag);

private:
	struct Entry {
		/// Of a tag with children: all of it as it is sent. A number stands for what is long.
		[[no_unique_address]] CECBytes value;
		uint16_t name = 0;
		uint8_t type = 0;
		bool hasChildren = false;

		friend bool operator==(const Entry&, const Entry&) = default;
	};

	std::vector<Entry> m_entries; // by name
};
