#pragma once

class CPartFile;
class wxString;
class wxWindow;

/// Opens a download in the user's player. Whatever is in the way, also what the player does, he reads in a
/// message.
/// @param command as in the preferences
void StartPlayer(wxWindow& parent, const wxString& command, const CPartFile& file);
