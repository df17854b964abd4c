/*
 * Works out which directories are shared and under which names peers see them. Update collects the
 * paths from the settings, drops those that may not be shared, notes which download directories
 * have left, and then has the public names chosen anew. HaveChanged tells the caller when another
 * Update is needed.
 */
#include "daemon/transfers/uploads/SharedDirectories.h"

#include <wx/utils.h>

#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"
#include "prefs/Preferences.h"

namespace {

/// Disks are often mounted in a folder with the name of their user, as his home has. It is nobody's business.
wxString HideUser(const wxString& name)
{
	// Slashes at both ends let whole folder names match: for the user "anna", "annabel" stays as
	// it is.
	wxString folders = "/" + name + "/";
	for (int round = 0; round < 2; ++round) { // of "anna/anna" the first one finds only one
		folders.Replace("/" + wxGetHomeDir().AfterLast('/') + "/", "/user/");
	}
	return folders.Mid(1, folders.length() - 2);
}

} // namespace

CSharedDirectories::CSharedDirectories(const CPreferences& preferences) : m_preferences(preferences)
{
	Update([](const CPath&) { return true; });
}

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

bool CSharedDirectories::HaveChanged()
{
	const std::pair numbers(m_preferences.GetSettingsNumber(), m_preferences.GetCategoriesNumber());
	// New numbers with the same paths are just noted. With other paths the old numbers stay, so
	// the answer remains true until Update has renewed m_sources.
	if (numbers != m_compared && GetSources() == m_sources) {
		m_compared = numbers;
	}
	return numbers != m_compared;
}

void CSharedDirectories::Update(const std::function<bool(const CPath&)>& mayShare)
{
	m_sources = GetSources();
	m_paths.clear();
	for (const wxString& path : m_sources) {
		m_paths.insert(StripSeparators(path, wxString::trailing));
	}
	// This comes before the download directories are picked below, so a refused one doesn't get
	// into m_incoming either.
	std::erase_if(m_paths, [&](const wxString& path) { return !mayShare(CPath(path)); });
	// The former download directories are moved out before the set is filled again; those that are
	// still shared for whatever reason are then taken off.
	m_left = std::exchange(m_incoming, {});
	std::erase_if(m_left, [this](const wxString& path) { return m_paths.contains(path); });
	for (std::size_t category = 0; category < m_preferences.GetCatCount(); ++category) {
		const wxString path =
		    StripSeparators(m_preferences.GetCatPath(category).GetRaw(), wxString::trailing);
		if (m_paths.contains(path)) {
			m_incoming.insert(path);
		}
	}
	ChooseNames();
}

/// The directory above another one has its name first, and the other begins where that does.
void CSharedDirectories::ChooseNames()
{
	m_publicNames.clear();
	std::map<wxString, std::size_t> starts; // by path
	for (const wxString& path : m_paths) {
		const std::size_t end = path.rfind('/');
		// The set is sorted, so "/media" comes before "/media/disk" and has its start, 1, noted
		// already: the names are "media" and "media/disk". If "/media" isn't shared, the other is
		// just "disk". A shared root, whose path is empty here, adds nothing to the names below
		// it.
		const auto above = end == 0 ? starts.end() : starts.find(path.Left(end));
		const std::size_t start = above == starts.end() ? end + 1 : above->second; // npos + 1 is 0
		starts.emplace(path, start);
		AddPublicName(path, path.empty() ? wxString("/") : HideUser(path.Mid(start)));
	}
}

void CSharedDirectories::AddPublicName(const wxString& path, const wxString& name)
{
	constexpr unsigned MAX_NAMESAKES = 201;
	for (unsigned number = 1; number <= MAX_NAMESAKES; ++number) {
		const wxString candidate = number == 1 ? name : wxString(CFormat("%s_%i") % name % number);
		// emplace fails when the name is taken, so a second "music" becomes "music_2", and the
		// last try is "music_201".
		if (m_publicNames.emplace(candidate, CPath(path)).second) {
			LOG_DEBUG(LogCategory::Client, CFormat("Using public name '%s' for directory '%s'") % candidate %
			                                   CPath(path).GetPrintable());
			return;
		}
	}
}
