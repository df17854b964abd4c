/*
 * Checks when and where a notification runs: at once if posted on the main thread, else as an
 * event that the application hands to RunNotification when the loop runs. Remember notes the order
 * in g_calls, with a question mark for a wrong thread.
 */
#include <string>
#include <thread>

#include <gtest/gtest.h>
#include <wx/app.h>

#include "app/Notifier.h"
#include "support/EventLoop.h"

namespace {

std::string g_calls;

void Remember(wxString text, int number)
{
	g_calls += text.utf8_string() + std::to_string(number) + (wxThread::IsMain() ? " " : "? ");
}

void Post(const wxString& text, int number)
{
	VarkNotify::HandleNotification(VarkNotify::CVarkNotifier2<wxString, int>(Remember, text, number));
}

void RunNotification(VarkNotify::CVarkGUIEvent& event)
{
	event.Notify();
}

} // namespace

TEST(Notifier, RunsAtOnceOnTheMainThreadAndInOrderFromOthers)
{
	EventLoop loop;
	wxTheApp->Bind(EVT_VARK_NOTIFY, RunNotification);
	g_calls.clear();

	Post("main", 1);
	EXPECT_EQ(g_calls, "main1 ");

	std::thread([] {
		Post("worker", 2);
		Post("worker", 3);
	}).join();
	// This one waits for the loop even on the main thread, behind those of the worker.
	VarkNotify::HandleNotificationAlways(VarkNotify::CVarkNotifier2<wxString, int>(Remember, "late", 4));
	EXPECT_EQ(g_calls, "main1 ");
	loop.RunPending();
	EXPECT_EQ(g_calls, "main1 worker2 worker3 late4 ");
	wxTheApp->Unbind(EVT_VARK_NOTIFY, RunNotification);
}
