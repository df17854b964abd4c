#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <vector>

#include <wx/string.h>

#include "kademlia/kademlia/IndexCounts.h"
#include "kademlia/kademlia/Publications.h"

class CMemFile;

namespace Kademlia {

struct SSearchTerm;

/// What a publisher learns: whether his entry was taken, and how full the keyword or file is for him, in
/// percent.
struct StoreAnswer {
	bool isStored = false;
	uint8_t load = 0;
};

/// What other nodes have published here, since our id is near to that of a keyword or a file. Times are
/// seconds since 1970.
class CIndexed {
public:
	// Publishers come again before that.
	static constexpr uint32_t KEYWORD_LIFETIME = 24 * 3600;
	static constexpr uint32_t SOURCE_LIFETIME = 5 * 3600;
	static constexpr uint32_t NOTE_LIFETIME = 24 * 3600;
	/// For how long we leave a keyword alone that is quite full.
	static constexpr uint32_t MAX_REST = 7 * 24 * 3600;

	StoreAnswer AddKeyword(const CUInt128& keyword, CEntry entry, uint32_t now);
	StoreAnswer AddSources(const CUInt128& file, CEntry entry, uint32_t now);
	StoreAnswer AddNotes(const CUInt128& file, CEntry entry);
	[[nodiscard]] uint32_t GetSourceCount(const CUInt128& file) const;
	/// How many of them say that they have the whole file.
	[[nodiscard]] uint32_t CountFlaggedSourceEntries(const CUInt128& file) const;

	/// Of a file, that one node names to one asker. Strangers may have given it hundreds that don't exist, or
	/// a liar may have twenty nodes next to the file, and a download has room for only so many: those that
	/// other nodes name need some, too.
	static constexpr uint32_t MAX_NAMED_SOURCES = 20;
	static constexpr uint32_t MAX_FOUND_FILES = 300; ///< in one answer
	/// Valid until something changes.
	using Results = std::vector<const CEntry*>;
	/// All publishers have their turn, one file after the other. Other names of a file come after all files.
	/// @param condition null for all files
	/// @param start how many were sent already
	/// @param hasTime false when the search has to end: others wait
	[[nodiscard]] Results GetKeywordResults(const CUInt128& keyword, const SSearchTerm* condition,
	    std::size_t start, const std::function<bool()>& hasTime) const;
	/// The latest first. Of more than MAX_NAMED_SOURCES chance chooses some: whoever publishes again and
	/// again hides no others, and not everybody calls the same ones.
	/// @param fileSize 0 for any
	[[nodiscard]] Results GetSourceResults(const CUInt128& file, std::size_t start, uint64_t fileSize) const;
	[[nodiscard]] Results GetNoteResults(const CUInt128& file, uint64_t fileSize) const;

	/// The nodes near to a keyword want no more of it before that time.
	void AddLoad(const CUInt128& keyword, uint32_t until) { m_Load_map.try_emplace(keyword, until); }
	/// Whether we may publish something under the keyword.
	[[nodiscard]] bool SendStoreRequest(const CUInt128& keyword, uint32_t now);

	/// Drops what has expired, at most every 30 minutes.
	void Clean(uint32_t now);
	[[nodiscard]] IndexCounts GetCounts() const;

	/// What was written before. A damaged file costs only what stands behind the damage.
	/// @param configDir ends with a separator
	/// @param ownId a node with another id has other neighbours: it begins without keywords
	void ReadFiles(const wxString& configDir, const CUInt128& ownId, uint32_t now);
	/// Writes the index as it is now, on any thread. False when a disk refused some of it. Notes are not
	/// kept.
	[[nodiscard]] std::function<bool()> PrepareFiles(
	    const wxString& configDir, const CUInt128& ownId, uint32_t now) const;

private:
	void ReadLoadFile(CMemFile& file, uint32_t now);
	/// False when it was kept under another id.
	[[nodiscard]] bool ReadKeywordFile(CMemFile& file, const CUInt128& ownId, uint32_t now);
	void ReadSourceFile(CMemFile& file, uint32_t now);
	void WriteLoadFile(CMemFile& file, uint32_t now) const;
	void WriteKeywordFile(CMemFile& file, const CUInt128& ownId, uint32_t now) const;
	void WriteSourceFile(CMemFile& file, uint32_t now) const;

	static constexpr uint32_t CLEAN_INTERVAL = 30 * 60;
	static constexpr std::size_t MAX_DESCRIPTIONS = 100; ///< of a file under a keyword
	static constexpr std::size_t MAX_SOURCES = 1000;     ///< of a file
	static constexpr std::size_t MAX_NOTES = 150;        ///< on a file

	CPublications m_keywords{MAX_DESCRIPTIONS};
	CPublications m_sources{MAX_SOURCES};
	CPublications m_notes{MAX_NOTES};
	/// Decides which files are found when there is no time or room for all: nobody can give his files ids
	/// that hide others.
	const CUInt128 m_secret = GetRandomUint128();
	std::map<CUInt128, uint32_t> m_Load_map; ///< until when a keyword is to be left alone
	uint32_t m_nextClean = 0;
};

} // namespace Kademlia
