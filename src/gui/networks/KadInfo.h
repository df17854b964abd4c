#pragma once

#include <wx/panel.h>

class CMirror;
class wxListCtrl;

/// How the daemon fares in Kad.
class CKadInfo : public wxPanel {
public:
	CKadInfo(wxWindow* parent, const CMirror& mirror);

	void ShowNews();

private:
	const CMirror& m_mirror;
	wxListCtrl* m_list = nullptr; ///< the toolkit's
};
