#include "libs/platform/System.h"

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
		_exit(open("/dev/null", O_RDONLY) > STDERR_FILENO ? 0 : 1);
	}
	int status = -1;
	waitpid(program, &status, 0);
	EXPECT_EQ(status, 0);
}
