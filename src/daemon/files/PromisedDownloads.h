#pragma once

#include <functional>
#include <mutex>
#include <system_error>
#include <vector>

#include "app/Saver.h"
#include "libs/common/Path.h"

class CMD4Hash;
struct PartMet;

/// New downloads whose own disk has yet to take them: it may be full, asleep or away. The user has been told
/// that they begin, so their records lie in the configuration folder until then. Main thread only.
class CPromisedDownloads {
public:
	/// @param folder is made when the first one comes
	explicit CPromisedDownloads(const CPath& folder) : m_folder(folder) {}

	/// Returns why the next start won't know it, as far as the disk has told it by then.
	[[nodiscard]] std::error_code Keep(const PartMet& met);
	void Forget(const CMD4Hash& hash);
	[[nodiscard]] std::vector<PartMet> Load() const;

private:
	using Change = std::function<void()>;

	[[nodiscard]] CPath PathOf(const CMD4Hash& hash) const;
	void Start(Change change);

	CPath m_folder;
	std::mutex m_mutex;
	std::vector<Change> m_changes; ///< that wait for the disk, in their order; under the mutex
	CSaver m_saver;
};
