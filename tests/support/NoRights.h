#pragma once

#include <array>

#include <linux/capability.h>
#include <linux/securebits.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <unistd.h>

/// For as long as it lives, this thread and those that it starts may read only what the modes of files allow,
/// even when the tests run as root.
class NoRights {
public:
	NoRights()
	{
		syscall(SYS_capget, &m_header, m_old.data());
		prctl(PR_SET_SECUREBITS, m_oldBits | SECBIT_NO_SETUID_FIXUP); // else access() doesn't care
		auto fewer = m_old;
		fewer[0].effective &= ~(1U << CAP_DAC_OVERRIDE | 1U << CAP_DAC_READ_SEARCH);
		syscall(SYS_capset, &m_header, fewer.data());
	}
	~NoRights()
	{
		syscall(SYS_capset, &m_header, m_old.data());
		prctl(PR_SET_SECUREBITS, m_oldBits);
	}
	NoRights(const NoRights&) = delete;
	NoRights& operator=(const NoRights&) = delete;

private:
	__user_cap_header_struct m_header{.version = _LINUX_CAPABILITY_VERSION_3, .pid = 0};
	std::array<__user_cap_data_struct, _LINUX_CAPABILITY_U32S_3> m_old{};
	int m_oldBits = prctl(PR_GET_SECUREBITS);
};
