#include "gui/settings/PrefsUnifiedDlg.h"

#include <wx/intl.h>

PrefsUnifiedDlg::PrefsUnifiedDlg(wxWindow* parent, CMirror& /*mirror*/)
    : wxDialog(parent, wxID_ANY, _("Preferences"))
{
}
