#include "libs/platform/Socket.h"

#include <array>
#include <cerrno>
#include <cstddef>
#include <thread>

#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

/// For good, and for this thread only.
void ForbidQuestionsToTheKernel()
{
	constexpr uint32_t CALL = offsetof(seccomp_data, nr);
	constexpr uint32_t FAMILY = offsetof(seccomp_data, args[0]);
	std::array<sock_filter, 6> rules{{
	    BPF_STMT(BPF_LD | BPF_W | BPF_ABS, CALL),
	    BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, __NR_socket, 0, 3),
	    BPF_STMT(BPF_LD | BPF_W | BPF_ABS, FAMILY),
	    BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, AF_NETLINK, 0, 1),
	    BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EAFNOSUPPORT),
	    BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
	}};
	const sock_fprog program{.len = rules.size(), .filter = rules.data()};
	EXPECT_EQ(prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
	EXPECT_EQ(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program), 0);
}

} // namespace

// A suite of its own: it must be the first question of the process.
TEST(OtherEnd, IsKnownAlsoWhereTheKernelAnswersNoQuestions)
{
	std::error_code error;
	const platform::Descriptor listener = platform::ListenOnLoopback(0, error);
	platform::Descriptor caller = platform::ConnectToLoopback(platform::GetLocalPort(listener), error);
	const platform::Descriptor accepted = platform::Accept(listener, error);
	std::thread([&] {
		ForbidQuestionsToTheKernel();
		EXPECT_EQ(platform::GetUserAtOtherEnd(accepted.Get()), geteuid());
		caller.Close();
		EXPECT_EQ(platform::GetUserAtOtherEnd(accepted.Get()), std::nullopt);
	}).join();
}

/// The kernel says that root has it. So anybody could pass for root, and have him wait for his turn.
TEST(OtherEnd, IsNobodysOnceItIsClosed)
{
	std::error_code error;
	const platform::Descriptor listener = platform::ListenOnLoopback(0, error);
	platform::Descriptor caller = platform::ConnectToLoopback(platform::GetLocalPort(listener), error);
	const platform::Descriptor accepted = platform::Accept(listener, error);
	EXPECT_EQ(platform::GetUserAtOtherEnd(accepted.Get()), geteuid());
	caller.Close();
	EXPECT_EQ(platform::GetUserAtOtherEnd(accepted.Get()), std::nullopt);
}
