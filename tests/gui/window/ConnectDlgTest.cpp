/*
 * Checks what a screen reader learns from the login dialog: the name of the field that has the
 * focus, and the reason for a failed login.
 */
#include "gui/window/ConnectDlg.h"

#include <gtest/gtest.h>

#include "support/EventLoop.h"
#include "support/window/Spoken.h"

TEST(ConnectDlg, ScreenReadersTellTheHostFromThePort)
{
	const EventLoop loop;
	CEConnectDlg dialog(nullptr, {}, [](const CoreLogin&) {});
	dialog.FindWindow(IDW_HOST)->SetFocus();
	EXPECT_EQ(GetSpokenAtFocus(dialog), "Connect to:");
	dialog.FindWindow(IDW_PORT)->SetFocus();
	EXPECT_EQ(GetSpokenAtFocus(dialog), "Port");
}

TEST(ConnectDlg, ScreenReadersHearWhyALoginHasFailed)
{
	const EventLoop loop;
	CEConnectDlg dialog(nullptr, {}, [](const CoreLogin&) {});
	std::string news;
	// Has to come before ShowState, whose announcement it is to catch.
	HearNews(*dialog.FindWindow(IDW_LOGIN_STATE), news);
	dialog.ShowState("The password is wrong.");
	EXPECT_EQ(news, "The password is wrong.");
}
