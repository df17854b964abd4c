// Tells the user when there is a newer version of the daemon.

#include <array>
#include <optional>

#include <wx/tokenzr.h>

#include "app/Version.h"
#include "daemon/core/TarvoApp.h"
#include "daemon/runtime/HttpDownload.h"
#include "libs/common/Format.h"
#include "libs/common/Number.h"
#include "libs/common/TextFile.h"
#include "libs/platform/System.h"

namespace {

/// Major, minor, update and build.
using ProgramVersion = std::array<uint32_t, 4>;

const wxString LAST_VERSION_URL = wxString(PROJECT_HOMEPAGE) + "/lastversion";

/// Nothing when the file can't be read. It is removed in every case: the next check needs a new one.
std::optional<wxString> TakeFirstLine(const CPath& path)
{
	std::optional<wxString> line;
	CTextFile file;
	if (file.Open(path, CTextFile::read)) {
		line = file.GetNextLine();
		file.Close();
	}
	CPath::RemoveFile(path);
	return line;
}

/// The four numbers at the start of a text such as "2.3.2.5"; nothing when there are fewer.
std::optional<ProgramVersion> ParseVersion(const wxString& text)
{
	ProgramVersion version;
	wxStringTokenizer fields(text, ".", wxTOKEN_RET_EMPTY);
	for (uint32_t& number : version) {
		const std::optional<uint32_t> value = ReadNumber<uint32_t>(fields.GetNextToken().utf8_string());
		if (!value) {
			return std::nullopt;
		}
		number = *value;
	}
	return version;
}

/// Only the numbers: what else the site writes there has no place in the user's terminal.
wxString VersionText(const ProgramVersion& version)
{
	return CFormat("%u.%u.%u.%u") % version[0] % version[1] % version[2] % version[3];
}

} // namespace

void CtarvoApp::CheckNewVersion()
{
	if (CPreferences::NewVersionCheck) {
		const CPath file(m_configDir + "last_version_check");
		CHTTPDownloadThread::Start(LAST_VERSION_URL, file, file, HttpDownloadKind::VersionCheck,
		    std::bind_front(&CtarvoApp::CompareLastVersion, this));
	}
}

void CtarvoApp::CompareLastVersion(HttpResult result)
{
	if (result != HttpResult::Downloaded) {
		AddLogLine(_("Failed to download the version check file") + wxString(". ") +
		           _("Orvex is running, it only can't tell whether there is a newer version."));
		return;
	}
	const std::optional<wxString> line = TakeFirstLine(CPath(m_configDir + "last_version_check"));
	if (!line) {
		AddLogLine(_("Failed to open the downloaded version check file"), LOG_CRITICAL);
		return;
	}
	LOG_DEBUG(LogCategory::General, CFormat("Running: %s, Version check: %s") % PROGRAM_VERSION % *line);
	const std::optional<ProgramVersion> latest = ParseVersion(*line);
	if (!latest) {
		AddLogLine(_("Corrupted version check file"), LOG_CRITICAL);
	} else if (*ParseVersion(PROGRAM_VERSION) >= *latest) {
		AddLogLine(_("Your copy of Orvex is up to date."));
	} else {
		AddLogLine(_("You are using an outdated version of Orvex!"), LOG_CRITICAL);
		AddLogLine(CFormat(_("Your Orvex version is %s and the latest version is %s")) % PROGRAM_VERSION %
		           VersionText(*latest));
		AddLogLine(CFormat(_("The latest version can always be found at %s")) % PROJECT_HOMEPAGE);
		const wxString warning = CFormat(_("WARNING: Your Orvexd version is outdated: %s < %s\n")) %
		                         PROGRAM_VERSION % VersionText(*latest);
		platform::PrintWithoutWaiting(warning.utf8_string());
	}
}
