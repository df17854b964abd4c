#include "gui/clients/SpeedText.h"

#include <wx/intl.h>

#include "libs/common/Format.h"

wxString GetSpeedText(double kilobytes)
{
	return CFormat(_("%.1f kB/s")) % kilobytes;
}
