#pragma once

#include <span>
#include <vector>

#include <wx/bitmap.h>
#include <wx/control.h>

/// A graph whose curves wander to the left, by one pixel with each new set of values. It remembers only their
/// picture, so a new size or range begins with an empty one.
class COScopeCtrl : public wxControl {
public:
	/// @param decimals of the numbers beside the graph
	COScopeCtrl(wxWindow* parent, std::size_t plots, int decimals);

	void SetRange(double lower, double upper, std::size_t plot);
	void SetRanges(double lower, double upper); ///< of all plots
	[[nodiscard]] double GetUpper(std::size_t plot) const { return m_plots.at(plot).upper; }
	void SetYUnits(const wxString& units);
	[[nodiscard]] bool AcceptsFocus() const override { return false; } ///< keys do nothing here

	bool SetBackgroundColour(const wxColour& colour) override;
	void SetGridColour(const wxColour& colour);
	void SetPlotColour(const wxColour& colour, std::size_t plot);

	/// Starts with an empty picture, unless it runs with this period already.
	/// @param period between two sets of values, in seconds
	void Reset(double period);
	void Stop(); ///< says so below the graph
	void Empty();

	using Values = std::vector<double>; ///< one for each plot; nothing is drawn for one that isn't a number
	/// @param sets the oldest first; those that don't fit into the picture cost nothing
	void AppendPoints(std::span<const Values> sets);
	/// How many sets the picture shows.
	[[nodiscard]] std::size_t GetRoom() const;

private:
	struct Plot {
		wxColour colour;
		double lower = 0;
		double upper = 0;
		double lastValue = 0; ///< not a number: its curve begins with the next one
	};

	void OnPaint(wxPaintEvent& event);
	void OnSize(wxSizeEvent& event);

	void DrawCurves(std::span<const Values> sets);
	void DrawTexts(wxDC& dc, const wxRect& area) const;
	[[nodiscard]] int GetRow(const Plot& plot, double value) const; ///< in the picture of the curves
	[[nodiscard]] wxRect GetPlotArea() const;
	[[nodiscard]] wxString GetTimeText() const;
	[[nodiscard]] wxString FormatBound(double bound) const;

	std::vector<Plot> m_plots;
	int m_decimals;
	wxString m_units;
	wxColour m_gridColour{0, 255, 255};
	double m_period = 1;
	bool m_isStopped = false;
	wxBitmap m_curves; ///< as large as the plot area
};
