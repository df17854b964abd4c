/*
 * Converts between stored texts and what a password field or a choice shows, as steps in the
 * transfers of CSetting, and finds the settings of a window by the validators of its children.
 */
#include "gui/settings/Setting.h"

#include <algorithm>

#include <wx/choice.h>

#include "libs/common/MD5Sum.h"
#include "libs/common/StringFunctions.h"

wxString CPasswordSetting::FromForm(const wxString& password) const
{
	return password.empty() ? wxString() : MD5Sum(password).GetHash();
}

bool CChoiceSetting::Fill(wxString& stored)
{
	m_options = m_getOptions();
	auto shown = std::ranges::find(m_options, stored, &Option::value);
	if (shown == m_options.end()) {
		// A stored value that is no longer offered, such as a template since deleted, joins the
		// options at the end. Otherwise OK could replace it unasked.
		shown = m_options.insert(shown, {stored, OneLine(Shorten(stored))});
	}
	auto& control = *static_cast<wxChoice*>(GetWindow());
	control.Clear();
	for (const Option& option : m_options) {
		control.Append(option.name);
	}
	control.SetSelection(static_cast<int>(shown - m_options.begin()));
	return true;
}

bool CChoiceSetting::Read(wxString& chosen)
{
	const int selection = static_cast<wxChoice*>(GetWindow())->GetSelection();
	// The index fits because Fill built control and options in the same order and selected an
	// entry. Without a selection it would be -1, and at would throw.
	chosen = m_options.at(static_cast<std::size_t>(selection)).value;
	return true;
}

void ForEachSetting(
    const wxWindow& window, const std::function<void(const wxWindow& control, CSettingBase&)>& look)
{
	for (wxWindow* child : window.GetChildren()) {
		if (auto* setting = dynamic_cast<CSettingBase*>(child->GetValidator())) {
			look(*child, *setting);
		}
		ForEachSetting(*child, look);
	}
}
