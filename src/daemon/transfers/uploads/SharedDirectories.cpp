#include "daemon/transfers/uploads/SharedDirectories.h"

#include <algorithm>

#include "daemon/prefs/Preferences.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"

namespace {

constexpr unsigned MAX_NAMESAKES = 201;

/// How directories are compared.
wxString Plain(const CPath& directory)
{
	return StripSeparators(directory.GetRaw(), wxString::trailing);
}

/// The last part of the path, with all shared directories right above it.
wxString ChooseName(const wxString& directory, const std::vector<CPath>& shared)
{
	const auto isShared = [&](const wxString& path) {
		return std::ranges::find(shared, path, Plain) != shared.end();
	};
	std::size_t start = directory.rfind('/');
	while (start != wxString::npos && start > 0 && isShared(directory.Left(start))) {
		start = directory.rfind('/', start - 1);
	}
	return directory.Mid(start == wxString::npos ? 0 : start + 1);
}

} // namespace

std::vector<wxString> CSharedDirectories::GetSources() const
{
	std::vector<wxString> paths;
	for (const CPath& directory : m_preferences.GetSharedFolders()) {
		paths.push_back(directory.GetRaw());
	}
	for (std::size_t category = 0; category < m_preferences.GetCatCount(); ++category) {
		paths.push_back(m_preferences.GetCatPath(category).GetRaw());
	}
	return paths;
}

void CSharedDirectories::Update()
{
	m_publicNames.clear();
	m_sources = GetSources();
}

std::vector<CPath> CSharedDirectories::GetAll() const
{
	std::vector<CPath> directories;
	for (const wxString& path : GetSources()) {
		directories.emplace_back(path);
	}
	std::ranges::sort(directories, {}, Plain);
	const auto same = std::ranges::unique(directories, {}, Plain);
	directories.erase(same.begin(), same.end());
	return directories;
}

wxString CSharedDirectories::GetPublicName(const CPath& directory)
{
	const wxString path = Plain(directory);
	const auto known =
	    std::ranges::find_if(m_publicNames, [&](const auto& entry) { return Plain(entry.second) == path; });
	if (known != m_publicNames.end()) {
		return known->first;
	}
	const std::vector<CPath> shared = GetAll();
	if (std::ranges::find(shared, path, Plain) == shared.end()) {
		return {};
	}
	const wxString name = path.empty() ? wxString("/") : ChooseName(path, shared);
	for (unsigned number = 1; number <= MAX_NAMESAKES; ++number) {
		const wxString candidate = number == 1 ? name : wxString(CFormat("%s_%i") % name % number);
		if (m_publicNames.emplace(candidate, directory).second) {
			LOG_DEBUG(LogCategory::Client,
			    CFormat("Using public name '%s' for directory '%s'") % candidate % directory.GetPrintable());
			return candidate;
		}
	}
	return {};
}

std::optional<CPath> CSharedDirectories::Find(const wxString& publicName) const
{
	const auto found = m_publicNames.find(publicName);
	return found == m_publicNames.end() ? std::nullopt : std::optional(found->second);
}
