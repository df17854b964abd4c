/*
 * Writes small skins as zip files, switches to them and looks at the middle pixel of the pictures
 * that GetPicture then returns. UseSkin changes the pictures for all later calls, so the order of
 * the calls matters within a test. Each skin has a single plain colour, which tells its pictures
 * from the built-in ones.
 */
#include "gui/widgets/Skin.h"

#include <gtest/gtest.h>
#include <wx/image.h>
#include <wx/wfstream.h>
#include <wx/zipstrm.h>

#include "gui/widgets/Pictures.h"
#include "support/CapturedLog.h"
#include "support/TempDir.h"

namespace {

/// A skin of pictures in one colour.
void WriteSkin(const std::string& file, const std::map<std::string, wxSize>& pictures, const wxColour& colour)
{
	wxFFileOutputStream output(file);
	// Declared after the file stream and so destroyed before it, which lets the zip write its
	// closing directory while the file is still open.
	wxZipOutputStream zip(output);
	for (const auto& [name, size] : pictures) {
		wxImage image(size);
		image.SetRGB(wxRect(size), colour.Red(), colour.Green(), colour.Blue());
		zip.PutNextEntry(name + ".png");
		image.SaveFile(zip, wxBITMAP_TYPE_PNG);
	}
}

wxColour GetMiddle(const wxBitmapBundle& picture)
{
	const wxSize size = picture.GetDefaultSize();
	const wxImage image = picture.GetBitmap(size).ConvertToImage();
	return {image.GetRed(size.x / 2, size.y / 2), image.GetGreen(size.x / 2, size.y / 2),
	    image.GetBlue(size.x / 2, size.y / 2)};
}

} // namespace

TEST(Skin, ItsPicturesStandInForOursWhateverTheirSize)
{
	const TempDir directory;
	const CapturedLog log;
	const std::string skin = directory.File("a.zip");
	// Names in a skin differ from ours: Client_Transfer stands in for face-happy and Client_Friend
	// for friend. The sizes are odd on purpose of the test, as 13 x 7 still has to come out as 16
	// x 16.
	WriteSkin(skin, {{"Client_Transfer", {32, 16}}, {"Client_Friend", {13, 7}}, {"Toolbar_Search", {32, 32}}},
	    *wxRED);
	UseSkin(skin);
	EXPECT_EQ(GetMiddle(GetPicture("face-happy")), *wxRED);
	EXPECT_EQ(GetMiddle(GetPicture("friend")), *wxRED);
	EXPECT_EQ(GetPicture("friend").GetDefaultSize(), wxSize(16, 16));
	EXPECT_EQ(GetMiddle(GetPicture("search", 32)), *wxRED);

	// This skin has no picture for software-p, so ours is used and a warning names the missing
	// one.
	EXPECT_NE(GetMiddle(GetPicture("software-p")), *wxRED);
	EXPECT_TRUE(log.Contains("Warning: Can't load icon for Client_Pelda"));

	const std::string next = directory.File("b.zip");
	WriteSkin(next, {{"Client_Transfer", {16, 16}}}, *wxBLUE);
	UseSkin(next);
	EXPECT_EQ(GetMiddle(GetPicture("face-happy")), *wxBLUE);
	// The new skin lacks Client_Friend, so the red picture must give way to ours instead of
	// staying behind.
	EXPECT_NE(GetMiddle(GetPicture("friend")), *wxRED) << "left from the skin before";

	UseSkin("- default -");
	EXPECT_NE(GetMiddle(GetPicture("face-happy")), *wxBLUE);
}

TEST(Skin, AnEndlessPictureIsNotUsed)
{
	const TempDir directory;
	const CapturedLog log;
	const std::string skin = directory.File("a.zip");
	// Of the two, 3000 x 3000 pixels are refused and 256 x 256 are taken, so one oversized picture
	// doesn't rule out the rest of its skin.
	WriteSkin(skin, {{"Client_Transfer", {3000, 3000}}, {"Client_Friend", {256, 256}}}, *wxRED);
	UseSkin(skin);
	EXPECT_NE(GetMiddle(GetPicture("face-happy")), *wxRED);
	EXPECT_EQ(GetMiddle(GetPicture("friend")), *wxRED);
	UseSkin("");
}

TEST(Skin, AMissingOneIsToldAndOurPicturesStay)
{
	const CapturedLog log;
	UseSkin("User:gone.zip");
	// The prefix "User:" leads to a file in a skins directory.
	EXPECT_TRUE(log.Contains("skins/gone.zip' does not exist"));
	EXPECT_TRUE(GetPicture("face-happy").IsOk());
	UseSkin("User:gone.zip");
	// Counts the lines since the start of the test, so neither the picture nor the second try may
	// have added one.
	EXPECT_EQ(log.Lines().size(), 1U) << "once";
}
