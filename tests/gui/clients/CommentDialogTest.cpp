/*
 * Fills the comment dialog in three ways, from the file, from the clipboard and by typing, and
 * checks what the field keeps and what reaches the daemon.
 */
#include "gui/clients/CommentDialog.h"

#include <gtest/gtest.h>
#include <wx/choice.h>
#include <wx/textctrl.h>

#include "gui/clients/Clipboard.h"
#include "gui/mirror/DescribedTags.h"
#include "gui/mirror/WindowTest.h"
#include "support/window/Controls.h"

using CommentDialogTest = WindowTest;

TEST_F(CommentDialogTest, WhatAnotherProgramHasWrittenStaysWhole)
{
	CKnownFile file;
	file.comment = wxString('x', 80);
	const CCommentDialog dialog(nullptr, mirror, file);
	EXPECT_EQ(GetControl<wxTextCtrl>(dialog, IDW_COMMENT_TEXT).GetValue(), file.comment);
}

TEST_F(CommentDialogTest, APastedTextThatIsTooLongComesInAsFarAsThereIsRoom)
{
	CKnownFile file;
	file.comment = "old text";
	const CCommentDialog dialog(nullptr, mirror, file);
	auto& field = GetControl<wxTextCtrl>(dialog, IDW_COMMENT_TEXT);
	CopyTextToClipboard("new " + wxString('x', 80));
	field.SetSelection(0, 3);
	field.Paste();
	// There is room for 50 characters. The selected "old" goes and the 5 of " text" stay, which
	// leaves 45 for the paste: "new " and 41 of the 80 x.
	EXPECT_EQ(field.GetValue(), "new " + wxString('x', 41) + " text");
}

TEST_F(CommentDialogTest, TheUsersOpinionGoesToTheDaemon)
{
	Tell({WithChildren(CECTag(EC_TAG_KNOWNFILE, 1U), {CECTag(EC_TAG_PARTFILE_NAME, "film")})});
	const CCommentDialog dialog(nullptr, mirror, *mirror.knownfiles.Find(1));
	TypeInto(dialog, IDW_COMMENT_TEXT, "good");
	// The dialog is open already, and has to send the opinion for its file all the same.
	mirror.OnConnectionBack(true); // the daemon has started again meanwhile
	GetControl<wxChoice>(dialog, IDW_COMMENT_RATING).SetSelection(4);
	PressButton(dialog, IDW_COMMENT_APPLY);
	EXPECT_EQ(Describe(core.TakeLast().GetChildren()), "0400=0000 040e='good' 040f=4");
}
