#pragma once

#include <vector>

class CPartFile;
class CPreferences;
class wxMenu;

/// Cancel, stop, pause and resume: what at least one of the downloads can do can be chosen.
void AppendStateCommands(wxMenu& menu, const std::vector<const CPartFile*>& files);

/// Fills the menu of the selected downloads.
/// @param file the one that was clicked, which tells what is ticked, and what concerns only one
/// @param selected all of them
/// @param preferences name the categories
/// @param hasCompleted whether some could be cleared from the list
void FillDownloadMenu(wxMenu& menu, const CPartFile& file, const std::vector<const CPartFile*>& selected,
    const CPreferences& preferences, bool hasCompleted);
