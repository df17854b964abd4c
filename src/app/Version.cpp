#include "app/Version.h"

#include <wx/app.h>
#include <wx/apptrait.h>
#include <wx/platinfo.h>
#include <wx/version.h>

#include "libs/common/Format.h"

wxString GetFullVersionString()
{
	// not wxPlatformInfo::Get(), which starts a dozen other programs to learn about the system
	wxAppTraits* traits = wxAppConsole::GetTraitsIfExists();
	const wxPortId port = traits != nullptr ? traits->GetToolkitVersion() : wxPORT_BASE;
	return PROGRAM_VERSION + wxString(" compiled with ") + wxPlatformInfo::GetPortIdName(port, false) +
	       CFormat(" v%d.%d.%d") % wxMAJOR_VERSION % wxMINOR_VERSION % wxRELEASE_NUMBER;
}
