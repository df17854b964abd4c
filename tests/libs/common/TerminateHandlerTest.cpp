/*
 * Each case ends a child process through the terminate handler and matches the report that it
 * prints.
 */
#include <functional>
#include <stdexcept>

#include <gtest/gtest.h>

#include "libs/common/Exceptions.h"
#include "libs/common/TerminateHandler.h"

namespace {

// An exception that leaves a noexcept function calls std::terminate, even though the test
// framework would catch it further up.
void EndWith(const std::function<void()>& failure) noexcept
{
	InstallVarkDebugTerminateHandler();
	failure();
}

} // namespace

TEST(TerminateHandler, TheReportNamesWhatWasThrown)
{
	// Starts the test program afresh for each child instead of just forking it.
	GTEST_FLAG_SET(death_test_style, "threadsafe");
	const std::string backtrace = "\tbacktrace:\n.+";
	EXPECT_DEATH(EndWith([] { throw CEOFException("gone"); }),
	    "instance of 'CEOFException'\n\twhat\\(\\): SafeIO::EOF: gone\n" + backtrace);
	EXPECT_DEATH(EndWith([] { throw std::runtime_error("bad"); }), "what\\(\\): bad\n");
	EXPECT_DEATH(EndWith([] { throw wxString("text"); }), "what\\(\\): text\n");
	EXPECT_DEATH(EndWith([] { throw "plain"; }), "what\\(\\): plain\n");
	EXPECT_DEATH(EndWith([] { throw 5; }), "instance of 'int'\n" + backtrace);
	// Called with no exception in flight, it must still print the backtrace.
	EXPECT_DEATH(OnUnhandledException(), backtrace);
}
