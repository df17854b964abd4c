#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include <wx/string.h>

#include "data/MD4Hash.h"
#include "kademlia/kademlia/SearchTypes.h"
#include "kademlia/utils/UInt128.h"

namespace Kademlia {

class CSearchUser;

/// Owns all running searches. There is one at most for each target. The user of a search outlives it, or stops
/// it. Main thread only.
class CSearchManager {
public:
	/// Looks for the sources or the notes of a file, or publishes them.
	/// @return the id of the search; nothing while there is one for the same target
	std::optional<uint32_t> PrepareLookup(SearchType type, const CUInt128& target, CSearchUser& user);
	/// Publishes files under a keyword that all their names have.
	/// @return nothing while there is a search for it, or when the nodes there want a rest
	std::optional<uint32_t> PublishKeyword(
	    const CUInt128& keyword, std::vector<CMD4Hash> files, CSearchUser& user);
	/// Looks for files. Throws CInvalidParamsEx with a text for the user when the words can't be searched for.
	/// @param conditions in their packed form
	uint32_t PrepareFindKeywords(
	    const wxString& text, std::span<const uint8_t> conditions, CSearchUser& user);
	/// Ends the search at once and tells nobody.
	void StopSearch(uint32_t search);

	/// How many searches of a kind are running.
	[[nodiscard]] std::size_t GetCount(SearchType type) const;
};

} // namespace Kademlia
