/*
 * Decides whether a destination is blocked, by looking it up in sorted ranges that a background
 * task loads from the list files. A finished load swaps the new ranges in, tells the owner, and
 * starts another load if one was asked for meanwhile. A finished download sets a flag and goes
 * through the same Reload, so at most one load runs at a time. The first load may also start an
 * automatic download.
 */
#include "daemon/net/IPFilter.h"

#include <algorithm>
#include <array>
#include <utility>

#include <wx/intl.h>

#include "daemon/net/IPFilterTask.h"
#include "daemon/runtime/HttpDownload.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "daemon/statistics/Statistics.h"
#include "libs/common/ByteOrder.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/TextFile.h"
#include "prefs/Preferences.h"

namespace {

constexpr const char* FETCHED_HEADER = "# This file is used by Orvex to store ipfilter lists downloaded\n"
                                       "# through the auto-update functionality. Do not save ipfilter-\n"
                                       "# ranges here that should not be overwritten by Orvex.\n";

constexpr const char* STATIC_HEADER = "# This file is used to store ipfilter-ranges that should\n"
                                      "# not be overwritten by Orvex. If you wish to keep a custom\n"
                                      "# set of ipfilter-ranges that take precedence over ipfilter-\n"
                                      "# ranges aquired through the auto-update functionality, then\n"
                                      "# place them in this file. Orvex will not change this file.";

/// False when there is one already.
bool CreateDefaultFilterFile(const wxString& path, const wxString& header)
{
	// An existing file is left as it is, since the user may have put ranges there.
	if (CPath(path).FileExists()) {
		return false;
	}
	CTextFile file;
	return file.Open(path, CTextFile::write) && file.WriteLine(header) && file.Close();
}

void ForgetLastDownload()
{
	CPreferences::SetLastHTTPDownloadURL(static_cast<uint8_t>(HttpDownloadKind::IPFilter), "");
}

/// The bytes of the destination as they lie there, like the address in a list.
wxString AddressText(uint32_t destHash)
{
	// The lowest byte comes first: 0x04030201 is written as 1.2.3.4.
	return CFormat("%u.%u.%u.%u") % (destHash & 0xFF) % (destHash >> 8 & 0xFF) % (destHash >> 16 & 0xFF) %
	       (destHash >> 24);
}

} // namespace

CIPFilter::CIPFilter(CStatistics& statistics, std::function<void()> onLoaded)
    : m_statistics(statistics), m_onLoaded(std::move(onLoaded))
{
}

void CIPFilter::Start(const wxString& configDir)
{
	m_configDir = configDir;
	if (CreateDefaultFilterFile(m_configDir + "ipfilter.dat", FETCHED_HEADER)) {
		ForgetLastDownload(); // else the next one would be skipped as not newer
	}
	CreateDefaultFilterFile(m_configDir + "ipfilter_static.dat", STATIC_HEADER);
	Reload();
}

bool CIPFilter::IsFiltered(uint32_t destHash, bool isServer)
{
	// Tested before readiness, so with the setting off nobody is blocked even while the first
	// lists load.
	if (!(isServer ? CPreferences::IpFilterServers : CPreferences::IpFilterClients)) {
		return false;
	}
	if (m_isReady && !IsBlocked(destHash)) {
		return false;
	}
	LOG_DEBUG(LogCategory::IPFilter,
	    CFormat(m_isReady ? "Filtered IP %s" : "Filtered IP %s because filter isn't ready yet.") %
	        AddressText(destHash));
	if (isServer) {
		m_statistics.AddFilteredServer();
	} else {
		m_statistics.AddFilteredClient();
	}
	return true;
}

bool CIPFilter::IsBlocked(uint32_t destHash) const
{
	std::array<uint8_t, sizeof(destHash)> bytes{};
	StoreLittleEndian(bytes.data(), destHash);
	// The ranges are ordered by address with the first number highest, so the bytes are turned
	// round: 0x04030201 becomes 0x01020304, which is 1.2.3.4.
	const auto key = static_cast<uint32_t>(LoadBigEndian(bytes));
	// Finds the first range that begins after the key. Ranges don't overlap, so just the one
	// before it can hold the key. With 10-20 and 30-40, key 25 finds 30-40, and the range before
	// ends at 20: not blocked.
	const auto behind = std::ranges::upper_bound(m_ranges, key, {}, &BlockedRange::first);
	return behind != m_ranges.begin() && key <= std::prev(behind)->last;
}

void CIPFilter::Reload()
{
	if (m_isLoading) {
		// However many calls come during a load, one more load follows it.
		m_reloadPending = true;
		return;
	}
	m_reloadPending = false;
	const auto onEnd = [this](LoadedIPFilter& loaded) { OnLoaded(loaded); };
	auto task = std::make_unique<CIPFilterTask>(m_configDir, CPreferences::FilterLevel,
	    std::exchange(m_hasDownload, false), m_lateResults.Guard(onEnd));
	m_isLoading = CThreadScheduler::AddTask(std::move(task));
}

void CIPFilter::ReloadAndTell()
{
	// Stays set over a pending reload, so the user is told after the last load and not after one
	// with outdated settings.
	m_isAwaited = true;
	Reload();
}

void CIPFilter::OnLoaded(LoadedIPFilter& loaded)
{
	// Has to be cleared before the Reload below, which would otherwise just note the wish again.
	m_isLoading = false;
	if (loaded.isUpdateRefused && !m_hasDownload) { // else the last one is another one by now
		ForgetLastDownload();
	}
	const bool isFirst = !std::exchange(m_isReady, true);
	// The first result counts even if it isn't whole, else everybody would stay blocked. Later an
	// incomplete one is dropped and the old ranges hold.
	if (loaded.isWhole || isFirst) {
		m_ranges.swap(loaded.ranges);
		LOG_DEBUG(LogCategory::IPFilter, _("IP filter is ready"));
		m_onLoaded();
	}
	if (m_reloadPending) {
		Reload();
	} else if (std::exchange(m_isAwaited, false) && loaded.isWhole) { // else the log has the reason
		const uint32_t count = GetIPFilterCount();
		AddLogLine(CFormat(wxPLURAL("ipfilter.dat was read again. %u IP-range is blocked.",
		               "ipfilter.dat was read again. %u IP-ranges are blocked.", count)) %
		           count);
	}
	WarnOfListForInternet();
	if (isFirst && CPreferences::IPFilterAutoLoad) {
		Update(CPreferences::IPFilterURL);
	}
}

/// Destinations are drawn by lot, and have no addresses: such a list hits as many of them as it has
/// addresses.
void CIPFilter::WarnOfListForInternet() const
{
	uint64_t blocked = 0;
	for (const BlockedRange& range : m_ranges) {
		// Both ends belong to the range, hence the 1. The sum needs 64 bits, as a range over all
		// addresses has 2^32 of them.
		blocked += uint64_t{range.last} - range.first + 1;
	}
	// The share of all 2^32 addresses, rounded down: 100 million blocked ones give 2, and fewer
	// than about 43 million give 0 and no warning.
	if (const uint64_t percent = blocked * 100 >> 32; percent > 0 && CPreferences::IpFilterClients) {
		AddLogLine(
		    CFormat(_("ipfilter.dat keeps %u of 100 people in I2P from you, whoever they are. Lists for "
		              "the Internet don't fit there.")) %
		        percent,
		    LOG_CRITICAL);
	}
}

void CIPFilter::Update(const wxString& url)
{
	if (url.empty()) {
		return;
	}
	const auto onEnd = [this, url](HttpResult result) { DownloadFinished(result, url); };
	CHTTPDownloadThread::Start(url, CPath(m_configDir + "ipfilter.download"),
	    CPath(m_configDir + "ipfilter.dat"), HttpDownloadKind::IPFilter, m_lateResults.Guard(onEnd));
}

void CIPFilter::DownloadFinished(HttpResult result, const wxString& url)
{
	switch (result) {
	case HttpResult::Downloaded:
		// Must be set before Reload. If a load is running, the flag waits for the one that
		// follows.
		m_hasDownload = true;
		Reload();
		break;
	case HttpResult::NotNewer:
		AddLogLine(
		    CFormat(_("Skipped download of %s, because requested file is not newer.")) % "ipfilter.dat");
		break;
	case HttpResult::Failed:
		AddLogLine(CFormat(_("Failed to download %s from %s")) % "ipfilter.dat" % url, LOG_CRITICAL);
		break;
	}
}
