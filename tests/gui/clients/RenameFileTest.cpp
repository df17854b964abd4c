#include "gui/clients/RenameFile.h"

#include <gtest/gtest.h>

#include "gui/mirror/WindowTest.h"
#include "support/window/Answers.h"
#include "support/window/Screen.h"

using RenameFileTest = WindowTest;

TEST_F(RenameFileTest, TheUserHearsAtOnceWhyAFileKeepsItsName)
{
	const TestWindow window([](wxWindow* parent) { return new wxPanel(parent); });
	Tell({WithChildren(CECTag(EC_TAG_KNOWNFILE, 7U), {CECTag(EC_TAG_PARTFILE_NAME, "a.avi")})});
	const CKnownFile& file = *mirror.knownfiles.Find(7);
	const Answers boxes(wxID_OK);

	for (const char* name : {"", "..", "films/a.avi"}) {
		EXPECT_FALSE(RenameFile(&window.GetFrame(), mirror, file, name)) << name;
	}
	EXPECT_EQ(boxes.texts.size(), 3);
	EXPECT_TRUE(RenameFile(&window.GetFrame(), mirror, file, "b.avi"));
	core.Refuse(EC_OP_RENAME_FILE, "Unable to rename file."); // there is one already
	PaintAll();
	EXPECT_EQ(boxes.texts.size(), 4);

	auto* dialog = new wxDialog(&window.GetFrame(), wxID_ANY, "");
	EXPECT_TRUE(RenameFile(dialog, mirror, file, "b.avi"));
	delete dialog; // "Ok" was its last button
	core.Refuse(EC_OP_RENAME_FILE, "Unable to rename file.");
	PaintAll();
	EXPECT_EQ(boxes.texts.size(), 5);
}
