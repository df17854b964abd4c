/*
 * Renames a file of the mirror, and checks what the user gets to see when a name is refused,
 * either at once by the program or later by the daemon. Answers closes the message boxes and keeps
 * their texts, while Typist fills in the questions for a name.
 */
#include "gui/clients/RenameFile.h"

#include <gtest/gtest.h>
#include <wx/textdlg.h>

#include "gui/mirror/WindowTest.h"
#include "support/window/Answers.h"
#include "support/window/Screen.h"

using RenameFileTest = WindowTest;

namespace {

/// Types a name into each question for one, and agrees to all.
class Typist : public wxModalDialogHook {
public:
	explicit Typist(std::vector<wxString> names) : m_names(std::move(names)) { Register(); }

	std::vector<wxString> found; ///< what the questions began with

private:
	int Enter(wxDialog* dialog) override
	{
		if (auto* const question = dynamic_cast<wxTextEntryDialog*>(dialog)) {
			found.push_back(question->GetValue());
			question->SetValue(m_names.at(found.size() - 1));
		}
		// Any result but wxID_NONE keeps the dialog from being shown, and ShowModal() returns it
		// as the user's answer.
		return wxID_OK;
	}

	std::vector<wxString> m_names;
};

} // namespace

TEST_F(RenameFileTest, TheUserHearsAtOnceWhyAFileKeepsItsName)
{
	const TestWindow window([](wxWindow* parent) { return new wxPanel(parent); });
	Tell({WithChildren(CECTag(EC_TAG_KNOWNFILE, 7U), {CECTag(EC_TAG_PARTFILE_NAME, "a.avi")})});
	const CKnownFile& file = *mirror.knownfiles.Find(7);
	const Answers boxes(wxID_OK);

	// These names fail before anything is sent: each call returns false and brings up one box.
	for (const char* name : {"", "..", "films/a.avi"}) {
		EXPECT_FALSE(RenameFile(&window.GetFrame(), mirror, file, name)) << name;
	}
	EXPECT_EQ(boxes.texts.size(), 3);
	EXPECT_TRUE(RenameFile(&window.GetFrame(), mirror, file, "b.avi"));
	// The call above has returned true because the request went out. The refusal comes later, and
	// its box only with the events that PaintAll() lets run.
	core.Refuse(EC_OP_RENAME_FILE, "Unable to rename file."); // there is one already
	PaintAll();
	EXPECT_EQ(boxes.texts.size(), 4);

	auto* dialog = new wxDialog(&window.GetFrame(), wxID_ANY, "");
	EXPECT_TRUE(RenameFile(dialog, mirror, file, "b.avi"));
	// The window that asked is gone before the refusal arrives, yet the user must still get the
	// fifth box.
	delete dialog; // "Ok" was its last button
	core.Refuse(EC_OP_RENAME_FILE, "Unable to rename file.");
	PaintAll();
	EXPECT_EQ(boxes.texts.size(), 5);
}

TEST_F(RenameFileTest, ANameThatIsRefusedCanBeCorrected)
{
	const TestWindow window([](wxWindow* parent) { return new wxPanel(parent); });
	const wxString oldName = wxString::FromUTF8("שלום.avi"); // an invisible mark in it would be copied
	Tell({WithChildren(CECTag(EC_TAG_KNOWNFILE, 7U), {CECTag(EC_TAG_PARTFILE_NAME, oldName)})});
	const Typist typist({"AC/DC.avi", "AC-DC.avi"});
	AskForNewName(&window.GetFrame(), mirror, *mirror.knownfiles.Find(7));
	// The second question begins with the refused name and not with the old one, so that the user
	// can correct it.
	EXPECT_EQ(typist.found, (std::vector<wxString>{oldName, "AC/DC.avi"}));
	const CECPacket request = core.Answer(EC_OP_RENAME_FILE, CECPacket(EC_OP_NOOP));
	EXPECT_EQ(request.GetTagByNameSafe(EC_TAG_PARTFILE_NAME).GetStringData(), "AC-DC.avi");
}
