#pragma once

#include <cstddef>
#include <cstdint>
#include <list>
#include <set>
#include <unordered_map>
#include <vector>

#include <wx/hashmap.h>
#include <wx/string.h>

#include "data/MD4Hash.h"

/// One word, and the files that have it in their names.
class CPublishKeyword {
public:
	explicit CPublishKeyword(wxString keyword) : m_keyword(std::move(keyword)) {}

	[[nodiscard]] const wxString& GetKeyword() const { return m_keyword; }
	/// False for one that has it already.
	bool AddReference(const CMD4Hash& file) { return m_aFiles.insert(file).second; }
	void RemoveReference(const CMD4Hash& file) { m_aFiles.erase(file); }
	[[nodiscard]] std::size_t GetRefCount() const { return m_aFiles.size(); }

	/// All files, those first whose turn it is.
	[[nodiscard]] std::vector<CMD4Hash> GetFiles() const;
	/// The next publication begins with this file.
	void RotateReferences(const CMD4Hash& first) { m_first = first; }

	uint32_t nextPublishTime = 0; ///< seconds since 1970
	uint32_t roundStart = 0;      ///< the same; a word with many files needs several publications
	std::size_t filesLeft = 0;    ///< of the round

private:
	wxString m_keyword;
	std::set<CMD4Hash> m_aFiles;
	CMD4Hash m_first;
};

/// The words under which files are to be published in Kad, and whose turn it is.
class CPublishKeywordList {
public:
	/// @param again when a word that was published already is due for a further file
	void AddKeyword(const wxString& keyword, const CMD4Hash& file, uint32_t again);
	/// A word without files is forgotten.
	void RemoveKeyword(const wxString& keyword, const CMD4Hash& file);
	/// One after the other, again and again; null when there is none.
	[[nodiscard]] CPublishKeyword* GetNextKeyword();
	[[nodiscard]] std::size_t GetCount() const { return m_keywordList.size(); }

	uint32_t nextPublishTime = 0; ///< seconds since 1970; a change of the list makes it 0

private:
	using Keywords = std::list<CPublishKeyword>;

	Keywords m_keywordList;
	std::unordered_map<wxString, Keywords::iterator, wxStringHash> m_index;
	Keywords::iterator m_nextKeyword = m_keywordList.end();
};
