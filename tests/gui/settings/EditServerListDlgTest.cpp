#include "gui/settings/EditServerListDlg.h"

#include <gtest/gtest.h>
#include <wx/modalhook.h>

#include "support/EventLoop.h"
#include "support/TempDir.h"
#include "support/window/Screen.h"

namespace {

/// Types a text and presses a button, as soon as the dialog is there.
class Editor : public wxModalDialogHook {
public:
	Editor(const TempDir& dir, const wxString& typed) : m_typed(typed)
	{
		Register();
		EditServerListDlg(
		    nullptr, "Edit server list", "One a line", CPath(wxString::FromUTF8(dir.File("list"))))
		    .ShowModal();
	}
	bool canSave = false;

protected:
	int Enter(wxDialog* dialog) override
	{
		canSave = dialog->FindWindow(wxID_OK)->IsThisEnabled();
		if (canSave) {
			dynamic_cast<wxTextCtrl&>(*wxWindow::FindFocus()).SetValue(m_typed);
			wxCommandEvent ok(wxEVT_BUTTON, wxID_OK);
			dialog->CallAfter([dialog, ok]() mutable { dialog->ProcessWindowEvent(ok); });
			return wxID_NONE;
		}
		return wxID_CANCEL;
	}

private:
	wxString m_typed;
};

} // namespace

TEST(EditServerList, WhatCannotBeReadIsNotOverwritten)
{
	EventLoop loop;
	const TempDir dir;
	EXPECT_TRUE(Editor(dir, wxString::FromUTF8("http://a.i2p/é\n")).canSave);
	EXPECT_EQ(ReadWholeFile(dir.File("list")), "http://a.i2p/é\n");

	WriteWholeFile(dir.File("list"), "http://\xFF");
	EXPECT_FALSE(Editor(dir, "").canSave);
	EXPECT_EQ(ReadWholeFile(dir.File("list")), "http://\xFF");
}
