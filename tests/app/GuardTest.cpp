/*
 * Checks that TakeStep lets no exception out, neither from the step it runs nor from logging that
 * step's failure.
 */
#include "app/Guard.h"

#include <new>

#include <gtest/gtest.h>

#include "libs/common/Exceptions.h"
#include "support/CapturedLog.h"

namespace {

/// There is no memory for a line.
class FullLog : public CLogSink {
public:
	// Replaces the current sink until the destructor puts it back, so sinks must go in reverse
	// order of their creation.
	FullLog() : m_previous(SetLogSink(this)) {}
	~FullLog() override { SetLogSink(m_previous); }
	void OnLogLine(const wxString&, const LogOptions&) override { throw std::bad_alloc(); }

private:
	CLogSink* m_previous;
};

} // namespace

TEST(Guard, AStepOfTheEndCostsNoOther)
{
	CapturedLog log;
	TakeStep("Saving the friends", [] { throw CIOFailureException("disk on fire"); });
	EXPECT_TRUE(log.Contains("Saving the friends failed: SafeIO::IOFailure: disk on fire"));
	const FullLog full;
	TakeStep("Saving the credits", [] { throw std::bad_alloc(); });
}
