#pragma once

#include <system_error>
#include <vector>

#include "libs/common/Path.h"

class CMD4Hash;
struct PartMet;

/// New downloads whose own disk has yet to take them: it may be full, asleep or away. The user has been told
/// that they begin, so their records lie in the configuration folder until then. Main thread only.
class CPromisedDownloads {
public:
	/// @param folder is made when the first one comes
	explicit CPromisedDownloads(const CPath& folder) : m_folder(folder) {}

	/// Returns why the next start won't know it.
	[[nodiscard]] std::error_code Keep(const PartMet& met) const;
	void Forget(const CMD4Hash& hash) const;
	[[nodiscard]] std::vector<PartMet> Load() const;

private:
	[[nodiscard]] CPath PathOf(const CMD4Hash& hash) const;

	CPath m_folder;
};
