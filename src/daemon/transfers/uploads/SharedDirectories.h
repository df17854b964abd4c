#pragma once

#include <map>
#include <optional>
#include <vector>

#include <wx/string.h>

#include "libs/common/Path.h"

class CPreferences;

/// The directories whose files the user shares. Peers see public names instead: the last part of the path,
/// with the shared directories that it lies in, and a number when two would be the same.
class CSharedDirectories {
public:
	explicit CSharedDirectories(const CPreferences& preferences) : m_preferences(preferences) {}

	/// Those that the user has named, and where downloads go; each once.
	[[nodiscard]] std::vector<CPath> GetAll() const;

	/// Empty for a directory that isn't shared, or when there are too many with that name.
	[[nodiscard]] wxString GetPublicName(const CPath& directory);
	/// Nothing for a name that was never given out.
	[[nodiscard]] std::optional<CPath> Find(const wxString& publicName) const;
	/// Forgets the names, as the user shares others now.
	void Update();
	/// Whether he does so since the last update.
	[[nodiscard]] bool HaveChanged() const { return GetSources() != m_sources; }

private:
	/// What GetAll makes its list of.
	[[nodiscard]] std::vector<wxString> GetSources() const;

	const CPreferences& m_preferences;
	std::map<wxString, CPath> m_publicNames;
	std::vector<wxString> m_sources;
};
