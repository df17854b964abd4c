/*
 * Keeps the files of each word with their due times, and chooses which word comes next. In a word,
 * the map has the valid times, while the queue only orders them and may hold stale entries, which
 * are dropped when they reach the top. The words live in a list, and an index holds iterators into
 * it, so both have to change together.
 */
#include "daemon/transfers/uploads/PublishKeywordList.h"

#include <algorithm>
#include <ranges>

bool CPublishKeyword::AddReference(const CMD4Hash& file)
{
	const bool isNew = m_aFiles.emplace(file, 0).second;
	if (isNew) {
		Enqueue(file, 0);
	}
	return isNew;
}

void CPublishKeyword::Enqueue(const CMD4Hash& file, uint32_t time)
{
	constexpr std::size_t FEW = 100;
	m_queue.emplace(time, file);
	// With 10 files, the 121st entry makes the queue start afresh with 10.
	if (m_queue.size() > 2 * m_aFiles.size() + FEW) { // files come and go, and nothing is published
		m_queue = {};
		for (const auto& [known, due] : m_aFiles) {
			m_queue.emplace(due, known);
		}
	}
}

std::vector<CMD4Hash> CPublishKeyword::GetDueFiles(uint32_t time, std::size_t count)
{
	std::vector<CMD4Hash> files;
	// GetFirstDue runs before the test for emptiness, as it may drop the last stale entries; its 0
	// for an empty queue would otherwise pass as due.
	for (uint32_t due = GetFirstDue(); !m_queue.empty() && due <= time && files.size() < count;
	     due = GetFirstDue()) {
		const CMD4Hash file = m_queue.top().second;
		// Equal entries come out one after the other, so comparing with the last file is enough.
		if (files.empty() || files.back() != file) { // it may have gone and come back
			files.push_back(file);
		}
		m_queue.pop();
	}
	// The files go back into the queue: they stay due until SetDue gives them another time.
	for (const CMD4Hash& file : files) {
		m_queue.emplace(m_aFiles.at(file), file);
	}
	return files;
}

void CPublishKeyword::SetDue(const std::vector<CMD4Hash>& files, uint32_t time)
{
	for (const CMD4Hash& file : files) {
		if (const auto found = m_aFiles.find(file); found != m_aFiles.end()) {
			// The file's earlier entry stays in the queue, but IsOutdated now rejects it unless
			// the time is the same.
			found->second = time;
			Enqueue(file, time);
		}
	}
}

bool CPublishKeyword::IsOutdated(const Due& due) const
{
	const auto found = m_aFiles.find(due.second);
	return found == m_aFiles.end() || found->second != due.first;
}

uint32_t CPublishKeyword::GetFirstDue()
{
	while (!m_queue.empty() && IsOutdated(m_queue.top())) {
		m_queue.pop();
	}
	return m_queue.empty() ? 0 : m_queue.top().first;
}

uint32_t CPublishKeyword::GetRest() const
{
	constexpr std::size_t PER_FILE = 10;
	constexpr std::size_t LONGEST = 5 * 60;
	// 3 files make 30 seconds; from 30 files on it stays at 300.
	return static_cast<uint32_t>(std::min(PER_FILE * GetRefCount(), LONGEST));
}

void CPublishKeywordList::AddKeyword(const wxString& keyword, const CMD4Hash& file, uint32_t now)
{
	auto found = m_index.find(keyword);
	if (found == m_index.end()) {
		found = m_index.emplace(keyword, m_keywordList.emplace(m_keywordList.end(), keyword)).first;
		nextPublishTime = 0;
	}
	if (found->second->AddReference(file)) {
		// A new file can only bring the word forward, never put it off.
		found->second->nextPublishTime =
		    std::min(found->second->nextPublishTime, now + found->second->GetRest());
	}
}

void CPublishKeywordList::Prefer(const wxString& keyword)
{
	constexpr std::size_t MOST = 100; ///< those of an album; a whole collection has to wait
	// A word preferred again moves to the end, where GetPreferred looks first; when full, the
	// oldest makes room.
	std::erase(m_preferred, keyword);
	if (m_preferred.size() == MOST) {
		m_preferred.erase(m_preferred.begin());
	}
	m_preferred.push_back(keyword);
}

CPublishKeyword* CPublishKeywordList::GetPreferred(uint32_t now) const
{
	for (const wxString& keyword : m_preferred | std::views::reverse) {
		// RemoveKeyword leaves m_preferred alone, so a word here may be gone from the index.
		const auto found = m_index.find(keyword);
		if (found != m_index.end() && found->second->nextPublishTime <= now) {
			return &*found->second;
		}
	}
	return nullptr;
}

void CPublishKeywordList::RemoveKeyword(const wxString& keyword, const CMD4Hash& file)
{
	const auto found = m_index.find(keyword);
	if (found == m_index.end()) {
		return;
	}
	const Keywords::iterator entry = found->second;
	entry->RemoveReference(file);
	if (entry->GetRefCount() == 0) {
		// The cursor has to step off the entry before it is erased, or it would dangle.
		if (m_nextKeyword == entry) {
			++m_nextKeyword;
		}
		m_index.erase(found);
		m_keywordList.erase(entry);
		nextPublishTime = 0;
	}
}

void CPublishKeywordList::PublishAgain(
    const wxString& keyword, const std::vector<CMD4Hash>& files, uint32_t time)
{
	if (const auto found = m_index.find(keyword); found != m_index.end()) {
		found->second->SetDue(files, time);
		found->second->nextPublishTime = std::min(found->second->nextPublishTime, time);
	}
}

CPublishKeyword* CPublishKeywordList::GetNextKeyword()
{
	// Starts again after the last word; if the cursor is still at the end, the list is empty.
	if (m_nextKeyword == m_keywordList.end()) {
		m_nextKeyword = m_keywordList.begin();
	}
	return m_nextKeyword == m_keywordList.end() ? nullptr : &*m_nextKeyword++;
}
