#pragma once

class CPartFile;
class CPreferences;
class wxMenu;

/// Fills the menu of the selected downloads. What can be chosen, and what is ticked, is told by one of them.
/// @param preferences name the categories
/// @param hasCompleted whether some could be cleared from the list
void FillDownloadMenu(
    wxMenu& menu, const CPartFile& file, const CPreferences& preferences, bool hasCompleted);
