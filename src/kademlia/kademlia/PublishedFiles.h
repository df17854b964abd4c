#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "kademlia/kademlia/Entry.h"

namespace Kademlia {

/// What a publisher learns: whether his entry was taken, and how full the place is, in percent.
struct StoreAnswer {
	bool isStored = false;
	uint8_t load = 0;
};

/// What others say of files: that they have them, or what they think of them. Each publisher has one place
/// for each file, and so has each source and each author.
class CPublishedFiles {
public:
	enum class Kind { Sources, Notes };
	/// The entries of a file, the latest last.
	struct File {
		struct Place {
			uint32_t publisher = 0; ///< hash codes: most entries differ in them
			uint32_t subject = 0;
			std::unique_ptr<CSourceEntry> entry;
		};
		std::vector<Place> places;
		uint32_t flagged = 0; ///< sources that say that they have all of it
	};

	/// @param maxForFile then a new entry takes the place of the oldest
	/// @param maxTotal then only known publishers can publish again
	/// @param maxBytes of memory; the same
	CPublishedFiles(Kind kind, std::size_t maxForFile, std::size_t maxTotal, std::size_t maxBytes)
	    : m_kind(kind), m_maxForFile(maxForFile), m_maxTotal(maxTotal), m_maxBytes(maxBytes)
	{
	}

	enum class Age { Latest, Oldest };
	StoreAnswer Add(const CUInt128& file, CSourceEntry entry, Age age = Age::Latest);
	/// Null when there is no entry.
	[[nodiscard]] const File* Find(const CUInt128& file) const;
	/// Drops what has expired. The number of dropped entries.
	std::size_t Clean(uint32_t now);

	[[nodiscard]] std::size_t GetCount() const { return m_count; }
	[[nodiscard]] const std::map<CUInt128, File>& GetFiles() const { return m_files; }

private:
	[[nodiscard]] uint32_t GetSubject(const CSourceEntry& entry) const;
	[[nodiscard]] bool IsSame(const File::Place& a, const File::Place& b) const;
	template <typename Condition>
	std::size_t Erase(File& file, Condition condition);

	Kind m_kind;
	std::size_t m_maxForFile;
	std::size_t m_maxTotal;
	std::size_t m_maxBytes;
	std::map<CUInt128, File> m_files;
	std::size_t m_count = 0;
	std::size_t m_bytes = 0;
};

} // namespace Kademlia
