#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include <wx/string.h>

#include "app/LateResults.h"
#include "daemon/net/BlockedRange.h"

class CStatistics;
enum class HttpResult : int;
struct LoadedIPFilter;

/// Blocks peers and servers by the user's lists. These name ranges of IPv4 addresses; a destination counts as
/// the address that its first four bytes spell. Main thread only.
class CIPFilter {
public:
	/// @param onLoaded new lists are in force, also the first ones: who is blocked now has to go
	CIPFilter(CStatistics& statistics, std::function<void()> onLoaded);

	/// Begins with the lists in the directory, which ends with a separator, and may fetch a newer one.
	void Start(const wxString& configDir);

	/// Until the first lists are loaded, everybody is blocked.
	[[nodiscard]] bool IsReady() const { return m_isReady; }
	/// Counts whom it blocks. Nobody is as long as the setting for his kind is off.
	/// @param destHash CI2PAddress::hashCode
	[[nodiscard]] bool IsFiltered(uint32_t destHash, bool isServer = false);
	[[nodiscard]] uint32_t GetIPFilterCount() const { return static_cast<uint32_t>(m_ranges.size()); }

	/// Loads the lists in the background, by the present settings. Until then the old ones hold.
	void Reload();
	/// As the user asks: he hears in the log what has come of it.
	void ReloadAndTell();
	/// Fetches a new list, which takes the place of the last one that was fetched.
	void Update(const wxString& url);

private:
	[[nodiscard]] bool IsBlocked(uint32_t destHash) const;
	void OnLoaded(LoadedIPFilter& loaded);
	void WarnOfListForInternet() const;
	void DownloadFinished(HttpResult result, const wxString& url);

	CStatistics& m_statistics;
	std::function<void()> m_onLoaded;
	wxString m_configDir;
	std::vector<BlockedRange> m_ranges; ///< ascending, and apart from one another
	bool m_isReady = false;
	bool m_isLoading = false;
	bool m_reloadPending = false; ///< something has changed since the running load began
	bool m_isAwaited = false;     ///< by the user
	bool m_hasDownload = false;   ///< a fetched list waits for the next load
	CLateResults m_lateResults;
};
