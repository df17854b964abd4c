#pragma once

#include <cstddef>
#include <vector>

#include <wx/string.h>

#include "app/LateResults.h"
#include "libs/common/Path.h"

class CServerList;
enum class HttpDownloadKind : uint8_t;
enum class HttpResult : int;

/// Fetches lists of servers and adds them to ours. Main thread only.
class CServerListUpdate {
public:
	/// @param configDir ends with a separator
	CServerListUpdate(CServerList& servers, const wxString& configDir);

	/// The user named this list. Only one such download runs at a time.
	void UpdateServerMetFromURL(const wxString& url);
	/// Fetches all these lists, one after another.
	void AutoUpdate(std::vector<wxString> addresses);

private:
	void DownloadFinished(HttpResult result, const wxString& url);
	void FetchNextList();
	void AutoDownloadFinished(HttpResult result, const wxString& url);
	/// False when the file holds no list.
	bool TakeList(const CPath& file);

	CServerList& m_servers;
	CPath m_download;     ///< of the user
	CPath m_autoDownload; ///< of the automatic update
	bool m_isDownloading = false;
	std::vector<wxString> m_addresses; ///< still to be fetched
	std::size_t m_next = 0;
	CLateResults m_lateResults;
};
