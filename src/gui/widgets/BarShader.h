#pragma once

#include <cstdint>
#include <vector>

#include <wx/gdicmn.h>
#include <wx/string.h>

class wxDC;

/// The colour of a bar. Lists draw hundreds of bars, so it is no more than its three parts.
struct CVarkColour {
	CVarkColour() = default;
	CVarkColour(uint8_t aRed, uint8_t aGreen, uint8_t aBlue) : red(aRed), green(aGreen), blue(aBlue) {}

	/// Below 1 it becomes darker, above it lighter.
	[[nodiscard]] CVarkColour Blend(double factor) const;

	friend bool operator==(const CVarkColour&, const CVarkColour&) = default;

	uint8_t red = 0;
	uint8_t green = 0;
	uint8_t blue = 0;
};

/// A bar that tells which bytes of a file are in which state.
class CBarShader {
public:
	CBarShader(int height, int width);

	void Set3DDepth(int depth); ///< from 1, which is nearly flat, to 5
	void SetFileSize(uint64_t size) { m_fileSize = size; }

	/// Both ends belong to the range. Ranges that share a column of pixels are mixed there.
	void FillRange(uint64_t start, uint64_t end, const CVarkColour& colour);

	/// @param isFlat without the shading
	void Draw(wxDC& dc, int x, int y, bool isFlat) const;

private:
	[[nodiscard]] std::vector<double> BuildModifiers() const;

	int m_height;
	int m_depth = 1;
	uint64_t m_fileSize = 1;
	std::vector<CVarkColour> m_columns;
};

/// So that a bar stands out from its row, whatever their colours.
void DrawBarFrame(wxDC& dc, const wxRect& bar);

/// In the middle of the bar, white with a black edge.
void DrawTextOnBar(wxDC& dc, const wxRect& bar, const wxString& text);
