#pragma once

#include <string>

#include <wx/bmpbndl.h>

/// A skin is a zip archive of PNG files, such as "Toolbar_Search.png". What it has stands in for our
/// pictures, in their sizes, from the next time that one is asked for.
/// @param name as the setting has it: "User:" or "System:" and a file in a folder for skins, or any other
/// file. Without a name, or with "- default -", there is no skin.
void UseSkin(const wxString& name);

/// An empty picture when the skin has none. The log tells of it once.
wxBitmapBundle GetSkinPicture(const std::string& name, int size);
