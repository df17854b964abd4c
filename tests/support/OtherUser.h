#pragma once

#include <sys/fsuid.h>
#include <unistd.h>

/// For as long as it lives, the files and sockets that this thread makes are another user's. Only root can do
/// that.
class OtherUser {
public:
	OtherUser() { setfsuid(NOBODY); }
	~OtherUser() { setfsuid(m_old); }
	OtherUser(const OtherUser&) = delete;
	OtherUser& operator=(const OtherUser&) = delete;

	[[nodiscard]] static bool IsHere() { return GetUser() != geteuid(); }

private:
	static constexpr uid_t NOBODY = 65534;

	static uid_t GetUser() { return static_cast<uid_t>(setfsuid(static_cast<uid_t>(-1))); }

	uid_t m_old = GetUser();
};
