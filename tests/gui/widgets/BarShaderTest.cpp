/*
 * Checks the bar by drawing it into a bitmap and reading the pixels back. The flat tests go
 * through GetColumns, which draws a single row of pixels and writes the red and blue of each
 * column as text, and the shading test goes through GetRows, which draws a single column and
 * returns its brightness. Both rely on Draw.
 */
#include "gui/widgets/BarShader.h"

#include <gtest/gtest.h>
#include <wx/bitmap.h>
#include <wx/dcmemory.h>
#include <wx/image.h>

namespace {

const CVarkColour RED(200, 0, 0);
const CVarkColour BLUE(0, 0, 100);

wxImage Draw(const CBarShader& bar, wxSize size, bool isFlat)
{
	wxBitmap bitmap(size);
	wxMemoryDC dc(bitmap);
	bar.Draw(dc, 0, 0, isFlat);
	// The bitmap has to leave the DC before its pixels are read.
	dc.SelectObject(wxNullBitmap);
	return bitmap.ConvertToImage();
}

/// The columns from the left, as "red/blue".
std::string GetColumns(const CBarShader& bar, int width)
{
	const wxImage image = Draw(bar, wxSize(width, 1), true);
	std::string columns;
	for (int x = 0; x < width; ++x) {
		columns += (x == 0 ? "" : " ") + std::to_string(image.GetRed(x, 0)) + "/" +
		           std::to_string(image.GetBlue(x, 0));
	}
	return columns;
}

/// How bright a white bar is, from top to bottom.
std::vector<int> GetRows(int height, int depth)
{
	CBarShader bar(height, 1);
	bar.Set3DDepth(depth);
	bar.SetFileSize(10);
	// The end of a range is inclusive, so 0 to 9 fills all 10 bytes, and red alone can stand for
	// the brightness of white.
	bar.FillRange(0, 9, {255, 255, 255});
	const wxImage image = Draw(bar, wxSize(1, height), false);
	std::vector<int> rows;
	for (int y = 0; y < height; ++y) {
		rows.push_back(image.GetRed(0, y));
	}
	return rows;
}

} // namespace

TEST(BarShader, RangesCoverTheirColumnsAndAreMixedWhereTheyMeet)
{
	struct Range {
		uint64_t start;
		uint64_t end;
		CVarkColour colour;
	};
	struct Case {
		std::vector<Range> ranges;
		const char* columns;
	};
	constexpr uint64_t SIZE = 100; // 25 bytes a column
	// A column is the average of its bytes, with uncovered ones black. With red up to 59, the
	// third column (50 to 74) has 10 red and 15 blue bytes: 200 * 10 / 25 = 80 and 100 * 15 / 25 =
	// 60. Ends past the file are cut off, even UINT64_MAX, where adding one would wrap to 0.
	// Ranges that start at the file's end, run backwards or have equal ends leave no colour.
	for (const Case& test : std::vector<Case>{
	         {{{0, 99, RED}}, "200/0 200/0 200/0 200/0"},
	         {{{0, 49, RED}, {50, 99, BLUE}}, "200/0 200/0 0/100 0/100"},
	         {{{0, 59, RED}, {60, 99, BLUE}}, "200/0 200/0 80/60 0/100"},
	         {{{30, 34, RED}}, "0/0 40/0 0/0 0/0"},
	         {{{50, 1000, RED}}, "0/0 0/0 200/0 200/0"},
	         {{{50, UINT64_MAX, RED}}, "0/0 0/0 200/0 200/0"},
	         {{{100, 200, RED}, {7, 7, RED}, {9, 3, RED}}, "0/0 0/0 0/0 0/0"},
	     }) {
		CBarShader bar(1, 4);
		bar.SetFileSize(SIZE);
		for (const Range& range : test.ranges) {
			bar.FillRange(range.start, range.end, range.colour);
		}
		EXPECT_EQ(GetColumns(bar, 4), test.columns);
	}
}

TEST(BarShader, AFileWithoutBytesIsAnEmptyBar)
{
	CBarShader bar(1, 1);
	bar.SetFileSize(0);
	bar.FillRange(0, 10, RED);
	EXPECT_EQ(GetColumns(bar, 1), "0/0");
}

TEST(BarShader, IsShadedLikeACylinder)
{
	const std::vector<int> steep = GetRows(16, 5);
	EXPECT_EQ(steep.front(), 0);
	EXPECT_EQ(steep[7], 255);
	EXPECT_EQ(steep[8], 255);
	// The shade mirrors around rows 7 and 8, the two middle ones of 16.
	EXPECT_EQ(steep, std::vector<int>(steep.rbegin(), steep.rend()));
	EXPECT_EQ(GetRows(16, 1).front(), 221);
	EXPECT_EQ(GetRows(3, 9), std::vector<int>({0, 255, 0})) << "as steep as it gets";
	// One or two rows have no darker edge, so they keep full brightness at a depth of 5.
	for (const int height : {1, 2}) {
		EXPECT_EQ(GetRows(height, 5), std::vector<int>(static_cast<std::size_t>(height), 255));
	}
}
