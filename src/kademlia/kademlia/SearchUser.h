#pragma once

#include <cstdint>

#include <wx/string.h>

#include "data/MD4Hash.h"
#include "data/TagList.h"
#include "libs/i2p/I2PAddress.h"

class CKnownFile;

namespace Kademlia {

/// A file that a keyword has found.
struct FoundFile {
	CMD4Hash hash;
	wxString name;
	uint64_t size = 0;
	wxString type;
	uint32_t publishInfo = 0;
	TagList tags; ///< all others
};

/// Somebody who has a file.
struct FoundSource {
	CMD4Hash userHash;
	uint8_t type = 0;
	CI2PAddress streamDest;
	CI2PAddress datagramDest;
	CI2PAddress serverDest;
	uint8_t connectOptions = 0;
};

/// Whoever has started searches hears of them here, by the id of the search. Results that he takes count.
class CSearchUser {
public:
	virtual ~CSearchUser() = default;

	virtual bool OnFile(uint32_t /*search*/, const FoundFile& /*file*/) { return false; }
	virtual bool OnSource(uint32_t /*search*/, const FoundSource& /*source*/) { return false; }
	/// @param answers how many nodes have answered, or stored what was published
	virtual void OnEnd(uint32_t /*search*/, uint32_t /*answers*/) {}
	/// The file that a search is about, shared or still downloading, or null when it is gone: the search ends
	/// then.
	[[nodiscard]] virtual CKnownFile* FindFile(const CMD4Hash& /*hash*/) { return nullptr; }
};

} // namespace Kademlia
