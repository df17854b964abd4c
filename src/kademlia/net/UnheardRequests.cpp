#include "kademlia/net/UnheardRequests.h"

#include <algorithm>
#include <array>

using namespace std::chrono_literals;

namespace Kademlia {

namespace {

/// Who is asked more often doesn't listen any more.
constexpr std::array<CUnheardRequests::Time, 2> PAUSES{20s, 45s};
constexpr std::size_t MAX_PEERS = 5000; ///< strangers can make us ask them

} // namespace

void CUnheardRequests::Add(Request request, Time now)
{
	if (m_waiting.size() >= MAX_PEERS) {
		return;
	}
	std::vector<Waiting>& requests = m_waiting[request.to.dest];
	std::erase_if(requests, [&request](const Waiting& other) {
		return other.request.opcode == request.opcode && other.request.payload == request.payload;
	});
	requests.push_back({std::move(request), now + PAUSES.front()});
	m_nextDue = std::min(m_nextDue, now + PAUSES.front());
}

std::vector<CUnheardRequests::Request> CUnheardRequests::TakeDue(Time now)
{
	std::vector<Request> due;
	if (now < m_nextDue) {
		return due;
	}
	m_nextDue = Time::max();
	for (auto peer = m_waiting.begin(); peer != m_waiting.end();) {
		std::vector<Waiting>& requests = peer->second;
		for (Waiting& waiting : requests) {
			if (waiting.next <= now) {
				due.push_back(waiting.request);
				waiting.next =
				    ++waiting.repeats < PAUSES.size() ? now + PAUSES[waiting.repeats] : Time::max();
			}
			m_nextDue = std::min(m_nextDue, waiting.next);
		}
		std::erase_if(requests, [](const Waiting& waiting) { return waiting.next == Time::max(); });
		peer = requests.empty() ? m_waiting.erase(peer) : std::next(peer);
	}
	return due;
}

} // namespace Kademlia
