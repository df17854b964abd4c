#include "gui/widgets/VarkTreeCtrl.h"

#include <wx/intl.h>

#include "gui/widgets/ScreenReader.h"

CVarkTreeCtrl::CVarkTreeCtrl(wxWindow* parent, wxWindowID id, long style, const wxString& name)
    : wxTreeCtrl(parent, id, wxDefaultPosition, wxDefaultSize, style, wxDefaultValidator, name)
{
	m_lineHeight = 1; // as in SetFont: newer toolkits begin with more than lines need
	const auto speak = [this](wxEvent& event) {
		event.Skip();
		SpeakSelected();
	};
	Bind(wxEVT_TREE_SEL_CHANGED, speak);
	Bind(wxEVT_TREE_ITEM_EXPANDED, speak);
	Bind(wxEVT_TREE_ITEM_COLLAPSED, speak);
	Bind(wxEVT_SET_FOCUS, speak); // the text may be another one by now
}

bool CVarkTreeCtrl::SetFont(const wxFont& font)
{
	const bool isNew = wxTreeCtrl::SetFont(font);
	m_lineHeight = 1; // the toolkit only makes it higher, as its lines need it
	m_dirty = true;
	return isNew;
}

std::vector<wxTreeItemId> CVarkTreeCtrl::GetChildItems(const wxTreeItemId& item) const
{
	std::vector<wxTreeItemId> children;
	wxTreeItemIdValue cookie = nullptr;
	for (wxTreeItemId child = GetFirstChild(item, cookie); child.IsOk(); child = GetNextChild(item, cookie)) {
		children.push_back(child);
	}
	return children;
}

void CVarkTreeCtrl::SpeakSelected() const
{
	const wxTreeItemId item = GetSelection();
	if (!item.IsOk()) {
		return;
	}
	wxString text = GetSpokenText(item);
	if (ItemHasChildren(item)) {
		text += ", " + (IsExpanded(item) ? _("expanded") : _("collapsed"));
	}
	TellScreenReader(*this, text);
}
