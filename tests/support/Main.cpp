#include <mutex>
#include <utility>

#include <gtest/gtest.h>
#include <wx/debug.h>
#include <wx/init.h>
#include <wx/log.h>

#include "libs/common/TextEncoding.h"
#include "libs/platform/System.h"
#include "support/Asserts.h"

namespace {

std::mutex g_mutex;
std::string g_lastAssertion;

void RememberAssertion(
    const wxString&, int, const wxString&, const wxString& condition, const wxString& message)
{
	const std::scoped_lock lock(g_mutex);
	g_lastAssertion = (condition + " " + message).utf8_string();
}

class NoAssertionIsLeft : public testing::EmptyTestEventListener {
	void OnTestEnd(const testing::TestInfo&) override
	{
		EXPECT_EQ(TakeLastAssertion(), "") << "an assertion has failed";
	}
};

} // namespace

std::string TakeLastAssertion()
{
	const std::scoped_lock lock(g_mutex);
	return std::exchange(g_lastAssertion, {});
}

int main(int argc, char** argv)
{
	platform::ReserveStandardStreams();
	InitTextEncoding();
	wxSetAssertHandler(RememberAssertion);
	const wxInitializer toolkit;
	const wxLogNull quiet;
	testing::InitGoogleTest(&argc, argv);
	testing::UnitTest::GetInstance()->listeners().Append(new NoAssertionIsLeft);
	return RUN_ALL_TESTS();
}
