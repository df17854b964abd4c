#pragma once

#include <cstdint>

#include <wx/string.h>

#include "data/MD4Hash.h"
#include "data/TagList.h"
#include "libs/i2p/I2PAddress.h"

class CKnownFile;

namespace Kademlia {

/// A file that a keyword has found. Its tags have a name and a size.
struct FoundFile {
	CMD4Hash hash;
	TagList tags;
	CI2PAddress node; ///< that says so; of several names of a file it begins with the one that most give it
};

/// Somebody who has a file and can be called.
struct FoundSource {
	CMD4Hash userHash;
	CI2PAddress streamDest;
	CI2PAddress datagramDest;
	uint8_t connectOptions = 0;
};

/// Whoever has started searches hears of them here, by the id of the search. Results that he takes count.
class CSearchUser {
public:
	virtual ~CSearchUser() = default;

	virtual bool OnFile(uint32_t /*search*/, FoundFile /*file*/) { return false; }
	virtual bool OnSource(uint32_t /*search*/, const FoundSource& /*source*/) { return false; }
	/// Another node has stored what this search publishes.
	virtual void OnStored(uint32_t /*search*/) {}
	/// @param answers how many nodes have answered, or stored what was published
	virtual void OnEnd(uint32_t /*search*/, uint32_t /*answers*/) {}
	/// The file that a search is about, shared or still downloading, or null when it is gone: the search ends
	/// then.
	[[nodiscard]] virtual CKnownFile* FindFile(const CMD4Hash& /*hash*/) { return nullptr; }
};

} // namespace Kademlia
