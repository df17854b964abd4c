#include "daemon/remote/LoginGate.h"

#include <algorithm>
#include <utility>

namespace {

constexpr uint64_t REMEMBERED_TURNS = 1000;

} // namespace

void CLoginGate::Enter(const void* who, const wxString& address, std::function<bool()> check)
{
	m_waiting.push_back({who, address, std::move(check)});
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
		if (!TakeNext().check()) {
			m_timer.CallAfter(m_pause);
			return;
		}
	}
}

/// Of the address whose last turn is longest ago.
CLoginGate::Waiting CLoginGate::TakeNext()
{
	const auto next = std::ranges::min_element(
	    m_waiting, {}, [this](const Waiting& waiting) { return m_lastTurns[waiting.address]; });
	Waiting taken = std::move(*next);
	m_waiting.erase(next);
	m_lastTurns[taken.address] = ++m_turn;
	std::erase_if(
	    m_lastTurns, [this](const auto& entry) { return entry.second + REMEMBERED_TURNS < m_turn; });
	return taken;
}
