/*
 * Checks where the login for a daemon on the same computer comes from. FindOwnDaemon joins the
 * password in orvex.conf with the address in remoteaddress, and RenewLogin brings a remembered
 * login up to date.
 */
#include "gui/window/OwnDaemon.h"

#include <gtest/gtest.h>

#include "prefs/Preferences.h"
#include "support/TempDir.h"

TEST(OwnDaemon, ItsLoginStandsInTheFolderThatBothProgramsUse)
{
	const TempDir home;
	const wxString folder = wxString::FromUTF8(home.File(""));
	EXPECT_FALSE(FindOwnDaemon(folder)); // it doesn't run
	// This port differs from the one in remoteaddress, so the 5000 expected below can't come from
	// here.
	WriteWholeFile(home.File("orvex.conf"), "[ExternalConnect]\nECPort=4712\nECPassword=ABC\n");
	for (const auto& [address, host] : std::vector<std::pair<const char*, const char*>>{
	         {"0.0.0.0:5000\n", "127.0.0.1"}, {"192.168.1.5:5000\n", "192.168.1.5"}}) {
		WriteWholeFile(home.File("remoteaddress"), address);
		const std::optional<CoreLogin> login = FindOwnDaemon(folder);
		ASSERT_TRUE(login) << address;
		EXPECT_EQ(login->host, host);
		EXPECT_EQ(login->port, 5000);
		EXPECT_EQ(login->password, "ABC");
		EXPECT_FALSE(login->remember);
	}
}

TEST(OwnDaemon, ARememberedLoginFollowsItsNewPasswordAndPort)
{
	CPreferences::ECPort = 5000;
	// Port 4712 equals the old port in the last argument, so it follows ECPort to 5000. The 4799
	// below doesn't and stays, and an empty new password leaves the old one.
	const CoreLogin direct = RenewLogin({.host = "desk", .port = 4712, .password = "OLD"}, "NEW", 4712);
	EXPECT_EQ(direct.port, 5000);
	EXPECT_EQ(direct.password, "NEW");
	const CoreLogin tunnel = RenewLogin({.host = "desk", .port = 4799, .password = "OLD"}, "", 4712);
	EXPECT_EQ(tunnel.port, 4799);
	EXPECT_EQ(tunnel.password, "OLD");
}
