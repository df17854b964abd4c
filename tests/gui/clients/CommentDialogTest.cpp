#include "gui/clients/CommentDialog.h"

#include <gtest/gtest.h>
#include <wx/textctrl.h>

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
