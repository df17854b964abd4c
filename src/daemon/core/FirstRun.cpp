/*
 * Keeps a text file of the versions that have run, one on each line, and builds the greeting for a
 * new one. GetFirstRunText touches no file.
 */
#include "daemon/core/FirstRun.h"

#include <algorithm>

#include <wx/intl.h>

#include "app/Version.h"
#include "libs/common/Format.h"
#include "libs/common/TextFile.h"
#include "libs/platform/ReplaceFile.h"

namespace {

constexpr std::size_t MAX_VERSIONS = 10;

} // namespace

bool RememberVersion(const CPath& list, const wxString& version)
{
	CTextFile file;
	// A missing list goes on as an empty one. A list that exists but can't be opened is left
	// alone, and the version doesn't count as new.
	if (!file.Open(list, CTextFile::read) && list.FileExists()) {
		return false;
	}
	std::vector<wxString> versions = file.ReadLines(TextReadSkipEmpty);
	const bool isNew = std::ranges::find(versions, version) == versions.end();
	// A known version still leads to a rewrite when the list is too long: 12 lines are cut to the
	// first 10, and the answer is false.
	if (!isNew && versions.size() <= MAX_VERSIONS) {
		return false;
	}
	if (isNew) {
		versions.insert(versions.begin(), version);
	}
	// When a new version joins ten others, the last line is dropped. The minimum keeps a shorter
	// list from being padded with empty lines.
	versions.resize(std::min(versions.size(), MAX_VERSIONS));
	wxString content;
	for (const wxString& line : versions) {
		content += line + "\n";
	}
	// A version that could not be remembered is welcomed again.
	(void)platform::ReplaceFile(list.GetNative(), content.utf8_string());
	return isNew;
}

wxString GetFirstRunText(const wxString& version)
{
	wxString text =
	    " --- " + (CFormat(_("This is the first time you run orvex %s")) % version).GetString() + " ---\n\n";
	text += "\n";
	text += _("This version does not contain an I2P router. You have to install and run the\n"
	          "I2P router program, which you can download from https://geti2p.net/download\n"
	          "Please enable its SAM bridge client in the router's client configuration page,\n"
	          "http://127.0.0.1:7657/configclients. The router may need a restart after that.\n");
	if (version == "SVN") {
		text += _("This version is a testing version, updated daily, and\n");
		text += _("we give no warranty it won't break anything, burn your house,\n");
		text += _("or kill your dog. But it *should* be safe to use anyway.\n");
	}
	text += "\n";
	text += _("More information, support and new releases can found at our homepage,\n");
	text += wxString(PROJECT_HOMEPAGE) + "\n";
	text += "\n";
	text += (CFormat(_("Please report faults in our forum, %s/forum\n")) % PROJECT_HOMEPAGE).GetString();
	return text;
}
