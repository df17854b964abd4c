#pragma once

#include <wx/window.h>

/// A small box in one colour: the key to a graph.
class CColorFrameCtrl : public wxWindow {
public:
	CColorFrameCtrl(wxWindow* parent, wxWindowID id, int width, int height);

	void SetBackgroundBrushColour(const wxColour& colour);
	[[nodiscard]] bool AcceptsFocus() const override { return false; } ///< keys do nothing here

private:
	void OnPaint(wxPaintEvent& event);

	wxColour m_colour{*wxBLACK};
};
