#pragma once

#include <wx/dialog.h>

#include "libs/common/Path.h"

class wxTextCtrl;

/// Edits a small file of text. It is written on OK, whole or not at all.
class EditServerListDlg : public wxDialog {
public:
	EditServerListDlg(wxWindow* parent, const wxString& title, const wxString& caption, const CPath& file);

private:
	void Load();
	void OnOK();

	CPath m_file;
	wxTextCtrl* m_textctrl = nullptr;
};
