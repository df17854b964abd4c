#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include <wx/string.h>

#include "libs/common/Path.h"

class CPreferences;

/// The directories whose files the user shares: those that he has named, and where downloads go.
class CSharedDirectories {
public:
	explicit CSharedDirectories(const CPreferences& preferences);

	/// Takes those that the user shares now.
	/// @param mayShare nobody hears of the others, nor of what else their names would tell
	void Update(const std::function<bool(const CPath&)>& mayShare);
	/// Whether they are others than at the last update. Cheap as long as no setting has changed.
	[[nodiscard]] bool HaveChanged();
	/// Their paths, without separators at the end.
	[[nodiscard]] const std::set<wxString>& GetAll() const { return m_paths; }
	/// Those that were shared before the last update only because downloads went there.
	[[nodiscard]] const std::set<wxString>& GetLeft() const { return m_left; }
	/// What peers see: the last part of the path, with the shared directories that it lies in, and a number
	/// when two would be the same. Of very many with one name, some are missing.
	[[nodiscard]] const std::map<wxString, CPath>& GetPublicNames() const { return m_publicNames; }

private:
	/// As the settings name them.
	[[nodiscard]] std::vector<wxString> GetSources() const;
	void ChooseNames();
	void AddPublicName(const wxString& path, const wxString& name);

	const CPreferences& m_preferences;
	std::vector<wxString> m_sources;
	std::pair<uint32_t, uint32_t> m_compared; ///< numbers of the settings and categories that have these
	std::set<wxString> m_paths;
	std::set<wxString> m_incoming; ///< those of them that downloads go to
	std::set<wxString> m_left;
	std::map<wxString, CPath> m_publicNames;
};
