/*
 * Settles which directories the program uses and puts old settings aside. CheckDirectory takes a
 * directory that can be read and written, or creates a missing one; failing that, it tells the
 * user and may try the alternative. ChooseConfigDir only works out the path; whether it can be
 * used is for CheckDirectory to find out.
 */
#include "app/ConfigDirectory.h"

#include <wx/filename.h>

#include "app/ProgramPaths.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/Access.h"

namespace {

bool Create(const WantedDirectory& directory)
{
	// MakePrivateDirectory returns an error, MakeDir a success, hence the negation.
	return directory.isPrivate ? !platform::MakePrivateDirectory(directory.path.GetNative())
	                           : directory.path.MakeDir();
}

} // namespace

wxString ChooseConfigDir(const wxString& wanted)
{
	if (wanted.empty()) {
		return GetConfigDir();
	}
	wxFileName directory = wxFileName::DirName(wanted);
	// Started in /home/u, a wanted "conf" becomes /home/u/conf/ and no longer depends on the
	// working directory.
	directory.Normalize(wxPATH_NORM_DOTS | wxPATH_NORM_TILDE | wxPATH_NORM_ABSOLUTE);
	return directory.GetPathWithSep();
}

CPath CheckDirectory(const WantedDirectory& directory, const AlertFunction& alert)
{
	const CPath& path = directory.path;
	if (path.IsDir(CPath::readable + CPath::writable)) {
		return path;
	}
	const bool exists = path.DirExists();
	if (!exists && Create(directory)) {
		return path;
	}
	wxString message = CFormat(exists ? "Permissions on the %s directory too strict!\n"
	                                    "Orvex cannot proceed. To fix this, you must set read/write/exec\n"
	                                    "permissions for the folder '%s'"
	                                  : "Could not create the %s directory at '%s'.") %
	                   directory.description % path.GetPrintable();
	const CPath alternative(directory.alternative);
	if (!alternative.IsOk() || alternative.IsSameDir(path)) {
		alert(message, "Fatal error.", wxOK | wxICON_ERROR);
		return {};
	}
	message += "\nAttempting to use default directory at location \n'" + alternative.GetPrintable() + "'";
	if (alert(message, "Error accessing directory.", wxOK | wxCANCEL | wxICON_ERROR) == wxCANCEL) {
		return {};
	}
	// The second round has no alternative, so it ends in a directory or in the fatal message:
	// there are at most two.
	return CheckDirectory({directory.description, alternative, wxString(), directory.isPrivate}, alert);
}

void ResetConfiguration(const wxString& configDir, const wxString& configFile)
{
	const CPath path(configDir + configFile);
	// A missing file needs no reset. The extension differs from the "bak" that CConfigFile uses.
	if (path.FileExists() && CPath::RenameFile(path, path.AppendExt("backup"), true)) {
		AddLogLine(CFormat("Your settings have been reset to default values.\n"
		                   "The old config file has been saved as %s.backup\n") %
		           configFile);
	}
}
