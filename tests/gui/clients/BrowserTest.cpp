/*
 * Answers each question with No, and checks that a page brings one up at every call while no
 * browser is set, but none once a command is configured, which then starts at once.
 */
#include "gui/clients/Browser.h"

#include <gtest/gtest.h>

#include "prefs/Settings.h"
#include "support/CapturedLog.h"
#include "support/EventLoop.h"
#include "support/window/Answers.h"

TEST(Browser, OnlyTheOneThatTheUserHasChosenGetsAPageUnasked)
{
	const EventLoop loop;
	const CapturedLog log;
	const Settings settings;
	const Answers questions(wxID_NO);
	LaunchUrl("http://orvex.i2p/help");
	LaunchUrl("http://orvex.i2p/help");
	EXPECT_EQ(questions.texts.size(), 2);
	CPreferences::CustomBrowserString = "/bin/true";
	LaunchUrl("http://orvex.i2p/help");
	EXPECT_EQ(questions.texts.size(), 2);
	EXPECT_TRUE(log.Contains("Launch Command: /bin/true"));
}
