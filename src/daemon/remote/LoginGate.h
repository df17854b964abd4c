#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <vector>

#include "libs/common/LoopTimer.h"

/// Has the passwords that strangers try checked one after the other. After a wrong one nobody's turn comes
/// for a moment, however many connections there are. The callers take turns, so that one who guesses doesn't
/// keep the others waiting. Main thread only.
class CLoginGate {
public:
	/// @param pause after a wrong password
	explicit CLoginGate(std::chrono::milliseconds pause) : m_pause(pause) {}

	/// @param who only names the connection
	/// @param caller whose connection it is: he may have several
	/// @param check runs when its turn comes, often at once; false when the password was wrong
	void Enter(const void* who, const wxString& caller, std::function<bool()> check);
	void Leave(const void* who);

private:
	struct Waiting {
		const void* who;
		wxString caller;
		std::function<bool()> check;
	};

	void LetIn();
	[[nodiscard]] Waiting TakeNext();

	std::chrono::milliseconds m_pause;
	std::vector<Waiting> m_waiting; ///< in the order in which they came
	uint64_t m_turn = 0;
	std::map<wxString, uint64_t> m_lastTurns; ///< of the callers that had one lately
	CLoopTimer m_timer{[this] { LetIn(); }};
};
