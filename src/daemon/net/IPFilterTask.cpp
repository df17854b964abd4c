/*
 * Loads the IP filter away from the main thread. Entry first lets a fetched list take the place of
 * ipfilter.dat, then reads ipfilter.dat and ipfilter_static.dat into one range map, and at last
 * copies the ranges below the user's level into m_loaded. The order matters: the static list goes
 * in last, so that it holds over the fetched one. OnExit hands the result to the receiver on the
 * main thread.
 */
#include "daemon/net/IPFilterTask.h"

#include <memory>
#include <optional>
#include <string>
#include <utility>

#include <wx/intl.h>

#include "app/MainThread.h"
#include "daemon/net/IPFilterList.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/Unpack.h"
#include "libs/platform/File.h"

namespace {

constexpr int PRIORITY = 3;
constexpr uint64_t MAX_UNPACKED_LIST = uint64_t{64} << 20; ///< as large as one that comes unpacked

/// The text of a list, which may be packed. Nothing when the file is none, and the log says so.
std::optional<std::string> ReadList(const CPath& path)
{
	// Has to come before the read below, which takes the same path and expects plain text there.
	const FileKind kind =
	    UnpackArchive(path, {"ipfilter.dat", "guardian.p2p", "guarding.p2p"}, MAX_UNPACKED_LIST).kind;
	std::string text;
	// Checked before the kind, so that a file which can't be read is logged as such and not as one
	// of unknown format.
	if (const std::error_code error = platform::ReadWholeFile(path.GetNative(), text)) {
		AddLogLine(CFormat(_("Failed to load ipfilter.dat file '%s', could not open file.") + " (%s)") %
		               path.GetPrintable() % ErrorText(error),
		    LOG_CRITICAL);
		return std::nullopt;
	}
	if (kind != FileKindText) {
		AddLogLine(CFormat(_("Failed to load ipfilter.dat file '%s', unknown format encountered.")) %
		               path.GetPrintable(),
		    LOG_CRITICAL);
		return std::nullopt;
	}
	return text;
}

void LogLoaded(const CPath& path, unsigned ranges, unsigned malformed)
{
	wxString text =
	    CFormat(wxPLURAL("Loaded %u IP-range from '%s'.", "Loaded %u IP-ranges from '%s'.", ranges)) %
	    ranges % path.GetPrintable();
	if (malformed > 0) {
		text += ' ';
		text += CFormat(wxPLURAL(
		            "%u malformed line was discarded.", "%u malformed lines were discarded.", malformed)) %
		        malformed;
	}
	AddLogLine(LogCategory::IPFilter, text);
}

} // namespace

CIPFilterTask::CIPFilterTask(const wxString& configDir, uint8_t level, bool hasDownload, Receiver onEnd)
    : CThreadTask("Load IPFilter", "", PRIORITY), m_configDir(configDir), m_level(level),
      m_hasDownload(hasDownload), m_onEnd(std::move(onEnd))
{
}

void CIPFilterTask::Entry()
{
	LOG_DEBUG(LogCategory::IPFilter, _("Loading IP filters 'ipfilter.dat' and 'ipfilter_static.dat'."));
	if (m_hasDownload) {
		TakeDownload();
	}
	LoadFromFile(CPath(m_configDir + "ipfilter.dat"));
	LoadFromFile(CPath(m_configDir + "ipfilter_static.dat"));
	CollectBlocked();
	LOG_DEBUG(LogCategory::IPFilter, CFormat("Ranges in map: %d  blocked ranges in table: %d") %
	                                     m_rangeMap.size() % m_loaded.ranges.size());
}

void CIPFilterTask::OnExit()
{
	const auto loaded = std::make_shared<LoadedIPFilter>(std::move(m_loaded));
	// The closure owns the result and a copy of the receiver instead of pointing to this task, so
	// it can still run when the task is gone.
	RunOnMainThread([onEnd = m_onEnd, loaded] { onEnd(*loaded); });
}

void CIPFilterTask::TakeDownload()
{
	const CPath download(m_configDir + "ipfilter.download");
	const std::optional<std::string> text = ReadList(download);
	// One range is proof enough. This scanner is a temporary: LoadFromFile reads the list again
	// from its start. When the update is refused, the old ipfilter.dat stays where it is and is
	// loaded as usual.
	if (!text || !IPFilterScanner(*text).Lex()) { // a page that tells of an error, perhaps
		// First: whoever reads the log may try another list at once.
		CPath::RemoveFile(download);
		AddLogLine(CFormat(_("The new %s file holds no IP-ranges, aborting update.")) % "ipfilter.dat",
		    LOG_CRITICAL);
		m_loaded.isUpdateRefused = true;
	} else if (!CPath::RenameFile(download, CPath(m_configDir + "ipfilter.dat"), true)) {
		AddLogLine(
		    CFormat(_("Failed to rename new %s file, aborting update.")) % "ipfilter.dat", LOG_CRITICAL);
		m_loaded.isUpdateRefused = true;
	} else {
		AddLogLine(CFormat(_("Successfully updated %s")) % "ipfilter.dat");
	}
}

void CIPFilterTask::LoadFromFile(const CPath& path)
{
	// A missing or empty list is no failure: isWhole stays true, unlike for one that ReadList
	// gives up on.
	if (!path.FileExists() || path.GetFileSize() == 0) { // the user wants none
		return;
	}
	const std::optional<std::string> text = ReadList(path);
	if (!text) {
		m_loaded.isWhole = false;
		return;
	}
	IPFilterScanner scanner(*text);
	unsigned count = 0;
	while (const std::optional<IPFilterEntry> entry = scanner.Lex()) {
		// Asked for each range, so that a long list doesn't hold up the end of the thread. What is
		// in the map by then is still collected, hence the mark that the result isn't whole.
		if (TestDestroy()) {
			m_loaded.isWhole = false;
			return;
		}
		++count;
		if (entry->first <= entry->last) {
			m_rangeMap.do_insert(entry->first, {entry->last, entry->level}, true);
		}
	}
	LogLoaded(path, count, scanner.GetMalformedCount());
}

void CIPFilterTask::CollectBlocked()
{
	std::vector<BlockedRange>& ranges = m_loaded.ranges;
	ranges.reserve(m_rangeMap.size());
	for (const auto& [first, range] : m_rangeMap) {
		// Strictly below: with a user level of 127 a range of level 100 is blocked, one of 127 is
		// not. Level 0 blocks nothing.
		if (range.value < m_level) {
			ranges.push_back({first, range.last});
		}
	}
}
