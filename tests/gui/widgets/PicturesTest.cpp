/*
 * Renders pictures by name into bitmaps and inspects their pixels, for size and content in one
 * test and for the colour of half-transparent edges in the other.
 */
#include "gui/widgets/Pictures.h"

#include <gtest/gtest.h>
#include <wx/image.h>

namespace {

// Needs a bitmap with an alpha channel, since GetAlpha returns null without one.
int CountOpaque(const wxBitmap& bitmap)
{
	const wxImage image = bitmap.ConvertToImage();
	const unsigned char* alpha = image.GetAlpha();
	return static_cast<int>(std::count(alpha, alpha + image.GetWidth() * image.GetHeight(), 255));
}

} // namespace

TEST(Pictures, EachIsDrawnInItsSizeAndTwiceThat)
{
	for (const auto& [names, size] : std::map<std::string, int>{{"search", 32}, {"globe plug-low:red", 16}}) {
		SCOPED_TRACE(names);
		const wxBitmapBundle picture = GetPicture(names, size);
		EXPECT_EQ(picture.GetDefaultSize(), wxSize(size, size));
		const wxBitmap large = picture.GetBitmap(wxSize(2 * size, 2 * size));
		EXPECT_EQ(large.GetSize(), wxSize(2 * size, 2 * size));
		// A low bar that only tells a drawn picture from an empty one: more than 16 solid pixels
		// of 4096 for a size of 32.
		EXPECT_GT(CountOpaque(large), size / 2);
	}
}

TEST(Pictures, TheirEdgesAreNotDark)
{
	const wxImage sign = GetPicture("stop:red", 32).GetBitmap(wxSize(32, 32)).ConvertToImage();
	for (int i = 0; i < 32 * 32; ++i) {
		if (sign.GetAlpha()[i] > 20) {
			// Alpha is kept apart from the colours, which take three bytes a pixel, so 3 * i is
			// the red of pixel i. An edge mixed with black would fail: a red of 220 at half
			// opacity would be 110.
			EXPECT_GT(sign.GetData()[3 * i], 180) << "pixel " << i << " of a red sign";
		}
	}
}
