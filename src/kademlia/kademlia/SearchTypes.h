#pragma once

#include <cstdint>

namespace Kademlia {

/// What a search looks for, or publishes.
enum class SearchType : uint32_t {
	Node = 1,
	NodeComplete = 2,
	File = 4, ///< sources of a file
	Keyword = 8,
	Notes = 16,
	StoreFile = 32, ///< ourselves as a source of a file
	StoreKeyword = 64,
	StoreNotes = 128,
};

} // namespace Kademlia
