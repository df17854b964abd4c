/*
 * Builds the category menu from titles that are full of menu syntax, and checks that each entry's
 * command still leads to its own category.
 */
#include "gui/clients/CategoryMenu.h"

#include <gtest/gtest.h>
#include <wx/menu.h>

#include "gui/mirror/WindowTest.h"

namespace {

constexpr int FIRST_ID = 100;

using CategoryMenu = WindowTest;

} // namespace

TEST_F(CategoryMenu, DownloadsCanBePutIntoACategoryWhateverItIsCalled)
{
	const std::vector<const char*> titles{"Films\tCtrl+A", "two\nlines", "R&B", "\t"};
	for (const char* const title : titles) {
		mirror.preferences.AddCat({.incomingDir = CPath("/films"), .title = title, .comment = {}});
	}
	const std::unique_ptr<wxMenu> menu(MakeCategoryMenu(mirror.preferences, FIRST_ID, "none"));
	wxEvtHandler list;
	unsigned chosen = 0;
	BindCategoryMenu(list, mirror.preferences, FIRST_ID, [&](unsigned category) { chosen = category; });
	for (unsigned category = 1; category <= titles.size(); ++category) {
		// Category n answers to FIRST_ID + n: the third title, "R&B", has the id 103. FIRST_ID
		// itself isn't sent here.
		wxCommandEvent command(wxEVT_MENU, FIRST_ID + static_cast<int>(category));
		command.SetEventObject(menu.get());
		list.ProcessEvent(command);
		EXPECT_EQ(chosen, category) << titles[category - 1];
	}
}
