/*
 * Finds names for controls that show no text themselves, out of the texts around them. AddControls
 * flattens nested sizers into a line of windows, NameControls searches that line for each control,
 * and GetHeading tells which text a line can lend to those below it. The windows have to come in
 * the order in which they stand, as that alone tells left from right.
 */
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

// True for derived classes, too.
template <typename... Controls>
bool IsOneOf(const wxWindow* window)
{
	return (... || (dynamic_cast<const Controls*>(window) != nullptr));
}

/// Empty for what is no name, such as a colon between two fields.
wxString GetText(const wxWindow* window)
{
	const wxString text = IsOneOf<wxStaticText, wxCheckBox, wxRadioButton>(window)
	                          ? wxControl::RemoveMnemonics(window->GetLabel())
	                          : wxString();
	return std::ranges::any_of(text, [](wxUniChar character) { return wxIsalnum(character); }) ? text
	                                                                                           : wxString();
}

bool HasText(const wxWindow* window)
{
	return !GetText(window).empty();
}

bool NeedsName(const wxWindow* window)
{
	return IsOneOf<wxBitmapButton, wxTextCtrl, wxSpinCtrl, wxChoice, wxSlider>(window);
}

struct TextBefore {
	wxString text;
	bool isOfOther = false; ///< another control is nearer to it
};

/// The nearest to the left. What stands to the right is a unit.
TextBefore FindTextBefore(const std::vector<wxWindow*>& line, std::vector<wxWindow*>::const_iterator control)
{
	// The reverse iterator begins with the window just before the control, so the search goes
	// leftwards and doesn't meet the control itself. With "Port", a field and a choice, the choice
	// finds "Port", but with isOfOther set, as the field is between them.
	const auto start = std::make_reverse_iterator(control);
	const auto left = std::find_if(start, line.rend(), HasText);
	return left == line.rend() ? TextBefore{}
	                           : TextBefore{GetText(*left), std::any_of(start, left, NeedsName)};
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
		if (!NeedsName(*control)) {
			continue;
		}
		const wxString tip = (*control)->GetToolTipText();
		const TextBefore before = FindTextBefore(line, control);
		const bool isTipBetter = IsOneOf<wxBitmapButton>(*control) || before.isOfOther;
		// The first that isn't empty wins. The tip stands here twice: it comes first for picture
		// buttons and for controls whose text belongs to another, and last for the others.
		for (const wxString& name : {isTipBetter ? tip : wxString(), before.text, above, tip}) {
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
	    line, [](const wxWindow* part) { return IsOneOf<wxStaticText, wxStaticBitmap, wxCheckBox>(part); });
	// An empty line passes the test above, but has no text and so gives no heading.
	const auto text = std::ranges::find_if(line, HasText);
	return isHeading && text != line.end() ? GetText(*text) : wxString();
}

} // namespace layout
