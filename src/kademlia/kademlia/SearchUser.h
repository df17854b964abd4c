#pragma once

#include <cstdint>

#include <wx/string.h>

#include "data/NamedSource.h"
#include "data/TagList.h"

class CKnownFile;

namespace Kademlia {

/// A file that a keyword has found. Its tags have a name and a size.
struct FoundFile {
	CMD4Hash hash;
	TagList tags;
	CI2PAddress node; ///< that says so; of several names of a file it begins with the one that most give it
};

/// Whoever has started searches hears of them here, by the id of the search. Results that he takes count.
class CSearchUser {
public:
	virtual ~CSearchUser() = default;

	virtual bool OnFile(uint32_t /*search*/, FoundFile /*file*/) { return false; }
	/// Somebody who has the file and can be called.
	virtual bool OnSource(uint32_t /*search*/, const NamedSource& /*source*/) { return false; }
	/// Another node has stored what this search publishes.
	virtual void OnStored(uint32_t /*search*/) {}
	/// @param answers how many nodes have answered, or stored what was published
	virtual void OnEnd(uint32_t /*search*/, uint32_t /*answers*/) {}
	/// The file that a search is about, shared or still downloading, or null when it is gone: the search ends
	/// then.
	[[nodiscard]] virtual CKnownFile* FindFile(const CMD4Hash& /*hash*/) { return nullptr; }
};

} // namespace Kademlia
