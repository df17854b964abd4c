#include "gui/layout/ControlNames.h"

#include <algorithm>

#include <wx/bmpbuttn.h>
#include <wx/checkbox.h>
#include <wx/choice.h>
#include <wx/radiobut.h>
#include <wx/sizer.h>
#include <wx/slider.h>
#include <wx/spinctrl.h>
#include <wx/statbmp.h>
#include <wx/stattext.h>
#include <wx/textctrl.h>

#include "gui/widgets/ScreenReader.h"

namespace layout {

namespace {

template <typename... Controls>
bool IsOneOf(const wxWindow* window)
{
	return (... || (dynamic_cast<const Controls*>(window) != nullptr));
}

wxString GetText(const wxWindow* window)
{
	return IsOneOf<wxStaticText, wxCheckBox, wxRadioButton>(window)
	           ? wxControl::RemoveMnemonics(window->GetLabel())
	           : wxString();
}

bool HasText(const wxWindow* window)
{
	return !GetText(window).empty();
}

/// The nearest to the left, or else to the right.
wxString FindTextBeside(const std::vector<wxWindow*>& line, std::vector<wxWindow*>::const_iterator control)
{
	const auto left = std::find_if(std::make_reverse_iterator(control), line.rend(), HasText);
	if (left != line.rend()) {
		return GetText(*left);
	}
	const auto right = std::find_if(control, line.end(), HasText);
	return right == line.end() ? wxString() : GetText(*right);
}

} // namespace

void AddControls(const wxSizerItem& item, std::vector<wxWindow*>& line)
{
	if (item.IsWindow()) {
		line.push_back(item.GetWindow());
	} else if (item.IsSizer()) {
		for (const wxSizerItem* inner : item.GetSizer()->GetChildren()) {
			AddControls(*inner, line);
		}
	}
}

void NameControls(const std::vector<wxWindow*>& line, const wxString& above)
{
	for (auto control = line.begin(); control != line.end(); ++control) {
		const bool isPicture = IsOneOf<wxBitmapButton>(*control);
		if (!isPicture && !IsOneOf<wxTextCtrl, wxSpinCtrl, wxChoice, wxSlider>(*control)) {
			continue;
		}
		const wxString tip = (*control)->GetToolTipText();
		const wxString beside = FindTextBeside(line, control);
		for (const wxString& name : {isPicture ? tip : wxString(), beside, above, tip}) {
			if (!name.empty()) {
				TellScreenReader(**control, name);
				break;
			}
		}
	}
}

wxString GetHeading(const std::vector<wxWindow*>& line)
{
	const bool isHeading = std::ranges::all_of(
	    line, [](const wxWindow* part) { return IsOneOf<wxStaticText, wxStaticBitmap>(part); });
	const auto text = std::ranges::find_if(line, HasText);
	return isHeading && text != line.end() ? GetText(*text) : wxString();
}

} // namespace layout
