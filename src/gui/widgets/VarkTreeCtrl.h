#pragma once

#include <vector>

#include <wx/treectrl.h>

/// The toolkit's tree, with lines as high as the desktop's text, which may get smaller, too. Screen readers
/// say each line that the user comes to, and when he opens or closes its branch.
class CVarkTreeCtrl : public wxTreeCtrl {
public:
	CVarkTreeCtrl(wxWindow* parent, wxWindowID id, long style, const wxString& name = wxTreeCtrlNameStr);

	bool SetFont(const wxFont& font) override;
	/// Those directly below it.
	[[nodiscard]] std::vector<wxTreeItemId> GetChildItems(const wxTreeItemId& item) const;

protected:
	/// Again, when the line of the selection tells something else now.
	void SpeakSelected() const;
	[[nodiscard]] virtual wxString GetSpokenText(const wxTreeItemId& item) const { return GetItemText(item); }
};
