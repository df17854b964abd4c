/*
 * Checks that a single-line field drops the line end after pasted text and turns the ones inside
 * it into spaces, while a multi-line field keeps its lines.
 */
#include "gui/widgets/VarkTextCtrl.h"

#include <gtest/gtest.h>
#include <wx/panel.h>

#include "support/EventLoop.h"
#include "support/window/Screen.h"

TEST(VarkTextCtrl, ACopiedLineIsPastedWithoutItsEnd)
{
	const EventLoop loop;
	CVarkTextCtrl* field = nullptr;
	CVarkTextCtrl* lines = nullptr;
	const TestWindow window([&](wxWindow* parent) {
		auto* page = new wxPanel(parent);
		field = new CVarkTextCtrl(page);
		lines = new CVarkTextCtrl(page, wxID_ANY, "", wxDefaultPosition, wxDefaultSize, wxTE_MULTILINE);
		return page;
	});
	for (const auto& [pasted, expected] : std::vector<std::pair<const char*, const char*>>{
	         {"secret\n", "secret"}, {"two\r\nwords\r\n", "two words"}}) {
		// WriteText inserts at the cursor, so what the last case left would mix with this one.
		field->Clear();
		field->WriteText(pasted); // as the toolkit does
		EXPECT_EQ(field->GetValue(), expected);
	}
	lines->WriteText("one\ntwo");
	EXPECT_EQ(lines->GetNumberOfLines(), 2);
}
