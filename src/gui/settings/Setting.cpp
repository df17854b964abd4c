#include "gui/settings/Setting.h"

#include <algorithm>

#include <wx/choice.h>

#include "libs/common/MD5Sum.h"
#include "libs/common/StringFunctions.h"

wxString CPasswordSetting::FromForm(const wxString& password) const
{
	return password.empty() ? wxString() : MD5Sum(password).GetHash();
}

bool CChoiceSetting::TransferToWindow()
{
	m_hasChanged = false;
	m_stored = m_variable;
	m_options = m_getOptions();
	auto stored = std::ranges::find(m_options, m_stored, &Option::value);
	if (stored == m_options.end()) {
		stored = m_options.insert(stored, {m_stored, OneLine(Shorten(m_stored))});
	}
	auto& control = *static_cast<wxChoice*>(GetWindow());
	control.Clear();
	for (const Option& option : m_options) {
		control.Append(option.name);
	}
	control.SetSelection(static_cast<int>(stored - m_options.begin()));
	return true;
}

bool CChoiceSetting::TransferFromWindow()
{
	const int selection = static_cast<wxChoice*>(GetWindow())->GetSelection();
	if (selection != wxNOT_FOUND) {
		const wxString& value = m_options[static_cast<std::size_t>(selection)].value;
		if (value != m_stored) {
			m_variable = value;
			m_hasChanged = true;
		} else {
			TakeBack();
		}
	}
	return true;
}

void CChoiceSetting::TakeBack()
{
	if (std::exchange(m_hasChanged, false)) {
		m_variable = m_stored;
	}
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
