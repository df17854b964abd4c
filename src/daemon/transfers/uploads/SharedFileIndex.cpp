/*
 * Keeps the shared files sorted by hash, by directory and by id, with their total size. Each Place
 * remembers the id, size and directory under which its file was entered, because the file may have
 * changed by the time it is moved or removed. Put and Remove both undo an old entry through Leave,
 * which goes by these remembered values. Changes of ids are gathered in m_news and merged into the
 * sorted list later.
 */
#include "daemon/transfers/uploads/SharedFileIndex.h"

#include <algorithm>
#include <iterator>

#include "daemon/files/KnownFile.h"

void CSharedFileIndex::Put(CKnownFile& file)
{
	const CMD4Hash& hash = file.GetFileHash();
	const wxString& path = file.GetFilePath().GetRaw();
	const auto [found, isNew] = m_files.try_emplace(hash);
	Place& place = found->second;
	// Set even when nothing else has changed, since IsFromThisLook goes by it.
	place.look = m_look;
	if (!isNew) {
		if (place.file == &file && place.id == file.GetECID() && place.directory->first == path) {
			return;
		}
		// The old entry must be undone before its values are overwritten below.
		Leave(hash, place);
	}
	place.file = &file;
	place.id = file.GetECID();
	place.size = file.GetFileSize();
	m_totalSize += place.size;
	// An iterator into a map stays valid while other directories come and go, so the Place can
	// keep it.
	place.directory = m_directories.try_emplace(path).first;
	place.directory->second.insert(hash);
	NoteId(place.id, &file);
}

void CSharedFileIndex::Remove(const CMD4Hash& hash)
{
	if (const auto found = m_files.find(hash); found != m_files.end()) {
		Leave(hash, found->second);
		m_files.erase(found);
	}
}

void CSharedFileIndex::Leave(const CMD4Hash& hash, const Place& place)
{
	place.directory->second.erase(hash);
	if (place.directory->second.empty()) {
		m_directories.erase(place.directory);
	}
	m_totalSize -= place.size;
	NoteId(place.id, nullptr);
}

void CSharedFileIndex::NoteId(uint32_t id, CKnownFile* file)
{
	constexpr std::size_t FEW = 1000;
	m_news.emplace_back(id, file);
	// With 4000 sorted ids, 2000 changes may wait, and the next one starts a merge.
	if (m_news.size() > m_byId.size() / 4 + FEW) { // to sort all of them would take long
		MergeIds();
	}
}

CKnownFile* CSharedFileIndex::Find(const CMD4Hash& hash) const
{
	const auto found = m_files.find(hash);
	return found == m_files.end() ? nullptr : found->second.file;
}

bool CSharedFileIndex::IsFromThisLook(const CKnownFile& file) const
{
	const auto found = m_files.find(file.GetFileHash());
	return found != m_files.end() && found->second.file == &file && found->second.look == m_look;
}

std::vector<CKnownFile*> CSharedFileIndex::GetFilesAfter(const CMD4Hash& hash, std::size_t count) const
{
	std::vector<CKnownFile*> files;
	// The given hash itself is left out and needn't be in the index any more, so a walk can go on
	// from a file that has been removed.
	for (auto next = m_files.upper_bound(hash); next != m_files.end() && files.size() < count; ++next) {
		files.push_back(next->second.file);
	}
	return files;
}

std::vector<CKnownFile*> CSharedFileIndex::GetFilesIn(const wxString& path, std::size_t count) const
{
	std::vector<CKnownFile*> files;
	if (const auto directory = m_directories.find(path); directory != m_directories.end()) {
		const std::set<CMD4Hash>& hashes = directory->second;
		for (auto next = hashes.begin(); next != hashes.end() && files.size() < count; ++next) {
			// Put and Leave keep both maps in step, so each hash in a directory is found.
			files.push_back(Find(*next));
		}
	}
	return files;
}

const CSharedFileIndex::Ids& CSharedFileIndex::GetByIds()
{
	if (!m_news.empty()) {
		MergeIds();
	}
	return m_byId;
}

void CSharedFileIndex::MergeIds()
{
	const auto id = [](const auto& entry) { return entry.first; };
	// Reversed and then sorted stably, the latest change of each id comes first, and unique keeps
	// that one. Of A, null and B for id 7, B is left.
	std::ranges::reverse(m_news);
	std::ranges::stable_sort(m_news, {}, id);
	const auto older = std::ranges::unique(m_news, {}, id);
	m_news.erase(older.begin(), older.end());
	Ids merged;
	merged.reserve(m_byId.size() + m_news.size());
	std::ranges::set_union(m_news, m_byId, std::back_inserter(merged), {}, id, id); // news come before
	// Nulls go only after the union, where they have displaced the older entries with their ids.
	std::erase_if(merged, [](const auto& entry) { return entry.second == nullptr; });
	m_byId = std::move(merged);
	m_news.clear();
}
