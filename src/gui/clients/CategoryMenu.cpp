#include "gui/clients/CategoryMenu.h"

#include <algorithm>

#include <wx/control.h>
#include <wx/menu.h>

#include "libs/common/StringFunctions.h"
#include "prefs/Preferences.h"

wxMenu* MakeCategoryMenu(const CPreferences& preferences, int firstId, const wxString& none)
{
	auto* menu = new wxMenu;
	menu->Append(firstId, none);
	const int count = std::min(static_cast<int>(preferences.GetCatCount()), MAX_CATEGORIES);
	for (int i = 1; i < count; ++i) {
		const wxString title =
		    wxControl::EscapeMnemonics(Shorten(preferences.GetCategory(static_cast<std::size_t>(i)).title));
		menu->Append(firstId + i, title.empty() ? wxString(" ") : title); // an empty one can't be shown
	}
	return menu;
}
