/*
 * Checks how long a key has to rest, here 10 seconds, and that this survives a restart. Calling
 * UseFile again with the same file stands for a new start of the program.
 */
#include "libs/i2p/KeyRest.h"

#include <gtest/gtest.h>

#include "libs/common/Path.h"
#include "support/Asserts.h"
#include "support/TempDir.h"

using namespace std::chrono_literals;

TEST(KeyRest, IsRememberedFromOneRunToTheNext)
{
	const TempDir dir;
	const CPath file(dir.File("sessions"));
	key_rest::SetLength(10s);
	key_rest::UseFile(file);
	EXPECT_EQ(key_rest::GetRest("key"), 0ms) << "nobody has used it yet";
	key_rest::Begin("key");
	key_rest::UseFile(file); // the program was killed
	EXPECT_GT(key_rest::GetRest("key"), 9s);

	key_rest::End("key");
	key_rest::UseFile(file);
	// The file holds a time but no names of keys, so after a start a key that nobody has used
	// rests, too.
	EXPECT_GT(key_rest::GetRest("another"), 8s);
	WriteWholeFile(dir.File("sessions"), "1000000000"); // long ago
	key_rest::UseFile(file);
	EXPECT_EQ(key_rest::GetRest("another"), 0ms);
	EXPECT_EQ(key_rest::GetRest("another", 30s), 10s)
	    << "the router was hanging, and hears of the end only now";
	// The old time in the file doesn't count for this key, whose end was seen in this run.
	EXPECT_GT(key_rest::GetRest("key"), 9s);

	WriteWholeFile(dir.File("sessions"), std::string("\xFF\xFE\0\xD8", 4)); // can't be read
	key_rest::UseFile(file);
	EXPECT_GT(key_rest::GetRest("another"), 9s);
	WriteWholeFile(dir.File("sessions"), "-10000000000000000"); // damaged
	key_rest::UseFile(file);
	EXPECT_LE(key_rest::GetRest("another"), 10s) << "else nobody would ever use a key again";
	EXPECT_EQ(TakeLastAssertion(), "");
	// The file is a setting of the whole program, so it is given up before its folder goes.
	key_rest::UseFile(CPath());
}
