#include "app/Version.h"

#include <wx/platinfo.h>
#include <wx/version.h>

#include "libs/common/Format.h"

wxString GetFullVersionString()
{
	return PROGRAM_VERSION + wxString(" compiled with ") + wxPlatformInfo::Get().GetPortIdName() +
	       CFormat(" v%d.%d.%d") % wxMAJOR_VERSION % wxMINOR_VERSION % wxRELEASE_NUMBER;
}
