#pragma once

#include <cstddef>
#include <functional>

class CPreferences;
class wxEvtHandler;
class wxMenu;
class wxString;

/// What tabs, menus and choices call it. Other remote controls may write anything into its title.
[[nodiscard]] wxString GetCategoryLabel(const CPreferences& preferences, std::size_t category);

/// Where downloads can be put.
/// @param firstId of the command for downloads without a category, which is called like none; those of the
///        categories follow, and there are 100 at most
[[nodiscard]] wxMenu* MakeCategoryMenu(const CPreferences& preferences, int firstId, const wxString& none);
/// Has a function called with the category that the user chooses there by its name. When it has gone while
/// the menu was open, nothing happens.
/// @param handler whose menu it is
void BindCategoryMenu(wxEvtHandler& handler, const CPreferences& preferences, int firstId,
    std::function<void(unsigned category)> onChosen);
