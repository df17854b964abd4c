/*
 * Turns lines of pieces into windows and nested sizers. The functions that fill a window do so as
 * soon as they get the lines, while the others return pieces that make their windows later, so
 * that pieces can hold lines and these hold pieces again. CArrangement serves both: its
 * constructor makes and names the controls, then Arrange puts them into rows, columns and margins.
 * Where a piece goes is decided by its plan: its kind, and whether it is wide, tall or apart.
 */
#include "gui/layout/Layout.h"

#include <algorithm>

#include <wx/dialog.h>
#include <wx/notebook.h>
#include <wx/panel.h>
#include <wx/sizer.h>
#include <wx/splitter.h>
#include <wx/statbox.h>
#include <wx/textctrl.h>

#include "gui/layout/ControlNames.h"
#include "gui/layout/NoLabel.h"
#include "gui/layout/Piece.h"
#include "gui/widgets/DesktopLook.h"
#include "gui/widgets/ScrolledPage.h"

namespace layout {

namespace {

// In pixels, which the toolkit scales.
constexpr int SMALL_GAP = 6;
constexpr int WIDE_GAP = 12;
constexpr int INDENT = 20;

// The margin in pixels between the lines and the edge of their window.
enum Edge {
	NO_EDGE = 0,
	PANE_EDGE = SMALL_GAP, ///< lists touch it
	DIALOG_EDGE = WIDE_GAP,
};

bool IsWide(const CPiece& piece)
{
	return piece.GetPlan().isWide;
}

// A value takes spare room in a row even if it isn't marked as wide. Within a side, where IsWide
// decides, it doesn't.
bool IsWideInColumns(const CPiece& piece)
{
	return IsWide(piece) || piece.GetPlan().kind == Kind::VALUE;
}

bool IsApart(const CPiece& piece)
{
	return piece.GetPlan().isApart;
}

bool IsTall(const CPiece& piece)
{
	return piece.GetPlan().isTall;
}

bool IsLineTall(const CLine& line)
{
	return std::ranges::any_of(line.pieces, IsTall);
}

bool IsLineApart(const CLine& line)
{
	return std::ranges::any_of(line.pieces, IsApart);
}

// Whether a line goes without margins. A split alone in its line does so with each edge, a tall
// list alone in its line only in a pane: in a dialog it keeps 12 pixels. The line must have a
// piece, as the first one is read.
bool IsTouching(const CLine& line, Edge edge)
{
	const Kind kind = line.pieces.front().GetPlan().kind;
	return line.pieces.size() == 1 && !IsLineApart(line) &&
	       (kind == Kind::SPLIT || (kind >= Kind::OWN && edge == PANE_EDGE && IsLineTall(line)));
}

// A value beside a field is 12 pixels away from it on either side, two values are 6 pixels apart.
int GetGap(const CPiece& left, const CPiece& right)
{
	const auto isLabelOf = [](const CPiece& label, const CPiece& control) {
		const Kind kind = control.GetPlan().kind;
		return label.GetPlan().kind <= Kind::VALUE && (kind == Kind::CONTROL || kind == Kind::FIELD);
	};
	return isLabelOf(left, right) || isLabelOf(right, left) || IsApart(left) || IsApart(right) ? WIDE_GAP
	                                                                                           : SMALL_GAP;
}

int GetGap(const CLine& upper, const CLine& lower)
{
	return IsLineApart(upper) || IsLineApart(lower) ? WIDE_GAP : SMALL_GAP;
}

/// How a piece stands beside the others in its line.
int GetUpright(const CPiece& piece, bool isLineTall)
{
	const Kind kind = piece.GetPlan().kind;
	return kind >= Kind::PANE || (kind == Kind::OWN && isLineTall) ? int{wxEXPAND}
	                                                               : int{wxALIGN_CENTRE_VERTICAL};
}

/// What stands in a column is as wide as the widest of it.
class CCell : public wxBoxSizer {
public:
	using Column = std::vector<CCell*>;

	explicit CCell(std::shared_ptr<Column> column) : wxBoxSizer(wxHORIZONTAL), m_column(std::move(column))
	{
		m_column->push_back(this);
	}
	// The other cells go through the column whenever they are measured, and would otherwise meet a
	// deleted one.
	~CCell() override { std::erase(*m_column, this); }

	// Takes the greatest width in the column, but its own height. With cells 40, 75 and 60 pixels
	// wide, each asks for 75. The base class is named in the calls because the overridden method
	// would call itself without end.
	wxSize CalcMin() override
	{
		wxSize size;
		for (CCell* cell : *m_column) {
			size.IncTo(wxSize(cell->wxBoxSizer::CalcMin().x, 0));
		}
		return {size.x, wxBoxSizer::CalcMin().y};
	}

private:
	// Shared, since the cells live on in their sizers when the arrangement that made the column is
	// gone.
	std::shared_ptr<Column> m_column;
};

/// Lines in one window, one below the other.
class CArrangement {
public:
	// Makes the controls line by line, which also gives the order in which the tab key reaches
	// them. In a group the parent is the frame, whose title serves as the first heading.
	CArrangement(const std::vector<CLine>& lines, const Place& place)
	{
		const auto* frame = dynamic_cast<const wxStaticBox*>(place.parent);
		wxString above = frame == nullptr ? wxString() : frame->GetLabelText();
		for (const CLine& line : lines) {
			Row& row = m_rows.emplace_back(line);
			std::vector<wxWindow*> controls;
			for (const CPiece& piece : line.pieces) {
				wxSizerItem* item = row.items.emplace_back(Make(piece, place));
				// The left border is only for the indent; gaps between pieces are added around
				// their cells.
				item->SetFlag(GetUpright(piece, IsLineTall(line)) | wxLEFT);
				item->SetBorder(piece.GetPlan().isIndented ? INDENT : 0);
				if (piece.GetPlan().kind < Kind::OWN) { // else it has named its own
					AddControls(*item, controls);
				}
			}
			NameControls(controls, above);
			// A heading holds for the lines below it until another one comes.
			if (const wxString heading = GetHeading(controls); !heading.empty()) {
				above = heading;
			}
		}
	}

	// To be called once, as it hands the items over to the sizers. The caller has to give the
	// result to a window or to another sizer, which then owns it.
	wxSizer* Arrange(Edge edge)
	{
		const int inset = GetInset();
		auto* sizer = new wxBoxSizer(wxVERTICAL);
		for (size_t i = 0; i < m_rows.size(); ++i) {
			const Row& row = m_rows[i];
			// The margin is at the sides, above the first row and below the last; between rows
			// there is only a gap. Two plain rows in a dialog have 12 pixels above them, 6 between
			// them and 12 below.
			const int margin = IsTouching(row.line, edge) ? 0 : int{edge};
			const bool isInset = !IsLineApart(row.line) && row.line.pieces.front().GetPlan().kind < Kind::OWN;
			const int side = isInset ? margin + inset : margin;
			const int above = i == 0 ? margin : GetGap(m_rows[i - 1].line, row.line);
			auto* framed = new wxBoxSizer(wxHORIZONTAL);
			framed->Add(ArrangeRow(row), wxSizerFlags(1).Expand().Border(wxLEFT | wxRIGHT, side));
			// The flag becomes a proportion of 0 or 1, so tall lines share the spare height and
			// others keep theirs.
			sizer->Add(framed, wxSizerFlags(IsLineTall(row.line)).Expand().Border(wxTOP, above));
			if (i + 1 == m_rows.size()) {
				sizer->AddSpacer(margin);
			}
		}
		return sizer;
	}

private:
	struct Row {
		explicit Row(const CLine& aLine) : line(aLine) {}

		/// The first piece grows when no other does.
		[[nodiscard]] bool IsGrowing(size_t column) const
		{
			return IsWideInColumns(line.pieces[column]) ||
			       (column == 0 && std::ranges::none_of(line.pieces, IsWideInColumns));
		}

		// Only a reference, so the lines have to outlive the arrangement.
		const CLine& line;
		// No sizer owns the items until ArrangeRow adds them, so Arrange has to follow the
		// constructor.
		std::vector<wxSizerItem*> items;
	};

	/// Rows with frames stand for themselves.
	wxSizer* MakeCell(const Row& row, size_t column)
	{
		// A growing cell is left out of the column, for its width would be forced on the cells
		// above and below it.
		if (row.IsGrowing(column) || IsLineApart(row.line)) {
			return new wxBoxSizer(wxHORIZONTAL);
		}
		// Columns are counted by the place of a piece in its line, so the second pieces of two
		// lines share one width.
		while (m_columns.size() <= column) {
			m_columns.push_back(std::make_shared<CCell::Column>());
		}
		return new CCell(m_columns[column]);
	}

	/// What stands beside frames is as far from the edge as what stands in them.
	[[nodiscard]] int GetInset() const
	{
		// Looks at the first item of each row and takes the first frame that it finds. A frame
		// with side borders of 5 pixels gives 11, as Group puts a gap of 6 around its content.
		for (const Row& row : m_rows) {
			if (const auto* frame = dynamic_cast<wxStaticBoxSizer*>(row.items.front()->GetSizer())) {
				int top = 0;
				int other = 0;
				frame->GetStaticBox()->GetBordersForSizer(&top, &other);
				return other + SMALL_GAP;
			}
		}
		return 0;
	}

	wxSizer* ArrangeRow(const Row& row)
	{
		auto* sizer = new wxBoxSizer(wxHORIZONTAL);
		for (size_t i = 0; i < row.items.size(); ++i) {
			const CPiece& piece = row.line.pieces[i];
			// False only for a first piece that grows for want of a wide one and is of a small
			// kind, such as a lone check box: its cell takes the spare width, while the control
			// keeps its own.
			const bool isFilling =
			    IsWideInColumns(piece) || !row.IsGrowing(i) || piece.GetPlan().kind >= Kind::FIELD;
			wxSizerItem* item = row.items[i];
			item->SetProportion(isFilling ? 1 : 0);
			wxSizer* cell = MakeCell(row, i);
			cell->Add(item);
			const int gap = i == 0 ? 0 : GetGap(row.line.pieces[i - 1], piece);
			sizer->Add(cell, wxSizerFlags(row.IsGrowing(i)).Expand().Border(wxLEFT, gap));
		}
		return sizer;
	}

	std::vector<Row> m_rows;
	std::vector<std::shared_ptr<CCell::Column>> m_columns;
};

/// The toolkit's would never become smaller than what it holds is now.
class CFrame : public CNoLabel<wxStaticBox> {
	using CNoLabel::CNoLabel;

	// Room for the title alone; what the frame holds is measured by its sizer.
	wxSize DoGetBestSize() const override { return GetTextExtent(GetLabelText()) + wxSize(12, 0); }
};

/// It scrolls sideways and never up or down, as its lists do that themselves.
class CWidePart : public CScrolledPage {
public:
	explicit CWidePart(wxWindow* parent)
	    : CScrolledPage(parent, wxID_ANY, wxDefaultPosition, wxSize(400, 400)) // its content needs some room
	{
		// A rate of 0 turns off scrolling up and down.
		SetScrollRate(GetCharWidth(), 0);
	}

	// Needs the sizer that SetLines gives it. When the window is 400 pixels wide and the content
	// needs 650, the result is 650 and there is something to scroll; with 300 needed it is 400,
	// and the content fills the window.
	wxSize GetBestVirtualSize() const override
	{
		const wxSize size = GetClientSize();
		return {std::max(size.x, GetSizer()->CalcMin().x), size.y};
	}
};

/// The toolkit deletes the sizer with the window.
void SetLines(wxWindow* window, const std::vector<CLine>& lines, Edge edge)
{
	window->SetSizer(CArrangement(lines, {window, {}}).Arrange(edge));
	FollowDesktop(*window);
}

wxWindow* MakePane(wxWindow* parent, const CPiece& content)
{
	auto* pane = new wxPanel(parent);
	const std::vector<CLine>& lines = content.GetPlan().lines;
	// A piece made by Lines is opened here, so its lines get the margins of the pane and a list
	// among them can touch the edge. A piece without lines in its plan becomes the only line.
	SetLines(pane, lines.empty() ? std::vector<CLine>{content} : lines, PANE_EDGE);
	return pane;
}

/// @return whether there is one
bool FocusFirstEmptyField(const wxWindow& window)
{
	// Goes down into each child before the next one, and stops at the first match, so one field at
	// most gets the focus.
	return std::ranges::any_of(window.GetChildren(), [](wxWindow* child) {
		const auto* field = dynamic_cast<wxTextCtrl*>(child);
		if (field != nullptr && field->IsThisEnabled() && field->IsEditable() && field->IsEmpty()) {
			child->SetFocus();
			return true;
		}
		return FocusFirstEmptyField(*child);
	});
}

/// A piece that consists of lines.
CPiece::Plan PlanLines(const std::vector<CLine>& lines, std::function<wxSizerItem*(const Place&)> make)
{
	CPiece::Plan plan{Kind::PANE, std::move(make)};
	// Passed on from the inner lines, so that the line around them gets spare height and wide gaps
	// as if their pieces stood in it.
	plan.isTall = std::ranges::any_of(lines, IsLineTall);
	plan.isApart = std::ranges::any_of(lines, IsLineApart);
	return plan;
}

// Puts pieces beside each other that count as one for the line around them, so the columns there
// don't reach into it.
CPiece MakeSide(const std::vector<CPiece>& pieces, bool isApart = false)
{
	const bool isTall = std::ranges::any_of(pieces, IsTall);
	const auto make = [pieces, isTall](const Place& place) {
		auto* sizer = new wxBoxSizer(wxHORIZONTAL);
		std::vector<wxWindow*> controls;
		for (size_t i = 0; i < pieces.size(); ++i) {
			wxSizerItem* item = Make(pieces[i], place);
			item->SetProportion(IsWide(pieces[i]) ? 1 : 0);
			item->SetFlag(GetUpright(pieces[i], isTall) | wxLEFT);
			item->SetBorder(i == 0 ? 0 : GetGap(pieces[i - 1], pieces[i]));
			sizer->Add(item);
			AddControls(*item, controls);
		}
		// No heading is known here. A side that remains a FIELD is also gathered by the line
		// around it, which names the controls again with its own texts and heading; for a PANE
		// that doesn't happen.
		NameControls(controls, "");
		return new wxSizerItem(sizer);
	};
	CPiece::Plan plan{Kind::FIELD, make};
	plan.isTall = isTall;
	plan.isApart = isApart || std::ranges::any_of(pieces, IsApart);
	// A FIELD would be centred at its own height, whereas GetUpright stretches a PANE.
	if (plan.isTall || plan.isApart) {
		plan.kind = Kind::PANE;
	}
	return CPiece(plan);
}

CPiece MakeSplit(wxWindowID id, const CPiece& first, const CPiece& second, wxSplitMode mode)
{
	const auto make = [id, first, second, mode](const Place& place) {
		constexpr int LEAST_PANE = 20;
		auto* splitter =
		    new wxSplitterWindow(place.parent, id, wxDefaultPosition, wxDefaultSize, wxSP_LIVE_UPDATE);
		// With a least size above 0, the user can't close a pane by dragging the sash to the edge.
		splitter->SetMinimumPaneSize(LEAST_PANE);
		// Both panes share a change in size: 100 pixels more give 50 to each.
		splitter->SetSashGravity(0.5);
		wxWindow* firstPane = MakePane(splitter, first);
		wxWindow* secondPane = MakePane(splitter, second);
		if (mode == wxSPLIT_HORIZONTAL) {
			splitter->SplitHorizontally(firstPane, secondPane);
		} else {
			splitter->SplitVertically(firstPane, secondPane);
		}
		return new wxSizerItem(splitter);
	};
	CPiece::Plan plan{Kind::SPLIT, make};
	plan.isTall = true;
	return CPiece(plan).Widen();
}

} // namespace

// The result keeps only a pointer to the window, so it has to be called while that exists.
std::function<void(std::initializer_list<CLine>)> Fill(wxWindow* window)
{
	return [window](std::initializer_list<CLine> lines) {
		SetLines(window, lines, DIALOG_EDGE);
		if (auto* dialog = dynamic_cast<wxDialog*>(window)) {
			// Lets the toolkit make the content scroll when the dialog is too large for the
			// screen.
			dialog->SetLayoutAdaptationMode(wxDIALOG_ADAPTATION_MODE_ENABLED);
			// Also fits the dialog to its content and makes that its least size, so the lines must
			// be in place before.
			dialog->GetSizer()->SetSizeHints(dialog);
			dialog->Bind(wxEVT_INIT_DIALOG, [dialog](wxInitDialogEvent& event) {
				event.Skip(); // fills the fields
				// Skip only marks the event, and the handler that fills the fields runs after this
				// one. Which fields are empty is known only later.
				dialog->CallAfter([dialog] { FocusFirstEmptyField(*dialog); });
			});
		}
	};
}

std::function<void(std::initializer_list<CLine>)> FillPart(wxWindow* window)
{
	return [window](std::initializer_list<CLine> lines) { SetLines(window, lines, PANE_EDGE); };
}

std::function<void(std::initializer_list<CLine>)> FillWidePart(wxWindow* window)
{
	return [window](std::initializer_list<CLine> lines) {
		auto* part = new CWidePart(window);
		SetLines(part, lines, PANE_EDGE);
		// Comes after SetLines, because the size is computed from the sizer that this sets.
		part->SetVirtualSize(part->GetBestVirtualSize());
		auto* sizer = new wxBoxSizer(wxVERTICAL);
		sizer->Add(part, wxSizerFlags(1).Expand());
		window->SetSizer(sizer);
	};
}

std::function<void(std::initializer_list<CLine>)> FillInner(wxWindow* window)
{
	return [window](std::initializer_list<CLine> lines) { SetLines(window, lines, NO_EDGE); };
}

CPiece Lines(std::initializer_list<CLine> lines)
{
	// The elements of an initializer_list are gone when the piece is made, so the function below
	// needs a copy.
	const std::vector<CLine> copy(lines);
	const auto make = [copy](const Place& place) {
		return new wxSizerItem(CArrangement(copy, place).Arrange(NO_EDGE));
	};
	CPiece::Plan plan = PlanLines(copy, make);
	// Kept for MakePane, which arranges the lines itself with other margins instead of calling the
	// function.
	plan.lines = copy;
	return CPiece(plan);
}

std::function<CPiece(std::initializer_list<CLine>)> Group(const wxString& title)
{
	return [title](std::initializer_list<CLine> lines) {
		// Without a title there is no frame, and the piece behaves as plain lines do in gaps and
		// columns.
		if (title.empty()) {
			return Lines(lines);
		}
		const std::vector<CLine> copy(lines);
		const auto make = [title, copy](const Place& place) {
			auto* box = new CFrame(place.parent, wxID_ANY, title);
			auto* sizer = new wxStaticBoxSizer(box, wxVERTICAL);
			// The controls are children of the frame and not of the window around it, which is
			// also how the arrangement finds the title.
			sizer->Add(CArrangement(copy, {box, {}}).Arrange(NO_EDGE),
			    wxSizerFlags(1).Expand().Border(wxALL, SMALL_GAP));
			return new wxSizerItem(sizer);
		};
		CPiece::Plan plan = PlanLines(copy, make);
		plan.isApart = true;
		return CPiece(plan);
	};
}

std::function<CPiece(std::initializer_list<CLine>)> Pane(wxWindowID id)
{
	return [id](std::initializer_list<CLine> lines) {
		const std::vector<CLine> copy(lines);
		const auto make = [id, copy](const Place& place) {
			auto* pane = new wxPanel(place.parent, id);
			// The lines around the pane have margins already, so it adds none.
			SetLines(pane, copy, NO_EDGE);
			return new wxSizerItem(pane);
		};
		return CPiece(PlanLines(copy, make));
	};
}

CPiece Side(std::initializer_list<CPiece> pieces)
{
	return MakeSide(pieces);
}

CPiece Buttons(std::initializer_list<CPiece> buttons)
{
	std::vector<CPiece> centred{Gap()};
	centred.insert(centred.end(), buttons);
	centred.push_back(Gap());
	// Being apart gives the row 12 pixels to the line above it and keeps it out of the columns.
	return MakeSide(centred, true);
}

CPiece Split(wxWindowID id, CPiece top, CPiece bottom)
{
	return MakeSplit(id, top, bottom, wxSPLIT_HORIZONTAL);
}

CPiece SplitSideways(wxWindowID id, CPiece left, CPiece right)
{
	return MakeSplit(id, left, right, wxSPLIT_VERTICAL);
}

CPiece Notebook(wxWindowID id, std::initializer_list<Tab> tabs)
{
	const std::vector<Tab> copy(tabs);
	const auto make = [id, copy](const Place& place) {
		auto* notebook = new wxNotebook(place.parent, id);
		for (const Tab& tab : copy) {
			// Pages have to be children of the notebook, so it is the parent for MakePane.
			notebook->AddPage(MakePane(notebook, tab.page), tab.title);
		}
		return new wxSizerItem(notebook);
	};
	CPiece::Plan plan{Kind::PANE, make};
	// Set whatever the tabs hold, so the line with the notebook takes spare height even when its
	// pages have only low controls.
	plan.isTall = true;
	return CPiece(plan).Widen();
}

} // namespace layout
