/*
 * Builds a menu of the download categories and turns a chosen command back into a category. A
 * command's id is firstId plus the index, but the categories may shift while the menu is open, so
 * the handler compares the item's label with the present ones and searches by it if need be. Both
 * functions must be given the same firstId.
 */
#include "gui/clients/CategoryMenu.h"

#include <algorithm>
#include <optional>
#include <utility>

#include <wx/control.h>
#include <wx/menu.h>

#include "libs/common/StringFunctions.h"
#include "prefs/Preferences.h"

namespace {

constexpr int MAX_CATEGORIES = 100;

/// Nothing when it has gone.
std::optional<unsigned> FindChosenCategory(
    const CPreferences& preferences, const wxCommandEvent& command, int firstId)
{
	const auto chosen = static_cast<unsigned>(command.GetId() - firstId);
	const auto* menu = dynamic_cast<const wxMenu*>(command.GetEventObject());
	const wxMenuItem* item = menu == nullptr ? nullptr : menu->FindItem(command.GetId());
	// Index 0 is the entry for no category and can't shift. Without an item there is no label to
	// compare, so the id alone decides.
	if (chosen == 0 || item == nullptr) {
		return chosen;
	}
	const auto hasLabel = [&](unsigned category) {
		return category < preferences.GetCatCount() &&
		       GetCategoryLabel(preferences, category) == item->GetItemLabelText();
	};
	// The old index is tried first, so that among equal labels the chosen category wins as long as
	// it hasn't moved.
	if (hasLabel(chosen)) {
		return chosen;
	}
	for (unsigned category = 1; category < preferences.GetCatCount(); ++category) {
		if (hasLabel(category)) {
			return category;
		}
	}
	return std::nullopt;
}

} // namespace

wxString GetCategoryLabel(const CPreferences& preferences, std::size_t category)
{
	const wxString title = Shorten(OneLine(preferences.GetCategory(category).title));
	return title.empty() ? wxString(" ") : title; // an empty one can't be shown
}

wxMenu* MakeCategoryMenu(const CPreferences& preferences, int firstId, const wxString& none)
{
	auto* menu = new wxMenu;
	menu->Append(firstId, none);
	// Index 0 counts towards the limit, so at most 99 named categories follow and the ids stay
	// within the range that is bound below.
	const int count = std::min(static_cast<int>(preferences.GetCatCount()), MAX_CATEGORIES);
	for (int i = 1; i < count; ++i) {
		// An "&" in a title would otherwise mark a shortcut. GetItemLabelText undoes the escaping
		// when the labels are compared.
		menu->Append(firstId + i,
		    wxControl::EscapeMnemonics(GetCategoryLabel(preferences, static_cast<std::size_t>(i))));
	}
	return menu;
}

void BindCategoryMenu(wxEvtHandler& handler, const CPreferences& preferences, int firstId,
    std::function<void(unsigned category)> onChosen)
{
	handler.Bind(
	    wxEVT_MENU,
	    [&preferences, firstId, onChosen = std::move(onChosen)](wxCommandEvent& event) {
		    if (const std::optional<unsigned> category = FindChosenCategory(preferences, event, firstId)) {
			    onChosen(*category);
		    }
	    },
	    firstId, firstId + MAX_CATEGORIES - 1);
}
