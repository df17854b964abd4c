#pragma once

#include <cstdint>
#include <vector>

#include <wx/string.h>

#include "data/KadNote.h"
#include "data/MD4Hash.h"
#include "data/TagList.h"
#include "libs/common/Path.h"

/// What shared files, downloads and search results have in common: hash, name and size, the user's opinion
/// and that of others, and tags for everything else.
class CAbstractFile {
public:
	virtual ~CAbstractFile() = default;

	/// Empty until it is known.
	[[nodiscard]] const CMD4Hash& GetFileHash() const { return m_fileHash; }
	void SetFileHash(const CMD4Hash& hash) { m_fileHash = hash; }
	[[nodiscard]] const CPath& GetFileName() const { return m_name; }
	virtual void SetFileName(const CPath& name) { m_name = name; }
	[[nodiscard]] uint64_t GetFileSize() const { return m_size; }
	virtual void SetFileSize(uint64_t size) { m_size = size; }

	[[nodiscard]] virtual const wxString& GetFileComment() const { return m_comment; }
	/// 1 to 5, 0 for none.
	[[nodiscard]] virtual uint8_t GetFileRating() const { return m_ownRating; }

	/// The latest first.
	[[nodiscard]] const std::vector<KadNote>& GetNotes() const { return m_notes; }
	/// False when it takes the place of an older one of the same author.
	bool AddNote(KadNote note);

	[[nodiscard]] const TagList& GetTags() const { return m_tags; }
	/// The first such tag, or EmptyTag.
	[[nodiscard]] const CTag& GetTag(uint8_t name) const { return m_tags.Find(name); }
	[[nodiscard]] const CTag& GetTag(uint8_t name, TagType type) const;
	/// The first integer of that name; 0, or false, when there is none.
	[[nodiscard]] uint64_t GetIntTagValue(uint8_t name) const;
	[[nodiscard]] bool GetIntTagValue(uint8_t name, uint64_t& value) const;
	/// The first text of that name, or an empty one.
	[[nodiscard]] const wxString& GetStrTagValue(uint8_t name) const;
	/// Takes the place of a tag with the same name and type.
	void AddTagUnique(CTag tag);

protected:
	CAbstractFile() = default;
	CAbstractFile(const CAbstractFile&) = default;
	CAbstractFile& operator=(const CAbstractFile&) = default;

	mutable wxString m_comment;
	mutable uint8_t m_ownRating = 0;
	TagList m_tags;

private:
	std::vector<KadNote> m_notes;
	CMD4Hash m_fileHash;
	CPath m_name;
	uint64_t m_size = 0;
};
