/*
 * Keeps the list of folders that hold downloads, in memory and in a text file that is rewritten
 * after each change. The constructor reads it; Add also notes a folder in m_used, which isn't
 * stored, and FindUnused and FindLeft split the list by that.
 */
#include "daemon/files/DownloadFolders.h"

#include <algorithm>
#include <functional>
#include <iterator>

#include "daemon/files/PartMetFiles.h"
#include "libs/common/TextFile.h"

CDownloadFolders::CDownloadFolders(const CPath& list) : m_list(list)
{
	CTextFile file;
	if (file.Open(list, CTextFile::read)) {
		std::ranges::transform(
		    file.ReadLines(TextReadSkipEmpty), std::back_inserter(m_folders), &CPath::FromUniv);
	}
}

bool CDownloadFolders::Contains(const CPath& folder) const
{
	return std::ranges::any_of(m_folders, std::bind_front(&CPath::IsSameDir, folder));
}

void CDownloadFolders::Add(const CPath& folder)
{
	m_used.insert(folder);
	if (!Contains(folder)) {
		m_folders.push_back(folder);
		Save();
	}
}

std::vector<CPath> CDownloadFolders::FindUnused() const
{
	std::vector<CPath> unused = m_folders;
	std::erase_if(unused, [this](const CPath& folder) { return m_used.contains(folder); });
	return unused;
}

std::vector<CPath> CDownloadFolders::FindLeft(const std::set<CPath>& inUse) const
{
	std::vector<CPath> left = m_folders;
	// A folder with no download since the start isn't reported, even if nothing uses it now.
	std::erase_if(
	    left, [&](const CPath& folder) { return !m_used.contains(folder) || inUse.contains(folder); });
	return left;
}

void CDownloadFolders::Forget(const CPath& folder)
{
	if (std::erase(m_folders, folder) > 0) {
		Save();
	}
}

void CDownloadFolders::Save() const
{
	std::vector<wxString> lines;
	std::ranges::transform(m_folders, std::back_inserter(lines), &CPath::ToUniv);
	CTextFile file;
	if (file.Open(m_list, CTextFile::write)) {
		file.WriteLines(lines); // tells when it fails
	}
}

bool IsWithoutDownloads(const CPath& folder)
{
	// A missing folder gives false, for its downloads may only be out of reach.
	return folder.DirExists() && ListPartMets(folder).empty();
}
