/*
 * Describes single controls as pieces: a kind and a function that makes the window later, when the
 * layout knows its parent. What that function needs is captured by value, since the arguments are
 * gone by then. The kind decides how the layout aligns, stretches and spaces the control. ShowText
 * is for later: it changes a label that has been made and arranges the windows around it anew.
 */
#include <algorithm>

#include <wx/bmpbuttn.h>
#include <wx/button.h>
#include <wx/choice.h>
#include <wx/gauge.h>
#include <wx/radiobox.h>
#include <wx/radiobut.h>
#include <wx/sizer.h>
#include <wx/slider.h>
#include <wx/spinctrl.h>
#include <wx/statbmp.h>
#include <wx/statline.h>
#include <wx/stattext.h>

#include "gui/layout/NoLabel.h"
#include "gui/layout/Piece.h"
#include "gui/widgets/Colours.h"
#include "gui/widgets/DesktopLook.h"
#include "gui/widgets/VarkTextCtrl.h"
#include "libs/common/StringFunctions.h"

namespace layout {

namespace {

// The window belongs to its parent, and the item to the sizer that it is added to.
CPiece Control(Kind kind, std::function<wxWindow*(wxWindow* parent)> make)
{
	return CPiece(
	    {kind, [make = std::move(make)](const Place& place) { return new wxSizerItem(make(place.parent)); }});
}

using CText = CNoLabel<wxStaticText>;

/// A very long text is shortened in the middle, for it would widen its window.
class CValueText : public CText {
public:
	CValueText(wxWindow* parent, wxWindowID id, const wxString& text)
	    : CText(parent, id, text, wxDefaultPosition, wxDefaultSize, wxST_ELLIPSIZE_MIDDLE)
	{
		SetTextColour(*this, *wxBLUE);
		InvalidateBestSize(); // the toolkit has asked before there was DoGetBestSize
	}

private:
	wxSize DoGetBestSize() const override
	{
		constexpr int MOST_CHARACTERS = 36;
		const wxSize size = wxStaticText::DoGetBestSize();
		// With characters 8 pixels wide, a text of 500 pixels asks for 288 and one of 100 pixels
		// for 100. The layout may still give it more.
		return {std::min(size.x, MOST_CHARACTERS * GetCharWidth()), size.y};
	}
};

wxArrayString ToArray(const std::vector<wxString>& texts)
{
	wxArrayString array;
	for (const wxString& text : texts) {
		array.push_back(text);
	}
	return array;
}

} // namespace

// Has no size of its own and lives on spare room. Buttons puts one at either end, which centres
// what is between them.
CPiece Gap()
{
	return CPiece({Kind::CONTROL, [](const Place&) { return new wxSizerItem(0, 0, 0, 0, 0); }}).Grow();
}

CPiece Separator()
{
	return Control(Kind::PANE, [](wxWindow* parent) {
		return new wxStaticLine(parent, wxID_ANY, wxDefaultPosition, wxDefaultSize, wxLI_VERTICAL);
	});
}

CPiece Text(const wxString& text, wxWindowID id)
{
	return Control(Kind::LABEL, [=](wxWindow* parent) { return new CText(parent, id, text); });
}

CPiece Value(wxWindowID id, const wxString& text)
{
	return Control(Kind::VALUE, [=](wxWindow* parent) { return new CValueText(parent, id, text); });
}

// There has to be a wxStaticText with this id in the window, as the result of the search is used
// at once.
bool ShowText(const wxWindow& window, wxWindowID id, const wxString& text)
{
	constexpr std::size_t LONGEST = 1000; // the toolkit thinks long over megabytes
	auto& label = *static_cast<wxStaticText*>(window.FindWindow(id));
	// Shortening comes first, so that the other steps have little to go through.
	const wxString shown = InDesktopOrder(label, OneLine(Shorten(text, LONGEST)));
	// Compares the text as it would be shown, so an update with the same text costs no new
	// arrangement. Both label methods treat "&" as plain text, so "A & B" is found equal the next
	// time.
	if (label.GetLabelText() == shown) {
		return false;
	}
	label.SetLabelText(shown);
	// Scrolled pages may lie at more than one depth around the label, so the loop goes on to the
	// outermost window.
	for (wxWindow* outer = label.GetParent(); outer != nullptr; outer = outer->GetParent()) {
		FitScrolled(*outer);
	}
	wxWindow* arranged = label.GetParent(); // a frame's content is arranged by its page
	// Goes up to the nearest window with a sizer, and no further than the top-level one.
	while (arranged->GetSizer() == nullptr && !arranged->IsTopLevel()) {
		arranged = arranged->GetParent();
	}
	arranged->Layout();
	return true;
}

CPiece Picture(const wxBitmapBundle& picture, wxWindowID id)
{
	return Control(Kind::LABEL, [=](wxWindow* parent) { return new wxStaticBitmap(parent, id, picture); });
}

CPiece Check(wxWindowID id, const wxString& text)
{
	return Control(Kind::CONTROL, [=](wxWindow* parent) { return new CDependentCheckBox(parent, id, text); });
}

CPiece Number(wxWindowID id, int least, int most)
{
	constexpr int WIDTH_WITH_BUTTONS = 116;
	return Control(Kind::CONTROL, [=](wxWindow* parent) {
		// The least value is also the one that it starts with.
		return new wxSpinCtrl(
		    parent, id, {}, wxDefaultPosition, wxDefaultSize, wxSP_ARROW_KEYS, least, most, least);
	}).Least(WIDTH_WITH_BUTTONS);
}

CPiece Field(wxWindowID id, const wxString& text, long style)
{
	// The kind lets it fill its cell even where it grows only as the first of its line.
	return Control(Kind::FIELD, [=](wxWindow* parent) {
		return new CVarkTextCtrl(parent, id, text, wxDefaultPosition, wxDefaultSize, style);
	});
}

CPiece Choice(wxWindowID id, const std::vector<wxString>& choices)
{
	return Control(Kind::FIELD, [=](wxWindow* parent) {
		return new wxChoice(parent, id, wxDefaultPosition, wxDefaultSize, ToArray(choices));
	});
}

CPiece Radio(wxWindowID id, const wxString& title, const std::vector<wxString>& choices, long style)
{
	const auto make = [=](const Place& place) {
		// The 1 is the number of columns or of rows, as the style says.
		return new wxSizerItem(new CNoLabel<wxRadioBox>(
		    place.parent, id, title, wxDefaultPosition, wxDefaultSize, ToArray(choices), 1, style));
	};
	CPiece::Plan plan{Kind::FIELD, make};
	// The box draws a frame of its own, so it gets the wide gaps and stays out of the common
	// columns.
	plan.isApart = true;
	return CPiece(plan);
}

// Starts a new group of radio buttons. The toolkit adds those made after it until the next one
// with wxRB_GROUP, so the order of the pieces decides what belongs together.
CPiece FirstOption(wxWindowID id, const wxString& text)
{
	return Control(Kind::CONTROL, [=](wxWindow* parent) {
		return new wxRadioButton(parent, id, text, wxDefaultPosition, wxDefaultSize, wxRB_GROUP);
	});
}

CPiece Option(wxWindowID id, const wxString& text)
{
	return Control(Kind::CONTROL, [=](wxWindow* parent) { return new wxRadioButton(parent, id, text); });
}

CPiece Slider(wxWindowID id, int least, int most)
{
	return Control(
	    Kind::FIELD, [=](wxWindow* parent) { return new wxSlider(parent, id, least, least, most); });
}

CPiece Gauge(wxWindowID id)
{
	constexpr int LEAST_WIDTH = 10; // the toolkit's would make windows wider than small screens
	return Control(Kind::FIELD, [=](wxWindow* parent) {
		// Its values go from 0 to 100.
		auto* gauge = new wxGauge(parent, id, 100);
		gauge->SetMinSize(wxSize(LEAST_WIDTH, wxDefaultCoord));
		return gauge;
	});
}

CPiece Button(wxWindowID id, const wxString& text)
{
	return Control(Kind::CONTROL, [=](wxWindow* parent) { return new wxButton(parent, id, text); });
}

CPiece Button(wxWindowID id, const wxBitmapBundle& picture)
{
	return Control(Kind::CONTROL, [=](wxWindow* parent) { return new wxBitmapButton(parent, id, picture); });
}

CPiece Own(std::function<wxWindow*(wxWindow* parent)> make)
{
	// This kind is stretched upright in a tall line and centred in others.
	return Control(Kind::OWN, std::move(make));
}

} // namespace layout
