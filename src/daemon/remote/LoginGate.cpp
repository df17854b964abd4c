#include "daemon/remote/LoginGate.h"

#include <algorithm>
#include <utility>

namespace {

constexpr uint64_t REMEMBERED_TURNS = 1000;

} // namespace

void CLoginGate::Enter(const void* who, const wxString& caller, std::function<bool()> check)
{
	m_waiting.push_back({who, caller, std::move(check)});
	if (!m_timer.IsRunning()) {
		LetIn();
	}
}

void CLoginGate::Leave(const void* who)
{
	std::erase_if(m_waiting, [who](const Waiting& waiting) { return waiting.who == who; });
}

void CLoginGate::LetIn()
{
	while (!m_waiting.empty()) {
		const Waiting next = TakeNext();
		if (!next.check()) {
			m_timer.CallAfter(m_pause);
			return;
		}
		m_lastTurns.erase(next.caller); // whoever knows the password needn't wait for those who guess
	}
}

/// Of the caller whose last turn is longest ago.
CLoginGate::Waiting CLoginGate::TakeNext()
{
	const auto next = std::ranges::min_element(
	    m_waiting, {}, [this](const Waiting& waiting) { return m_lastTurns[waiting.caller]; });
	Waiting taken = std::move(*next);
	m_waiting.erase(next);
	m_lastTurns[taken.caller] = ++m_turn;
	std::erase_if(
	    m_lastTurns, [this](const auto& entry) { return entry.second + REMEMBERED_TURNS < m_turn; });
	return taken;
}
