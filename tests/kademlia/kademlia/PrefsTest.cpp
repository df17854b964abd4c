/*
 * Checks that the Kademlia ID survives reopening the preferences, and that a truncated file leads
 * to a new lasting ID while its old bytes are kept.
 */
#include "kademlia/kademlia/Prefs.h"

#include <gtest/gtest.h>

#include "support/TempDir.h"

TEST(KadPrefs, TheIdStaysAndADamagedFileIsKept)
{
	const TempDir dir;
	const wxString config = wxString::FromUTF8(dir.Path().string() + "/");
	const CUInt128 id = Kademlia::CPrefs(config).GetClientID();
	EXPECT_EQ(Kademlia::CPrefs(config).GetClientID(), id);

	const std::string file = dir.File("preferencesKad.dat");
	const std::string content = ReadWholeFile(file);
	EXPECT_EQ(content.size(), 19);
	// Ten of the 19 bytes stay, which cuts the file short.
	WriteWholeFile(file, content.substr(0, 10));
	const CUInt128 other = Kademlia::CPrefs(config).GetClientID();
	EXPECT_NE(other, id);
	EXPECT_EQ(Kademlia::CPrefs(config).GetClientID(), other);
	EXPECT_EQ(ReadWholeFile(file + ".damaged"), content.substr(0, 10));
}
