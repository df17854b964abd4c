#pragma once

#include <cstdint>

namespace Kademlia {

/// What a search looks for, or publishes.
enum class SearchType : uint8_t {
	Node,         ///< somebody near to an id
	NodeComplete, ///< all who are near to it
	File,         ///< sources of a file
	Keyword,
	Notes,
	StoreFile, ///< ourselves as a source of a file
	StoreKeyword,
	StoreNotes,
};

/// How such a search goes.
struct SearchKind {
	enum Purpose : uint8_t { FindsNodes, Finds, Publishes };

	const char* name;
	Purpose purpose;
	uint8_t contacts;  ///< that each node on the way may name
	uint32_t answers;  ///< that are enough
	uint32_t patience; ///< seconds that a node may take to answer
	uint8_t request;   ///< what the nodes near to the target are asked; 0 for nothing
};

[[nodiscard]] const SearchKind& KindOf(SearchType type);

} // namespace Kademlia
