/*
 * Runs the dialog for the server list on a temporary file and compares the file's bytes
 * afterwards: valid UTF-8 is saved as typed, while a file that can't be decoded leaves Ok disabled
 * and stays as it was.
 */
#include "gui/settings/EditServerListDlg.h"

#include <gtest/gtest.h>

#include "support/EventLoop.h"
#include "support/TempDir.h"
#include "support/window/Answers.h"
#include "support/window/Controls.h"

namespace {

/// Opens the list, and types a text if the user may save one. Returns whether he may.
bool Edit(const TempDir& dir, const wxString& typed)
{
	bool canSave = false;
	// Must exist before ShowModal, which returns only when the dialog has been closed.
	const DialogUser user([&](wxDialog& dialog) {
		canSave = GetControl(dialog, wxID_OK).IsThisEnabled();
		if (canSave) {
			dynamic_cast<wxTextCtrl&>(*wxWindow::FindFocus()).SetValue(typed);
		}
		PressButton(dialog, canSave ? wxID_OK : wxID_CANCEL);
	});
	EditServerListDlg(nullptr, "Edit server list", "One a line", CPath(wxString::FromUTF8(dir.File("list"))))
	    .ShowModal();
	return canSave;
}

} // namespace

TEST(EditServerList, WhatCannotBeReadIsNotOverwritten)
{
	EventLoop loop;
	const TempDir dir;
	EXPECT_TRUE(Edit(dir, wxString::FromUTF8("http://a.i2p/é\n")));
	EXPECT_EQ(ReadWholeFile(dir.File("list")), "http://a.i2p/é\n");

	// The byte FF occurs nowhere in valid UTF-8.
	WriteWholeFile(dir.File("list"), "http://\xFF");
	EXPECT_FALSE(Edit(dir, ""));
	EXPECT_EQ(ReadWholeFile(dir.File("list")), "http://\xFF");
}
