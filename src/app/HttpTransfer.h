#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <stop_token>

#include <wx/string.h>

#include "libs/common/Path.h"

enum class HttpResult : int {
	Failed = -1,
	Downloaded = 0,
	NotNewer = 2, ///< the server has no newer file
};

/// The only way out: nothing is fetched without it.
struct HttpProxy {
	wxString host;
	uint16_t port = 0;
};

struct HttpOutcome {
	HttpResult result = HttpResult::Failed;
	std::optional<std::chrono::sys_seconds> modified; ///< what the site says of a downloaded file
	bool isProxyOff = false;                          ///< the site was never asked
};

struct HttpRequest {
	wxString url;
	CPath target;
	uint64_t maxSize = 0;
	/// What the site said of the target, when it came from there. A file of another date is fetched, also of
	/// an earlier one: a liar may have had the site for a day, and dated his list into the next century.
	std::optional<std::chrono::sys_seconds> modified;
	std::chrono::milliseconds patience = std::chrono::minutes(2); ///< with a silent server
	std::chrono::milliseconds longest = std::chrono::hours(1);    ///< for one that sends a byte now and then
};

/// Fetches one file through the proxy, which also looks the server up. The target changes only when the whole
/// file is there. Failures are logged. It takes minutes, so it has a thread of its own.
[[nodiscard]] HttpOutcome FetchByHttp(
    const HttpRequest& request, const HttpProxy& proxy, const std::stop_token& stop);
