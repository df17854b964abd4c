#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include <wx/string.h>

#include "data/MD4Hash.h"

class CKnownFile;

/// The shared files in each order in which somebody goes through them. There may be hundreds of thousands, so
/// nobody looks at all of them for a few. Main thread only.
class CSharedFileIndex {
public:
	using Ids = std::vector<std::pair<uint32_t, CKnownFile*>>;

	/// The disk is looked through anew: files that aren't put here again have gone from there.
	void BeginLook() { ++m_look; }
	/// Also to be called when the directory or the id of a file has changed. It takes the place of another
	/// one with that hash.
	void Put(CKnownFile& file);
	void Remove(const CMD4Hash& hash);

	[[nodiscard]] std::size_t GetCount() const { return m_files.size(); }
	[[nodiscard]] uint64_t GetTotalSize() const { return m_totalSize; }
	/// Null when there is none.
	[[nodiscard]] CKnownFile* Find(const CMD4Hash& hash) const;
	/// Whether it was put here since the last look began.
	[[nodiscard]] bool IsFromThisLook(const CKnownFile& file) const;

	/// The next ones in the order of their hashes; fewer at the end.
	[[nodiscard]] std::vector<CKnownFile*> GetFilesAfter(const CMD4Hash& hash, std::size_t count) const;
	/// In the same order.
	/// @param path without a separator at its end
	[[nodiscard]] std::vector<CKnownFile*> GetFilesIn(const wxString& path, std::size_t count) const;
	/// All, in the order of their remote-control ids.
	[[nodiscard]] const Ids& GetByIds();

private:
	using Directories = std::map<wxString, std::set<CMD4Hash>>;
	struct Place {
		CKnownFile* file = nullptr;
		uint32_t id = 0;
		uint32_t look = 0;
		uint64_t size = 0;
		Directories::iterator directory;
	};

	void Leave(const CMD4Hash& hash, const Place& place);
	void NoteId(uint32_t id, CKnownFile* file);
	void MergeIds();

	uint32_t m_look = 0; ///< number of the present or last one
	std::map<CMD4Hash, Place> m_files;
	Directories m_directories;
	Ids m_byId; ///< before what follows
	Ids m_news; ///< null for one that has gone; of several for one id the last holds
	uint64_t m_totalSize = 0;
};
