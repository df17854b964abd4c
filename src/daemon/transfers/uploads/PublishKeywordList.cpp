#include "daemon/transfers/uploads/PublishKeywordList.h"

#include <algorithm>

std::vector<CMD4Hash> CPublishKeyword::GetFiles() const
{
	const auto first = m_aFiles.lower_bound(m_first);
	std::vector<CMD4Hash> files(first, m_aFiles.end());
	files.insert(files.end(), m_aFiles.begin(), first);
	return files;
}

void CPublishKeywordList::AddKeyword(const wxString& keyword, const CMD4Hash& file, uint32_t again)
{
	auto found = m_index.find(keyword);
	if (found == m_index.end()) {
		found = m_index.emplace(keyword, m_keywordList.emplace(m_keywordList.end(), keyword)).first;
		nextPublishTime = 0;
	}
	if (found->second->AddReference(file)) {
		found->second->nextPublishTime = std::min(found->second->nextPublishTime, again);
	}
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
		if (m_nextKeyword == entry) {
			++m_nextKeyword;
		}
		m_index.erase(found);
		m_keywordList.erase(entry);
		nextPublishTime = 0;
	}
}

CPublishKeyword* CPublishKeywordList::GetNextKeyword()
{
	if (m_nextKeyword == m_keywordList.end()) {
		m_nextKeyword = m_keywordList.begin();
	}
	return m_nextKeyword == m_keywordList.end() ? nullptr : &*m_nextKeyword++;
}
