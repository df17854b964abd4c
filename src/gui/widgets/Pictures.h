#pragma once

#include <string>

#include <wx/bmpbndl.h>
#include <wx/iconbndl.h>

// The pictures that the program carries inside itself, sharp at each scale of the screen. Each is made once.

// Families, from 0 in the order of their tables. An index beyond gives an empty picture.
wxBitmapBundle connStatusImages(int index);     ///< parts of the network state, to be laid over a globe
wxBitmapBundle transferStatusImages(int index); ///< 1: downloading, 2: uploading, 3: both
wxBitmapBundle connButtonImages(int index);     ///< connect, disconnect, cancel
wxBitmapBundle smallIcons(int index);
wxBitmapBundle smallStateIcons(int index);
wxBitmapBundle guiImages(int index);
wxBitmapBundle clientImages(int index); ///< in the order of ClientImage

/// What the lists tell of clients and files.
enum ClientImage {
	CLIENT_TRANSFER,
	CLIENT_CONNECTING,
	CLIENT_ON_QUEUE,
	CLIENT_NO_NEEDED_PARTS,
	CLIENT_STATUS_UNKNOWN,
	CLIENT_EXTENDED_PROTOCOL,
	CLIENT_SEC_IDENT,
	CLIENT_BAD_GUY,
	CLIENT_CREDITS_GREY,
	CLIENT_CREDITS_YELLOW,
	CLIENT_UPLOAD,
	CLIENT_FRIEND,
	CLIENT_PELDA,
	CLIENT_MLDONKEY,
	CLIENT_EDONKEY_HYBRID,
	CLIENT_ORVEX,
	CLIENT_LPHANT,
	CLIENT_SHAREAZA,
	CLIENT_ZINDO,
	CLIENT_UNKNOWN,
	INVALID_RATING_ON_FILE,
	POOR_RATING_ON_FILE,
	FAIR_RATING_ON_FILE,
	GOOD_RATING_ON_FILE,
	EXCELLENT_RATING_ON_FILE,
	COMMENT_ONLY,
	CLIENT_ENCRYPTED,
	CLIENT_IMAGE_COUNT,
};

/// Pictures by name, drawn one over the other: "globe plug-low:red". Each may have a tone: blue, green, red,
/// orange, yellow or grey.
/// @param size in pixels at the standard scale
wxBitmapBundle GetPicture(const std::string& names, int size);

/// The same as an SVG file, for whoever adds to it.
std::string GetPictureFile(const std::string& names);
wxBitmapBundle DrawPicture(const std::string& svg, int size);

/// What the desktop shows for a window, in each size that it wants.
wxIconBundle GetWindowIcons();
