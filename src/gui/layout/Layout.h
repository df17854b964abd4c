#pragma once

#include <functional>
#include <initializer_list>
#include <memory>
#include <vector>

#include <wx/bmpbndl.h>
#include <wx/string.h>
#include <wx/validate.h>
#include <wx/window.h>

/// Windows are written the way they look, line by line:
///
///     Fill(this)({
///         {Text(_("Title :")), Field(IDW_TITLE).Grow()},
///         Check(IDW_LIMIT, _("Limit the speed")),
///         {Text(_("Download")).Indented(), Number(IDW_SPEED, 0, 100).OnlyWith(IDW_LIMIT)},
///         Buttons({Button(wxID_OK, _("OK")).Default(), Button(wxID_CANCEL, _("Cancel"))}),
///     });
///
/// Distances, alignment and the least sizes come from here, so pages set none.
namespace layout {

/// A control, or an arrangement of others. Nothing exists before Fill.
class CPiece {
public:
	/// Takes the room that is left in its line. A control of one's own, such as a list, also takes what is
	/// left between the lines, and so does whatever it stands in.
	CPiece Grow() &&;
	CPiece Widen() &&;    ///< takes the room that is left in its line, and no more
	CPiece Indented() &&; ///< belongs to what is above it
	CPiece Off() &&;      ///< always disabled
	// Enabled only while the check box or radio button is ticked, or isn't. Several of these add up. A check
	// box shows no tick while one is missing that it needs.
	CPiece OnlyWith(wxWindowID checkBox) &&;
	CPiece OnlyWithout(wxWindowID checkBox) &&;
	/// What the control shows. The toolkit fills it when the dialog opens, and reads it on OK.
	CPiece Shows(const wxValidator& value) &&;
	CPiece Tip(const wxString& text) &&;
	CPiece Named(const wxString& windowName) &&;
	CPiece Spoken(const wxString& name) &&; ///< what screen readers call a list; fields have their texts
	/// In pixels; it is never smaller than its content.
	CPiece Least(int width, int height = wxDefaultCoord) &&;
	CPiece Default() &&; ///< the button that Enter presses
	CPiece First() &&;   ///< a dialog opens with the focus here, and not in its first empty field

	struct Plan;
	explicit CPiece(Plan plan);
	[[nodiscard]] const Plan& GetPlan() const { return *m_plan; }

private:
	CPiece With(std::function<void(wxWindow&)> change) &&;
	Plan& Change(); ///< copies have their own

	std::shared_ptr<Plan> m_plan;
};

/// A piece, or several beside each other. These stand in columns, which all lines of one arrangement share.
/// The room that is left goes to the pieces that grow, or when none does, to the first: so the last ones end
/// at one right edge.
class CLine {
public:
	CLine(CPiece piece) : pieces{std::move(piece)} {}
	CLine(std::initializer_list<CPiece> several) : pieces(several) {}

	std::vector<CPiece> pieces;
};

/// Makes the controls and arranges them in the window: Fill(window)({...}). A dialog gets the size that they
/// need; on a screen that is too small, all scrolls but its buttons.
std::function<void(std::initializer_list<CLine>)> Fill(wxWindow* window);
/// The same for a part of a window, such as a bar: its edge is narrow, and lists and notebooks touch it.
std::function<void(std::initializer_list<CLine>)> FillPart(wxWindow* window);
/// The same for a page with long lines: it scrolls sideways where they have no room.
std::function<void(std::initializer_list<CLine>)> FillWidePart(wxWindow* window);
/// The same for what stands among other controls and ends where they do: it has no edge.
std::function<void(std::initializer_list<CLine>)> FillInner(wxWindow* window);

// Arrangements.
CPiece Lines(std::initializer_list<CLine> lines);
/// Lines in a frame: Group(title)({...}). Without a title there is none.
std::function<CPiece(std::initializer_list<CLine>)> Group(const wxString& title);
/// Lines in a window of their own, which the page finds by its id to hide and show them: Pane(id)({...}).
std::function<CPiece(std::initializer_list<CLine>)> Pane(wxWindowID id);
/// Beside each other, whatever stands in the columns of other lines.
CPiece Side(std::initializer_list<CPiece> pieces);
CPiece Buttons(std::initializer_list<CPiece> buttons); ///< in the middle, at the foot of a dialog
CPiece Gap();                                          ///< takes the room that is left between its neighbours
CPiece Separator();                                    ///< an upright line between its neighbours
CPiece Split(wxWindowID id, CPiece top, CPiece bottom); ///< with a sash between them
CPiece SplitSideways(wxWindowID id, CPiece left, CPiece right);
struct Tab {
	wxString title;
	CPiece page;
};
CPiece Notebook(wxWindowID id, std::initializer_list<Tab> tabs);

// Controls.
CPiece Text(const wxString& text, wxWindowID id = wxID_ANY);
CPiece Value(wxWindowID id, const wxString& text); ///< a text that changes, in blue; in columns it grows
/// Changes a text of the window, and makes room for it.
/// @return whether it was another one
bool ShowText(const wxWindow& window, wxWindowID id, const wxString& text);
CPiece Picture(const wxBitmapBundle& picture, wxWindowID id = wxID_ANY);
CPiece Check(wxWindowID id, const wxString& text);
CPiece Number(wxWindowID id, int least, int most);
/// @param style wxTE_PASSWORD, wxTE_PROCESS_ENTER ...
CPiece Field(wxWindowID id, const wxString& text = {}, long style = 0);
CPiece Choice(wxWindowID id, const std::vector<wxString>& choices = {});
/// Radio buttons in a frame.
/// @param style wxRA_SPECIFY_COLS: one below the other; wxRA_SPECIFY_ROWS: side by side
CPiece Radio(wxWindowID id, const wxString& title, const std::vector<wxString>& choices,
    long style = wxRA_SPECIFY_COLS);
CPiece FirstOption(wxWindowID id, const wxString& text); ///< the first radio button of several
CPiece Option(wxWindowID id, const wxString& text);
CPiece Slider(wxWindowID id, int least, int most);
CPiece Gauge(wxWindowID id); ///< from 0 to 100
CPiece Button(wxWindowID id, const wxString& text);
CPiece Button(wxWindowID id, const wxBitmapBundle& picture);
CPiece Own(std::function<wxWindow*(wxWindow* parent)> make); ///< any other control

} // namespace layout
