/*
 * Checks, name by name, how the names of downloads are made readable: separators become spaces,
 * words get capitals and the extension small letters.
 */
#include "gui/transfers/FileNameCleanup.h"

#include <gtest/gtest.h>

TEST(FileNameCleanup, NamesBecomeReadable)
{
	for (const auto& [name, tidy] : std::vector<std::pair<const char*, const char*>>{
	         {"the.quick_brown%20fox.cd1.AVI", "The Quick Brown Fox CD1.avi"},
	         {"Some_Movie_[xvid]_BY_someone.cd2.Mpg", "Some Movie [Xvid] by Someone CD2.mpg"},
	         {"pc2 game pc.iso", "Pc2 Game PC.iso"},
	         {"(2008) dvdrip vcd1 iso9660.ZIP", "(2008) Dvdrip VCD1 Iso9660.zip"},
	         {"cdx cd1 xcd", "Cdx CD1 Xcd"},
	         {"x - y (cd) [pc]", "X - Y (CD) [PC]"},
	         {"By by BY", "by by by"},
	         {"xxxx and XXX.mp3", "XXXx And XXX.mp3"},
	         {"one..two...AVI", "One Two.avi"},
	         {".hidden", ".Hidden"},
	         {"[[]]", "[]"},
	         {"a", "a"},
	         {"__.mp3", ".mp3"},
	         {"...", "."},
	         {"  hello  world  ", "Hello World"},
	         {"\xC3\x84RZTE.mp3", "\xC3\x84rzte.mp3"},
	         {"", ""},
	     }) {
		// Both sides are read as UTF-8, so that letters beyond ASCII are compared as letters. In
		// "one..two...AVI" a run of dots gives one space, and the last dot starts the extension.
		EXPECT_EQ(TidyFileName(wxString::FromUTF8(name)), wxString::FromUTF8(tidy)) << name;
	}
}
