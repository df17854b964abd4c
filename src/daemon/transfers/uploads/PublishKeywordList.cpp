#include "daemon/transfers/uploads/PublishKeywordList.h"

#include <algorithm>

std::vector<CMD4Hash> CPublishKeyword::GetDueFiles(uint32_t time) const
{
	std::vector<CMD4Hash> files;
	for (const auto& [file, due] : m_aFiles) {
		if (due <= time) {
			files.push_back(file);
		}
	}
	std::ranges::stable_sort(files, {}, [this](const CMD4Hash& file) { return m_aFiles.at(file); });
	return files;
}

void CPublishKeyword::SetDue(const std::vector<CMD4Hash>& files, uint32_t time)
{
	for (const CMD4Hash& file : files) {
		if (const auto found = m_aFiles.find(file); found != m_aFiles.end()) {
			found->second = time;
		}
	}
}

uint32_t CPublishKeyword::GetFirstDue() const
{
	const auto first = std::ranges::min_element(m_aFiles, {}, [](const auto& file) { return file.second; });
	return first != m_aFiles.end() ? first->second : 0;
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
	if (m_nextKeyword == m_keywordList.end()) {
		m_nextKeyword = m_keywordList.begin();
	}
	return m_nextKeyword == m_keywordList.end() ? nullptr : &*m_nextKeyword++;
}
