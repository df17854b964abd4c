#include "gui/widgets/Pictures.h"

#include <gtest/gtest.h>
#include <wx/image.h>

namespace {

struct Family {
	const char* name;
	wxBitmapBundle (*get)(int index);
	int count;
	int size;                    ///< of most
	std::map<int, int> others{}; ///< sizes by index
};

const Family FAMILIES[] = {
    {"connStatusImages", connStatusImages, 7, 16},
    {"transferStatusImages", transferStatusImages, 4, 16},
    {"connButtonImages", connButtonImages, 3, 32},
    {"smallIcons", smallIcons, 27, 16},
    {"smallStateIcons", smallStateIcons, 2, 16},
    {"guiImages", guiImages, 34, 16,
        {{12, 32}, {16, 22}, {17, 18}, {18, 22}, {20, 32}, {21, 32}, {22, 32}, {23, 32}, {24, 32}, {25, 32},
            {26, 32}, {27, 32}, {29, 32}, {31, 15}, {32, 32}, {33, 32}}},
    {"clientImages", clientImages, CLIENT_IMAGE_COUNT, 16},
};

int CountOpaque(const wxBitmap& bitmap)
{
	const wxImage image = bitmap.ConvertToImage();
	const unsigned char* alpha = image.GetAlpha();
	return static_cast<int>(std::count(alpha, alpha + image.GetWidth() * image.GetHeight(), 255));
}

} // namespace

TEST(Pictures, EachIsDrawnInItsSizeAndTwiceThat)
{
	for (const Family& family : FAMILIES) {
		for (int i = 0; i < family.count; ++i) {
			SCOPED_TRACE(std::string(family.name) + " " + std::to_string(i));
			const wxBitmapBundle picture = family.get(i);
			const int size = family.others.contains(i) ? family.others.at(i) : family.size;
			EXPECT_EQ(picture.GetDefaultSize(), wxSize(size, size));
			const wxBitmap large = picture.GetBitmap(wxSize(2 * size, 2 * size));
			EXPECT_EQ(large.GetSize(), wxSize(2 * size, 2 * size));
			EXPECT_GT(CountOpaque(large), size / 2);
		}
		EXPECT_FALSE(family.get(-1).IsOk()) << family.name;
		EXPECT_FALSE(family.get(family.count).IsOk()) << family.name;
	}
}

TEST(Pictures, TheirEdgesAreNotDark)
{
	const wxImage sign = connButtonImages(1).GetBitmap(wxSize(32, 32)).ConvertToImage();
	for (int i = 0; i < 32 * 32; ++i) {
		if (sign.GetAlpha()[i] > 20) {
			EXPECT_GT(sign.GetData()[3 * i], 180) << "pixel " << i << " of a red sign";
		}
	}
}
