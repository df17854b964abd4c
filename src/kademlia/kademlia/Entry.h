#pragma once

#include <cstdint>
#include <string>

#include "data/TagList.h"
#include "kademlia/utils/UInt128.h"
#include "libs/i2p/I2PAddress.h"

class CMemFile;

namespace Kademlia {

struct SSearchTerm;

/// What one node has published here: a file that has a keyword in its name, somebody who has a file, or what
/// he thinks of it. Texts are UTF-8.
struct CEntry {
	static constexpr std::size_t MAX_NOTE = 255; ///< characters: no node stores a much longer text

	void SetName(std::string name);
	/// The name and the size get their own places. Throws CInvalidPacket when they are none.
	void TakeTags(TagList tags);
	/// Somebody who says that he has the whole file.
	[[nodiscard]] bool HasWholeFile() const;
	/// Of the file, as the publisher of a keyword says.
	[[nodiscard]] uint64_t GetSourceCount() const;
	[[nodiscard]] bool SearchTermsMatch(const SSearchTerm& term) const;

	/// All tags, with the name and the size among them.
	void WriteTagList(CMemFile& file) const;
	/// Whether it can be stored, and isn't much longer than it needs to be: it is sent to many.
	[[nodiscard]] bool IsWritable() const;
	/// About how many bytes it takes.
	[[nodiscard]] std::size_t GetMemoryUse() const;

	CI2PAddress m_udpdest;   ///< of the publisher
	CI2PAddress m_tcpdest;   ///< of somebody who has the file
	CUInt128 m_sourceID;     ///< of the file under a keyword, of the publisher under a file
	uint64_t m_size = 0;     ///< of the file; 0 when he hasn't told
	uint32_t m_lifetime = 0; ///< when it expires, in seconds since 1970
	std::string m_name;      ///< of the file
	std::string m_lowerName; ///< the same in small letters
	TagList m_taglist;       ///< all others

private:
	[[nodiscard]] bool HasTagString(const SSearchTerm& term) const;
	[[nodiscard]] bool CompareNumber(const SSearchTerm& term) const;
};

} // namespace Kademlia
