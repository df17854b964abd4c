/*
 * Checks that files opened later stay off the numbers 0 to 2 after the standard streams were
 * closed, and that printing returns though its pipe or terminal is full.
 */
#include "libs/platform/System.h"

#include <array>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

TEST(StandardStreams, FilesDoNotTakeTheNumbersOfClosedOnes)
{
	const pid_t program = fork();
	if (program == 0) {
		for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
			close(stream);
		}
		platform::ReserveStandardStreams();
		// open takes the lowest free number, so without the reservation it would return 0.
		_exit(open("/dev/null", O_RDONLY) > STDERR_FILENO ? 0 : 1);
	}
	int status = -1;
	waitpid(program, &status, 0);
	EXPECT_EQ(status, 0);
}

TEST(StandardStreams, NobodyHasToReadWhatIsPrinted)
{
	std::array<int, 2> pipeEnds{};
	ASSERT_EQ(pipe(pipeEnds.data()), 0);
	const int window = posix_openpt(O_RDWR | O_NOCTTY);
	ASSERT_EQ(grantpt(window) + unlockpt(window), 0);
	const int terminal = open(ptsname(window), O_RDWR | O_NOCTTY);
	const int console = dup(STDOUT_FILENO);
	for (const int output : {pipeEnds[1], terminal}) {
		dup2(output, STDOUT_FILENO);
		for (const std::size_t size : {1'000, 10'000, 1'000'000}) { // more than they take
			platform::PrintWithoutWaiting(std::string(size, 'x'));
		}
	}
	dup2(console, STDOUT_FILENO);
	std::array<char, 10> shown{};
	// Nothing has read from the terminal until now, so a write that waits would have hung in the
	// loop above.
	EXPECT_EQ(read(window, shown.data(), shown.size()), 10);
	for (const int descriptor : {pipeEnds[0], pipeEnds[1], window, terminal, console}) {
		close(descriptor);
	}
}
