/*
 * Finds the directories of the program and of its settings. A marker file beside the executable
 * decides whether the settings are there or in the user's own data directory. GetConfigDir looks
 * for it once and keeps the answer, so a marker made or removed after that changes nothing in this
 * run.
 */
#include "app/ProgramPaths.h"

#include <wx/filename.h>
#include <wx/stdpaths.h>

#include "app/ProgramNames.h"
#include "libs/common/Path.h"
#include "libs/common/PathText.h"

namespace {

const CPath& MarkerPath()
{
	static const CPath path = CPath(JoinPaths(GetExecutableDir(), "thisIsOrvexConfigDir"));
	return path;
}

} // namespace

const wxString& GetExecutableDir()
{
	static const wxString dir = wxFileName(wxStandardPaths::Get().GetExecutablePath()).GetPath();
	return dir;
}

bool IsConfigDirBesideExecutable()
{
	return MarkerPath().FileExists();
}

bool HasConfigBesideExecutable()
{
	return CPath(JoinPaths(GetExecutableDir(), DAEMON_NAMES.configFile)).FileExists();
}

bool CreateConfigDirMarker()
{
	// A marker that exists already counts as success and is left as it is.
	return IsConfigDirBesideExecutable() || MarkerPath().CreateFile();
}

bool RemoveConfigDirMarker()
{
	return IsConfigDirBesideExecutable() && CPath::RemoveFile(MarkerPath());
}

const wxString& GetConfigDir()
{
	static const wxString dir =
	    (IsConfigDirBesideExecutable() ? GetExecutableDir() : wxStandardPaths::Get().GetUserLocalDataDir()) +
	    wxFileName::GetPathSeparator();
	return dir;
}
