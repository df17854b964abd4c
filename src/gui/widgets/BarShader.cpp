/*
 * Ranges of bytes are turned into colours in one row of pixel columns, which begin black, and
 * drawing repeats that row over the height of the bar, shaded from row to row. The file size has
 * to be set before the ranges, and these before Draw, since the columns aren't computed again. Two
 * free functions put a frame and a text over a bar.
 */
#include "gui/widgets/BarShader.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include <wx/bitmap.h>
#include <wx/dc.h>
#include <wx/image.h>

namespace {

uint8_t ToChannel(double value)
{
	// Clamped first, since a double out of range has no defined value as a byte. The cast drops
	// the fraction, so callers that round add 0.5.
	return static_cast<uint8_t>(std::clamp(value, 0.0, 255.0));
}

/// Adds a colour that covers only a part of the column.
void AddTo(CVarkColour& column, const CVarkColour& colour, double covered)
{
	column.red = ToChannel(column.red + colour.red * covered + 0.5);
	column.green = ToChannel(column.green + colour.green * covered + 0.5);
	column.blue = ToChannel(column.blue + colour.blue * covered + 0.5);
}

} // namespace

CVarkColour CVarkColour::Blend(double factor) const
{
	return {ToChannel(red * factor), ToChannel(green * factor), ToChannel(blue * factor)};
}

CBarShader::CBarShader(int height, int width) : m_height(height), m_columns(static_cast<std::size_t>(width))
{
}

void CBarShader::Set3DDepth(int depth)
{
	// BuildModifiers divides by 7 minus this, so the limit of 5 keeps its divisor at 2 or more.
	m_depth = std::clamp(depth, 1, 5);
}

void CBarShader::FillRange(uint64_t start, uint64_t end, const CVarkColour& colour)
{
	if (start >= end || start >= m_fileSize) {
		return;
	}
	const uint64_t behind = std::min(end, m_fileSize - 1) + 1;
	const uint64_t width = m_columns.size();
	// With 1000 bytes on 100 columns, bytes 5 to 24 reach from pixel 0.5 to 2.5: columns 0 and 2
	// get half of the colour added, and column 1 is overwritten with all of it.
	const uint64_t first = start * width / m_fileSize;
	// A range up to the end of the file would otherwise give the column behind the last one.
	const uint64_t last = std::min(behind * width / m_fileSize, width - 1);
	const auto toPixels = [&](uint64_t byte) {
		return static_cast<double>(byte) * static_cast<double>(width) / static_cast<double>(m_fileSize);
	};
	if (first == last) {
		AddTo(m_columns[first], colour, toPixels(behind) - toPixels(start));
		return;
	}
	AddTo(m_columns[first], colour, static_cast<double>(first + 1) - toPixels(start));
	std::fill(m_columns.begin() + static_cast<std::ptrdiff_t>(first) + 1,
	    m_columns.begin() + static_cast<std::ptrdiff_t>(last), colour);
	AddTo(m_columns[last], colour, toPixels(behind) - static_cast<double>(last));
}

/// How bright each row of the upper half is, as on a cylinder.
std::vector<double> CBarShader::BuildModifiers() const
{
	std::vector<double> modifiers(static_cast<std::size_t>(m_height + 1) / 2, 1);
	const double divisor = 7 - m_depth;
	// The angle grows from here towards a right angle at the middle row, which keeps its 1. Depth
	// 1 starts at 60 degrees, with 0.87 of the brightness, and depth 5 at 0, with black.
	const double top = std::numbers::pi * (0.5 - 1 / divisor);
	for (std::size_t i = 0; i + 1 < modifiers.size(); ++i) {
		const double way = static_cast<double>(i) / static_cast<double>(modifiers.size() - 1);
		modifiers[i] = std::sin(top + way * std::numbers::pi / divisor);
	}
	return modifiers;
}

void CBarShader::Draw(wxDC& dc, int x, int y, bool isFlat) const
{
	const auto half = static_cast<std::size_t>(m_height + 1) / 2;
	const std::vector<double> modifiers = isFlat ? std::vector<double>(half, 1) : BuildModifiers();
	wxImage image(static_cast<int>(m_columns.size()), m_height, false);
	unsigned char* pixels = image.GetData();
	const std::size_t rowSize = 3 * m_columns.size();
	for (std::size_t row = 0; row < half; ++row) {
		unsigned char* pixel = pixels + row * rowSize;
		for (const CVarkColour& column : m_columns) {
			*pixel++ = ToChannel(column.red * modifiers[row] + 0.5);
			*pixel++ = ToChannel(column.green * modifiers[row] + 0.5);
			*pixel++ = ToChannel(column.blue * modifiers[row] + 0.5);
		}
		// The lower half mirrors the upper one: of 6 rows, 0 to 2 go to 5, 4 and 3 as well.
		std::copy_n(pixels + row * rowSize, rowSize,
		    pixels + (static_cast<std::size_t>(m_height) - 1 - row) * rowSize);
	}
	dc.DrawBitmap(wxBitmap(image), x, y);
}

void DrawBarFrame(wxDC& dc, const wxRect& bar)
{
	dc.SetPen(wxColour(0x80, 0x85, 0x88));
	dc.SetBrush(*wxTRANSPARENT_BRUSH);
	dc.DrawRectangle(bar);
}

void DrawTextOnBar(wxDC& dc, const wxRect& bar, const wxString& text)
{
	const wxSize size = dc.GetTextExtent(text);
	const wxPoint at(bar.x + (bar.width - size.x) / 2, bar.y + (bar.height - size.y) / 2);
	dc.SetTextForeground(*wxBLACK);
	for (const wxPoint& corner : {wxPoint(-1, -1), wxPoint(1, -1), wxPoint(-1, 1), wxPoint(1, 1)}) {
		dc.DrawText(text, at + corner);
	}
	dc.SetTextForeground(*wxWHITE);
	dc.DrawText(text, at);
}
