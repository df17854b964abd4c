#include "libs/platform/Background.h"

#include <array>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include "libs/platform/SystemCall.h"

namespace platform {

namespace {

/// Waits for the byte that ReportStarted sends, or for the end of the process.
int WaitForStart(const Descriptor& report, pid_t child)
{
	char byte = 0;
	if (Insist([&] { return read(report.Get(), &byte, 1); }) == 1) {
		return EXIT_SUCCESS;
	}
	int status = 0;
	Insist([&] { return waitpid(child, &status, 0); });
	return WIFEXITED(status) ? WEXITSTATUS(status) : EXIT_FAILURE;
}

} // namespace

std::optional<int> Background::Enter()
{
	std::array<int, 2> ends{};
	if (pipe2(ends.data(), O_CLOEXEC) == -1) {
		std::perror("pipe");
		return EXIT_FAILURE;
	}
	const Descriptor reading(ends[0]);
	Descriptor writing(ends[1]);
	std::fflush(nullptr); // or both processes print what is waiting
	const pid_t child = fork();
	if (child == -1) {
		std::perror("fork");
		return EXIT_FAILURE;
	}
	if (child != 0) {
		writing.Close();
		return WaitForStart(reading, child);
	}
	m_starter = std::move(writing);
	return std::nullopt;
}

void Background::ReportStarted()
{
	if (!m_starter.IsOpen()) {
		return;
	}
	setsid(); // only now: until here a Ctrl-C on the terminal ends both processes
	const Descriptor nothing(open("/dev/null", O_RDWR | O_CLOEXEC));
	for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
		dup2(nothing.Get(), stream);
	}
	// the starter may be gone: then there is nobody to tell
	[[maybe_unused]] const ssize_t count = write(m_starter.Get(), "", 1);
	m_starter.Close();
}

} // namespace platform
