#pragma once

#include <cstdint>
#include <optional>

#include "libs/ec/cpp/ECPacket.h"

class CStrangerLog;

/// The login of one remote control: it asks, gets a salt, and proves that it knows the password by a digest
/// over both. The password itself never travels, nor is it known here.
class CECLogin {
public:
	enum State {
		CONN_INIT,
		CONN_SALT_SENT,
		CONN_ESTABLISHED,
		CONN_FAILED, ///< for good: another try needs another connection
	};

	CECLogin(uint64_t salt, CStrangerLog& log) : m_salt(salt), m_log(log) {}

	/// The reply to any packet of a remote control that isn't logged in.
	[[nodiscard]] CECPacket Authenticate(const CECPacket& request);

	[[nodiscard]] State GetState() const { return m_state; }
	/// The frame flags that the remote control can read.
	[[nodiscard]] uint32_t GetAcceptedFlags() const { return m_acceptedFlags; }
	/// It wants to hear of changes without asking.
	[[nodiscard]] bool WantsUpdates() const { return m_wantsUpdates; }
	/// It knows the numbers by which it sees what others have changed.
	[[nodiscard]] bool WantsNumbers() const { return m_wantsNumbers; }

private:
	CECPacket OnLoginRequest(const CECPacket& request);
	CECPacket OnPassword(const CECPacket& request);
	CECPacket Refuse(const wxString& reason);
	void TakeCapabilities(const CECPacket& request);

	uint64_t m_salt;
	CStrangerLog& m_log;
	State m_state = CONN_INIT;
	uint32_t m_acceptedFlags = 0;
	bool m_wantsUpdates = false;
	bool m_wantsNumbers = false;
	std::optional<uint64_t> m_challenge; ///< the daemon has to prove itself, too
};
