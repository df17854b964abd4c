#include "support/KillAfter.h"

#include <array>
#include <csignal>
#include <stdexcept>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include "support/Asserts.h"

namespace {

/// Nobody sees what fails in this process, but how it ends.
void EndAfterFailure()
{
	if (testing::Test::HasFailure() || !TakeLastAssertion().empty()) {
		_exit(1);
	}
}

[[noreturn]] void Work(int report, const std::function<void(const std::function<void()>&)>& work) noexcept
{
	prctl(PR_SET_PDEATHSIG, SIGKILL);
	work([report] {
		EndAfterFailure();
		if (write(report, "", 1) != 1) {
			_exit(1);
		}
	});
	EndAfterFailure();
	_exit(0);
}

} // namespace

unsigned KillAfter(unsigned steps, const std::function<void(const std::function<void()>&)>& work)
{
	std::array<int, 2> ends{};
	if (pipe(ends.data()) == -1) {
		throw std::runtime_error("no pipe");
	}
	const auto [reading, writing] = ends;
	const pid_t worker = fork();
	if (worker == 0) {
		Work(writing, work);
	}
	close(writing);
	unsigned done = 0;
	for (char byte = 0; read(reading, &byte, 1) == 1;) {
		if (++done == steps) {
			kill(worker, SIGKILL); // what it told meanwhile is still in the pipe
		}
	}
	int status = 0;
	waitpid(worker, &status, 0);
	EXPECT_TRUE(status == 0 || (WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL)) << "the work has failed";
	close(reading);
	return done;
}
