/*
 * The curves live in a bitmap of their own, to which AppendPoints adds columns at the right after
 * moving the rest to the left; OnPaint puts the frame, texts and grid around and over it. Values
 * aren't kept, except the last one of each plot, from which its next line starts. So whatever
 * changes the scale, the colours in the bitmap or its size goes through Empty, which makes a new
 * bitmap and has every curve begin afresh. There must be at least one plot, since the first one
 * gives the numbers at the side.
 */
#include "gui/widgets/OScopeCtrl.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include <wx/dcbuffer.h>
#include <wx/dcmemory.h>
#include <wx/graphics.h>

#include "data/SizeText.h"
#include "libs/common/Format.h"

namespace {

constexpr int GRID_LINES = 5;
constexpr int TEXT_GAP = 4;

const wxColour PLOT_COLOURS[] = {
    {255, 0, 0},
    {255, 192, 192},
    {255, 255, 0},
    {255, 160, 0},
    {160, 96, 0},
    {0, 255, 0},
    {0, 160, 0},
    {0, 0, 255},
    {0, 160, 255},
    {0, 255, 255},
    {0, 160, 160},
    {192, 192, 255},
    {255, 0, 255},
    {160, 0, 160},
    {255, 255, 255},
};

} // namespace

COScopeCtrl::COScopeCtrl(wxWindow* parent, std::size_t plots, int decimals)
    : wxControl(parent, wxID_ANY, wxDefaultPosition, wxDefaultSize, wxBORDER_NONE), m_plots(plots),
      m_decimals(decimals)
{
	for (std::size_t i = 0; i < plots; ++i) {
		// Plots beyond the end of the table are all white.
		m_plots[i].colour = i < std::size(PLOT_COLOURS) ? PLOT_COLOURS[i] : *wxWHITE;
	}
	SetFont(wxFontInfo(10).Family(wxFONTFAMILY_SWISS));
	SetBackgroundStyle(wxBG_STYLE_PAINT);
	// This leads to Empty, which makes the first bitmap and measures texts for its size, so the
	// font has to be set before.
	SetBackgroundColour(*wxBLACK);
	Bind(wxEVT_PAINT, &COScopeCtrl::OnPaint, this);
	Bind(wxEVT_SIZE, &COScopeCtrl::OnSize, this);
}

void COScopeCtrl::SetRange(double lower, double upper, std::size_t plot)
{
	Plot& changed = m_plots.at(plot);
	if (changed.lower != lower || changed.upper != upper) {
		changed.lower = lower;
		changed.upper = upper;
		// The old curves were drawn to the old scale and can't be converted.
		Empty();
	}
}

void COScopeCtrl::SetRanges(double lower, double upper)
{
	for (std::size_t i = 0; i < m_plots.size(); ++i) {
		SetRange(lower, upper, i);
	}
}

void COScopeCtrl::SetYUnits(const wxString& units)
{
	m_units = units;
	// Wider units can move the left edge of the plot area, and with it the size of the bitmap.
	Empty();
}

bool COScopeCtrl::SetBackgroundColour(const wxColour& colour)
{
	if (!wxControl::SetBackgroundColour(colour)) {
		return false;
	}
	Empty();
	return true;
}

void COScopeCtrl::SetGridColour(const wxColour& colour)
{
	m_gridColour = colour;
	// The grid isn't part of the bitmap, so the curves can stay.
	Refresh(false);
}

void COScopeCtrl::SetPlotColour(const wxColour& colour, std::size_t plot)
{
	if (m_plots.at(plot).colour != colour) {
		m_plots[plot].colour = colour;
		Empty();
	}
}

void COScopeCtrl::Reset(double period)
{
	if (m_isStopped || m_period != period) {
		m_isStopped = false;
		m_period = period;
		Empty();
	}
}

void COScopeCtrl::Stop()
{
	m_isStopped = true;
	Refresh(false);
}

void COScopeCtrl::AppendPoints(std::span<const Values> sets)
{
	if (m_curves.IsOk()) {
		// Only the newest sets that fit are drawn; the older ones would have left the picture at
		// once.
		DrawCurves(sets.last(std::min(sets.size(), GetRoom())));
		Refresh(false);
	}
}

std::size_t COScopeCtrl::GetRoom() const
{
	// A bitmap 300 wide takes 299 sets: the first goes to column 1, and its line starts in column
	// 0.
	return m_curves.IsOk() ? static_cast<std::size_t>(m_curves.GetWidth() - 1)
	                       : 0; // lines begin a column before
}

void COScopeCtrl::DrawCurves(std::span<const Values> sets)
{
	const wxSize size = m_curves.GetSize();
	const int firstColumn = size.x - static_cast<int>(sets.size());
	wxMemoryDC dc(m_curves);
	dc.GetGraphicsContext()->SetAntialiasMode(wxANTIALIAS_NONE); // else short lines come out dim
	// With 3 new sets on a width of 300, columns 3 to 299 move to 0 to 296, and 297 to 299 are
	// cleared for the new lines. The old picture has to move before that, or its newest part would
	// be lost.
	dc.Blit(0, 0, firstColumn, size.y, &dc, size.x - firstColumn, 0);
	dc.SetPen(*wxTRANSPARENT_PEN);
	dc.SetBrush(GetBackgroundColour());
	dc.DrawRectangle(firstColumn, 0, size.x - firstColumn, size.y);
	for (std::size_t i = 0; i < m_plots.size(); ++i) {
		Plot& plot = m_plots[i];
		dc.SetPen(plot.colour);
		int column = firstColumn;
		for (const Values& values : sets) {
			// A gap needs both checks: no line leads to a missing value, and none leads away from
			// it.
			if (!std::isnan(plot.lastValue) && !std::isnan(values[i])) {
				dc.DrawLine(column - 1, GetRow(plot, plot.lastValue), column, GetRow(plot, values[i]));
			}
			plot.lastValue = values[i];
			++column;
		}
	}
}

void COScopeCtrl::OnPaint(wxPaintEvent& /*event*/)
{
	wxAutoBufferedPaintDC dc(this);
	dc.SetBackground(GetBackgroundColour());
	dc.Clear();
	const wxRect area = GetPlotArea();
	dc.SetPen(m_gridColour);
	dc.SetBrush(*wxTRANSPARENT_BRUSH);
	dc.DrawRectangle(wxRect(area).Inflate(1));
	DrawTexts(dc, area);
	if (m_curves.IsOk()) {
		dc.DrawBitmap(m_curves, area.GetPosition());
	}
	// The grid comes after the bitmap, which is opaque and would hide it.
	dc.SetPen(wxPen(m_gridColour, 1, wxPENSTYLE_LONG_DASH));
	for (int i = 1; i <= GRID_LINES; ++i) {
		const int y = area.y + i * area.height / (GRID_LINES + 1);
		dc.DrawLine(area.x, y, area.GetRight(), y);
	}
}

void COScopeCtrl::OnSize(wxSizeEvent& event)
{
	event.Skip();
	// Size events that leave the plot area as it was don't cost the user the curves.
	if (!m_curves.IsOk() || m_curves.GetSize() != GetPlotArea().GetSize()) {
		Empty();
	}
}

void COScopeCtrl::Empty()
{
	m_curves = wxBitmap(GetPlotArea().GetSize());
	wxMemoryDC dc(m_curves);
	dc.SetBackground(GetBackgroundColour());
	dc.Clear();
	for (Plot& plot : m_plots) {
		plot.lastValue = std::numeric_limits<double>::quiet_NaN();
	}
	Refresh(false);
}

int COScopeCtrl::GetRow(const Plot& plot, double value) const
{
	const int bottom = m_curves.GetHeight() - 1;
	// Values out of range run along the edge. These two checks also catch each value when both
	// bounds are equal, which would make the division below one by zero. In a height of 100 with
	// bounds 0 and 50, the value 25 gives row 99 - 50 = 49.
	if (value <= plot.lower) {
		return bottom;
	}
	if (value >= plot.upper) {
		return 1;
	}
	return bottom - static_cast<int>((value - plot.lower) * m_curves.GetHeight() / (plot.upper - plot.lower));
}

/// The numbers stand on its left, the time below.
wxRect COScopeCtrl::GetPlotArea() const
{
	int left = 46;
	// The widest text decides, with room for the gap and the frame, which lies one pixel outside
	// the area.
	for (const wxString& text : {FormatBound(m_plots[0].upper), FormatBound(m_plots[0].lower), m_units}) {
		left = std::max(left, GetTextExtent(text).x + TEXT_GAP + 1);
	}
	constexpr int TOP = 10;
	const wxSize size = GetClientSize();
	// At least 2 pixels each way, however small the window: the bitmap stays valid and has room
	// for one set.
	return {left, TOP, std::max(size.x - left - 14, 2), std::max(size.y - TOP - 25, 2)};
}

void COScopeCtrl::DrawTexts(wxDC& dc, const wxRect& area) const
{
	dc.SetFont(GetFont());
	dc.SetTextForeground(m_gridColour);
	const auto drawBeside = [&](const wxString& text, int y) {
		dc.DrawText(text, area.x - TEXT_GAP - dc.GetTextExtent(text).x, y);
	};
	drawBeside(FormatBound(m_plots[0].upper), area.y - 7);
	drawBeside(FormatBound(m_plots[0].lower), area.GetBottom());
	drawBeside(m_units, area.y + (area.height - dc.GetCharHeight()) / 2);
	const wxString time = GetTimeText();
	dc.DrawText(time, area.x + (area.width - dc.GetTextExtent(time).x) / 2, area.GetBottom() + 4);
}

/// How long a value stays in the picture.
wxString COScopeCtrl::GetTimeText() const
{
	// One column is one period: 3 seconds on a width of 300 give 900 seconds. The period is
	// rounded to whole seconds before it is multiplied.
	const wxString duration =
	    FormatDuration(static_cast<uint32_t>(std::lround(m_period) * m_curves.GetWidth()));
	return m_isStopped ? CFormat(_("Disabled [%s]")) % duration : duration;
}

wxString COScopeCtrl::FormatBound(double bound) const
{
	return wxString::Format("%.*f", m_decimals, bound);
}
