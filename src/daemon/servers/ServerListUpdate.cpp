/*
 * Fetches server lists over HTTP and merges them into the server list. A single list that is asked
 * for by URL and the automatic update use different files, so they don't overwrite each other's
 * download. The automatic update takes its addresses in turn: the end of one download, good or
 * bad, starts the next. Both ways end in TakeList.
 */
#include "daemon/servers/ServerListUpdate.h"

#include <utility>

#include <wx/intl.h>
#include <wx/uri.h>

#include "daemon/runtime/HttpDownload.h"
#include "daemon/servers/ServerList.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

CServerListUpdate::CServerListUpdate(CServerList& servers, const wxString& configDir)
    : m_servers(servers), m_download(configDir + "server.met.download"),
      m_autoDownload(configDir + "server_auto.met")
{
}

void CServerListUpdate::UpdateServerMetFromURL(const wxString& url)
{
	if (!url.Contains("://")) {
		AddLogLine(_("Invalid URL"), LOG_CRITICAL);
		return;
	}
	// Tested after the URL, so that an invalid one doesn't block later downloads. DownloadFinished
	// clears it, whatever the result.
	if (std::exchange(m_isDownloading, true)) {
		AddLogLine(_("A server list is being downloaded already"), LOG_CRITICAL);
		return;
	}
	CHTTPDownloadThread::Start(url, m_download, CPath(), HttpDownloadKind::ServerList,
	    m_lateResults.Guard([this, url](HttpResult result) { DownloadFinished(result, url); }));
}

void CServerListUpdate::DownloadFinished(HttpResult result, const wxString& url)
{
	m_isDownloading = false;
	// A damaged list is reported as failed, though the servers that could be read from it are in
	// the list.
	if (result == HttpResult::Downloaded && TakeList(m_download)) {
		AddLogLine(CFormat(_("Finished downloading the server list from %s")) % url);
	} else {
		AddLogLine(CFormat(_("Failed to download %s from %s")) % "server.met" % url, LOG_CRITICAL);
	}
}

void CServerListUpdate::AutoUpdate(std::vector<wxString> addresses)
{
	if (addresses.empty()) {
		AddLogLine(
		    _("No server list address entry in 'addresses.dat' found. Please paste a valid server list "
		      "address into this file in order to auto-update your server list"),
		    LOG_CRITICAL);
		return;
	}
	m_addresses = std::move(addresses);
	m_next = 0;
	FetchNextList();
}

void CServerListUpdate::FetchNextList()
{
	// Starts one download at most. Of three addresses with an invalid second, the first is
	// fetched, then the second is only warned of and the third is fetched.
	for (; m_next < m_addresses.size(); ++m_next) {
		const wxString& url = m_addresses[m_next];
		const wxURI parts(url);
		if (parts.HasScheme() && parts.HasServer()) {
			AddLogLine(CFormat(_("Start downloading server list from %s")) % url, LOG_CRITICAL);
			// The function holds its own copy of the address, because another AutoUpdate may
			// replace m_addresses meanwhile.
			CHTTPDownloadThread::Start(url, m_autoDownload, CPath(), HttpDownloadKind::ServerListUpdate,
			    m_lateResults.Guard([this, url](HttpResult result) { AutoDownloadFinished(result, url); }));
			return;
		}
		AddLogLine(CFormat(_("WARNING: invalid URL specified for auto-updating of servers: %s")) % url,
		    LOG_CRITICAL);
	}
	AddLogLine(_("No valid server.met auto-download url on addresses.dat"), LOG_CRITICAL);
}

void CServerListUpdate::AutoDownloadFinished(HttpResult result, const wxString& url)
{
	if (result != HttpResult::Downloaded || !TakeList(m_autoDownload)) {
		AddLogLine(CFormat(_("Failed to download the server list from %s")) % url, LOG_CRITICAL);
	}
	if (++m_next < m_addresses.size()) {
		FetchNextList();
	}
}

bool CServerListUpdate::TakeList(const CPath& file)
{
	const bool isWhole = m_servers.LoadServerMet(file);
	// Removed even when damaged. The list is saved at once and not left to SaveChanges, as part of
	// it may have been taken.
	CPath::RemoveFile(file);
	m_servers.SaveServerMet();
	return isWhole;
}
