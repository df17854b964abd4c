/*
 * Keeps the limits of the kinds of search in one constant table and hands out a reference to the
 * row for a type.
 */
#include "kademlia/kademlia/SearchTypes.h"

#include <array>

#include "data/ProtocolNumbers.h"

namespace Kademlia {

const SearchKind& KindOf(SearchType type)
{
	using enum SearchKind::Purpose;
	// The value of a SearchType is the index of its row, so both must keep the same order.
	static constexpr std::array<SearchKind, 8> KINDS{{
	    {"NODE", FindsNodes, 11, 1, 120, 0},
	    {"NODECOMPLETE", FindsNodes, 11, 10, 60, 0},
	    {"FILE", Finds, 2, 300, 120, KADEMLIA2_SEARCH_SOURCE_REQ},
	    {"KEYWORD", Finds, 2, 300, 120, KADEMLIA2_SEARCH_KEY_REQ},
	    {"NOTES", Finds, 2, 50, 120, KADEMLIA2_SEARCH_NOTES_REQ},
	    {"STOREFILE", Publishes, 4, 10, 120, KADEMLIA2_PUBLISH_SOURCE_REQ},
	    {"STOREKEYWORD", Publishes, 4, 10, 120, KADEMLIA2_PUBLISH_KEY_REQ},
	    {"STORENOTES", Publishes, 4, 10, 120, KADEMLIA2_PUBLISH_NOTES_REQ},
	}};
	// A value beyond the table throws.
	return KINDS.at(static_cast<std::size_t>(type));
}

} // namespace Kademlia
