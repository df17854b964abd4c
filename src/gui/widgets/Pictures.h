#pragma once

#include <string>

#include <wx/bmpbndl.h>
#include <wx/iconbndl.h>

// The pictures that the program carries inside itself, sharp at each scale of the screen. Each is made once.

/// Pictures by name, drawn one over the other: "globe plug-low:red". Each may have a tone: blue, green, red,
/// orange, yellow or grey. A skin may have its own instead.
/// @param size in pixels at the standard scale
wxBitmapBundle GetPicture(const std::string& names, int size = 16);

/// The same as an SVG file, for whoever adds to it.
std::string GetPictureFile(const std::string& names);
wxBitmapBundle DrawPicture(const std::string& svg, int size);

/// What the desktop shows for a window, in each size that it wants.
wxIconBundle GetWindowIcons();
