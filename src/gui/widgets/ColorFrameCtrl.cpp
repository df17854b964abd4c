/*
 * Paints a box of fixed size in its colour, with grey edges at the top and left and white ones at
 * the right and bottom.
 */
#include "gui/widgets/ColorFrameCtrl.h"

#include <wx/dcclient.h>

CColorFrameCtrl::CColorFrameCtrl(wxWindow* parent, wxWindowID id, int width, int height)
    : wxWindow(parent, id, wxDefaultPosition, wxSize(width, height))
{
	SetMinSize(wxSize(width, height));
	SetMaxSize(wxSize(width, height));
	Bind(wxEVT_PAINT, &CColorFrameCtrl::OnPaint, this);
}

void CColorFrameCtrl::SetBackgroundBrushColour(const wxColour& colour)
{
	m_colour = colour;
	Refresh(false);
}

/// The frame looks sunken.
void CColorFrameCtrl::OnPaint(wxPaintEvent& /*event*/)
{
	wxPaintDC dc(this);
	const wxSize size = GetClientSize();
	const int right = size.x - 1;
	const int bottom = size.y - 1;
	dc.SetPen(*wxBLACK_PEN);
	dc.SetBrush(m_colour);
	dc.DrawRectangle(1, 1, size.x - 2, size.y - 2);
	dc.SetPen(*wxWHITE_PEN);
	dc.DrawLine(right, 0, right, bottom);
	dc.DrawLine(right, bottom, 0, bottom);
	dc.SetPen(*wxGREY_PEN);
	// DrawLine leaves out its end point, so this one starts a pixel further right to cover that
	// corner, and the next one draws the corner at the left.
	dc.DrawLine(right + 1, 0, 0, 0);
	dc.DrawLine(0, 0, 0, bottom + 1);
}
