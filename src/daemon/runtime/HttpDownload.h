#pragma once

#include <cstdint>
#include <functional>

#include "app/HttpTransfer.h"
#include "libs/common/Path.h"

enum class HttpDownloadKind : uint8_t {
	IPFilter = 1,
	ServerList = 2,
	ServerListUpdate = 3, ///< the automatic one
	VersionCheck = 4,
	NodesFile = 5,
};

/// Fetches a file in the background, through the proxy of the settings. Main thread only.
class CHTTPDownloadThread {
public:
	CHTTPDownloadThread() = delete;

	/// @param previous the last download, if nobody has changed it: what comes from the same address is
	/// fetched only when its date is another one
	/// @param onEnd runs on the main thread, in every case
	static void Start(const wxString& url, const CPath& target, const CPath& previous, HttpDownloadKind kind,
	    const std::function<void(HttpResult)>& onEnd);
	/// Ends all downloads and waits for them.
	static void StopAll();
};
