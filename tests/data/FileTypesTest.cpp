/*
 * Checks how a file name leads to a type and how that type is named for display and for searches.
 */
#include "data/FileTypes.h"

#include <gtest/gtest.h>

#include "libs/common/Path.h"

TEST(FileTypes, TheLastExtensionDecides)
{
	struct Case {
		const char* name;
		FileType type;
		const char *shortName, *searchTerm, *description;
	};
	// Case doesn't matter, and film.avi.txt counts as a text because only the last extension is
	// used. An extension must match as a whole, so mp3x isn't audio. Archives and CD images share
	// the search term "Pro", so the type can't be told back from it.
	for (const Case& c : {
	         Case{"Song.MP3", FILETYPE_AUDIO, "Audio", "Audio", "Audio"},
	         Case{"movie.dvr-ms", FILETYPE_VIDEO, "Video", "Video", "Videos"},
	         Case{"film.avi.txt", FILETYPE_DOCUMENT, "Doc", "Doc", "Texts"},
	         Case{"Novel.epub", FILETYPE_DOCUMENT, "Doc", "Doc", "Texts"},
	         Case{"setup.msi", FILETYPE_ARCHIVE, "Arc", "Pro", "Archives"},
	         Case{"archive.Z", FILETYPE_ARCHIVE, "Arc", "Pro", "Archives"},
	         Case{"disk.iso", FILETYPE_CDIMAGE, "Iso", "Pro", "CD-Images"},
	         Case{"README", FILETYPE_ANY, "", "", "Any"},
	         Case{"name.", FILETYPE_ANY, "", "", "Any"},
	         Case{"a.mp3x", FILETYPE_ANY, "", "", "Any"},
	     }) {
		const CPath file{wxString(c.name)};
		EXPECT_EQ(GetFileType(file), c.type) << c.name;
		EXPECT_EQ(GetFileTypeShortName(file), c.shortName) << c.name;
		EXPECT_EQ(GetFileTypeSearchTerm(c.type), c.searchTerm) << c.name;
		EXPECT_EQ(GetFileTypeDescription(file, false), c.description) << c.name;
	}
}
