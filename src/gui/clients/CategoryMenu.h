#pragma once

#include <cstddef>
#include <optional>

class CPreferences;
class wxCommandEvent;
class wxMenu;
class wxString;

/// So many ids are kept for the commands of one such menu.
inline constexpr int MAX_CATEGORIES = 100;

/// What tabs, menus and choices call it. Other remote controls may write anything into its title.
[[nodiscard]] wxString GetCategoryLabel(const CPreferences& preferences, std::size_t category);

/// Where downloads can be put.
/// @param firstId of the command for downloads without a category, which is called like none; those of the
///        categories follow
[[nodiscard]] wxMenu* MakeCategoryMenu(const CPreferences& preferences, int firstId, const wxString& none);
/// For the handler of its commands: the category that the user has chosen by its name. Nothing when it has
/// gone while the menu was open.
[[nodiscard]] std::optional<unsigned> FindChosenCategory(
    const CPreferences& preferences, const wxCommandEvent& command, int firstId);
