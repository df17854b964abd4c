/*
 * Counts bytes in units of 1024 and writes speeds with one decimal: 1536 bytes give "1.5 kB/s".
 */
#include "gui/clients/SpeedText.h"

#include <wx/intl.h>

#include "libs/common/Format.h"

double Kilobytes(uint64_t bytes)
{
	return static_cast<double>(bytes) / 1024;
}

wxString GetSpeedText(double kilobytes)
{
	return CFormat(_("%.1f kB/s")) % kilobytes;
}
