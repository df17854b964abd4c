/*
 * Downloads files through the web proxy of the I2P router on worker threads. Start puts the
 * limits, the proxy and the time of the last download into values that the worker can keep, and
 * the worker does nothing but FetchByHttp. Its outcome goes to the main thread, which remembers a
 * successful download and then calls onEnd, so the worker itself doesn't touch the configuration.
 */
#include "daemon/runtime/HttpDownload.h"

#include <wx/config.h>

#include "app/MainThread.h"
#include "app/WorkerThreads.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

namespace {

CWorkerThreads g_downloads;

// In bytes. The version check, and any kind without a case of its own, gets the 64 KiB at the end.
uint64_t SizeLimit(HttpDownloadKind kind)
{
	constexpr uint64_t KIB = 1024;
	constexpr uint64_t MIB = 1024 * KIB;
	switch (kind) {
	case HttpDownloadKind::IPFilter:
		return 64 * MIB;
	case HttpDownloadKind::ServerList:
	case HttpDownloadKind::ServerListUpdate:
	case HttpDownloadKind::NodesFile:
		return 4 * MIB; // the main thread reads them
	case HttpDownloadKind::VersionCheck:
		break;
	}
	return 64 * KIB;
}

/// Others wait for their turn.
std::chrono::minutes TimeLimit(HttpDownloadKind kind)
{
	return std::chrono::minutes(kind == HttpDownloadKind::IPFilter ? 60 : 10);
}

// The number of the kind is part of the saved key: renumbering HttpDownloadKind would give a kind
// the time of another.
wxString TimeKey(HttpDownloadKind kind)
{
	return CFormat("/HTTPDownload/Time_%d") % static_cast<int>(kind);
}

/// By the clock of the site: ours may be wrong.
std::optional<std::chrono::sys_seconds> TimeOfLastDownload(
    const wxString& url, const CPath& previous, HttpDownloadKind kind)
{
	const long seconds = wxConfigBase::Get()->ReadLong(TimeKey(kind), 0);
	// The time counts only for the same URL and while the earlier file is still there. Otherwise a
	// site that has nothing newer would leave the caller without a file. Zero means that no time
	// is known.
	if (seconds == 0 || CPreferences::GetLastHTTPDownloadURL(static_cast<uint8_t>(kind)) != url ||
	    !previous.FileExists()) {
		return std::nullopt;
	}
	LOG_DEBUG(LogCategory::HTTP,
	    CFormat("URL %s matches and file %s exists, only download if newer") % url % previous.GetPrintable());
	return std::chrono::sys_seconds(std::chrono::seconds(seconds));
}

void RememberDownload(
    const wxString& url, std::optional<std::chrono::sys_seconds> modified, HttpDownloadKind kind)
{
	CPreferences::SetLastHTTPDownloadURL(static_cast<uint8_t>(kind), url);
	// Without a time from the site, 0 replaces the one of an earlier download, so the next request
	// is made without a condition.
	wxConfigBase::Get()->Write(
	    TimeKey(kind), modified ? static_cast<long>(modified->time_since_epoch().count()) : 0L);
}

} // namespace

void CHTTPDownloadThread::Start(const wxString& url, const CPath& target, const CPath& previous,
    HttpDownloadKind kind, const std::function<void(HttpResult)>& onEnd)
{
	const HttpRequest request{.url = url,
	    .target = target,
	    .maxSize = SizeLimit(kind),
	    .modified = TimeOfLastDownload(url, previous, kind),
	    .longest = TimeLimit(kind)};
	const CProxySettings settings = CPreferences::GetProxySettings();
	const HttpProxy proxy{settings.m_host, settings.m_port};

	// Captured by value, since Start returns before the download ends.
	const bool isStarted = g_downloads.Run([=](const std::stop_token& stop) {
		const HttpOutcome outcome = FetchByHttp(request, proxy, stop);
		RunOnMainThread([=] {
			// After any other result the saved URL and time go on describing the last successful
			// download.
			if (outcome.result == HttpResult::Downloaded) {
				RememberDownload(request.url, outcome.modified, kind);
			}
			onEnd(outcome.result);
			if (outcome.isProxyOff &&
			    kind != HttpDownloadKind::VersionCheck) { // nobody has asked for that one
				AddLogLine(CFormat(_("The web site was not asked, as the web proxy of the I2P router (%s:%u) "
				                     "can't be reached. Is it switched on?")) %
				               proxy.host % proxy.port,
				    LOG_CRITICAL);
			}
		});
	});
	// No worker has taken the job, so the caller hears of the failure from here.
	if (!isStarted) {
		RunOnMainThread([=] { onEnd(HttpResult::Failed); });
	}
}

void CHTTPDownloadThread::StopAll()
{
	g_downloads.StopAll();
}
