#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <queue>
#include <unordered_map>
#include <utility>
#include <vector>

#include <wx/hashmap.h>
#include <wx/string.h>

#include "data/MD4Hash.h"

/// One word, and the files that have it in their names. Times are seconds since 1970.
class CPublishKeyword {
public:
	explicit CPublishKeyword(wxString keyword) : m_keyword(std::move(keyword)) {}

	[[nodiscard]] const wxString& GetKeyword() const { return m_keyword; }
	/// It is due at once. False for one that has the word already.
	bool AddReference(const CMD4Hash& file);
	void RemoveReference(const CMD4Hash& file) { m_aFiles.erase(file); }
	[[nodiscard]] std::size_t GetRefCount() const { return m_aFiles.size(); }

	/// Those that are due until then, in that order.
	/// @param count so many at most
	[[nodiscard]] std::vector<CMD4Hash> GetDueFiles(uint32_t time, std::size_t count);
	/// Those that still have the word are due then.
	void SetDue(const std::vector<CMD4Hash>& files, uint32_t time);
	/// When the first one is due.
	[[nodiscard]] uint32_t GetFirstDue();

	/// How long the word rests between two publications, in seconds: the more files have it, the more of them
	/// wait for the next one together.
	[[nodiscard]] uint32_t GetRest() const;

	uint32_t nextPublishTime = 0; ///< the word has a rest until then

private:
	using Due = std::pair<uint32_t, CMD4Hash>;

	void Enqueue(const CMD4Hash& file, uint32_t time);
	[[nodiscard]] bool IsOutdated(const Due& due) const;

	wxString m_keyword;
	std::map<CMD4Hash, uint32_t> m_aFiles; ///< with the time when each is due
	/// Whose turn it is: a whole collection may have the word. It also has times that hold no more.
	std::priority_queue<Due, std::vector<Due>, std::greater<>> m_queue;
};

/// The words under which files are to be published in Kad, and whose turn it is.
class CPublishKeywordList {
public:
	void AddKeyword(const wxString& keyword, const CMD4Hash& file, uint32_t now);
	/// It doesn't wait for its turn among thousands of others, until it is published.
	void Prefer(const wxString& keyword);
	/// The latest of these that is due; null when there is none.
	[[nodiscard]] CPublishKeyword* GetPreferred(uint32_t now) const;
	void OnPublished(const wxString& keyword) { std::erase(m_preferred, keyword); }
	/// A word without files is forgotten.
	void RemoveKeyword(const wxString& keyword, const CMD4Hash& file);
	/// Nobody has heard of these files: they are due then, and so is the word.
	void PublishAgain(const wxString& keyword, const std::vector<CMD4Hash>& files, uint32_t time);
	/// One after the other, again and again; null when there is none.
	[[nodiscard]] CPublishKeyword* GetNextKeyword();
	[[nodiscard]] std::size_t GetCount() const { return m_keywordList.size(); }

	uint32_t nextPublishTime = 0; ///< seconds since 1970; a change of the list makes it 0

private:
	using Keywords = std::list<CPublishKeyword>;

	Keywords m_keywordList;
	std::unordered_map<wxString, Keywords::iterator, wxStringHash> m_index;
	Keywords::iterator m_nextKeyword = m_keywordList.end();
	std::vector<wxString> m_preferred;
};
