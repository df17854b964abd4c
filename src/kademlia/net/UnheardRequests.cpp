/*
 * Remembers requests until they are answered and hands them out to be sent again. Add enters a
 * request under its peer, OnHeard strikes out the one that an answer fits, and TakeDue returns
 * copies of those whose pause is over. They share m_waiting and m_nextDue; the latter may be too
 * early, but is never later than the first request that is due, so TakeDue can return at once
 * before it.
 */
#include "kademlia/net/UnheardRequests.h"

#include <algorithm>
#include <array>

#include "data/ProtocolNumbers.h"

using namespace std::chrono_literals;

namespace Kademlia {

namespace {

/// Who is asked more often doesn't listen any more.
constexpr std::array<CUnheardRequests::Time, 2> PAUSES{20s, 45s};
constexpr std::size_t MAX_PEERS = 5000; ///< strangers can make us ask them

/// An answer repeats the id that the request is about, if it is about one.
struct Exchange {
	uint8_t request;
	uint8_t answer;
	std::size_t idInRequest = 0;
	std::size_t idInAnswer = 0;
	std::size_t idSize = 16;
};
// The three numbers are idInRequest, idInAnswer and idSize. A KADEMLIA2_REQ has the id after one
// byte, a KADEMLIA2_SEARCH_RES after the 16 bytes of the id of who answers. With size 0 the opcode
// alone decides.
constexpr std::array EXCHANGES{
    Exchange{KADEMLIA_BOOTSTRAP_REQ_DEPRECATED, KADEMLIA_BOOTSTRAP_RES_DEPRECATED, 0, 0, 0},
    Exchange{KADEMLIA_HELLO_REQ_DEPRECATED, KADEMLIA_HELLO_RES_DEPRECATED, 0, 0, 0},
    Exchange{KADEMLIA_REQ_DEPRECATED, KADEMLIA_RES_DEPRECATED, 1},
    Exchange{KADEMLIA_SEARCH_REQ, KADEMLIA_SEARCH_RES},
    Exchange{KADEMLIA_SEARCH_NOTES_REQ, KADEMLIA_SEARCH_RES},
    Exchange{KADEMLIA_PUBLISH_REQ, KADEMLIA_PUBLISH_RES},
    Exchange{KADEMLIA_PUBLISH_NOTES_REQ_DEPRECATED, KADEMLIA_PUBLISH_RES},
    Exchange{KADEMLIA2_BOOTSTRAP_REQ, KADEMLIA2_BOOTSTRAP_RES, 0, 0, 0},
    Exchange{KADEMLIA2_HELLO_REQ, KADEMLIA2_HELLO_RES, 0, 0, 0},
    Exchange{KADEMLIA2_REQ, KADEMLIA2_RES, 1},
    Exchange{KADEMLIA2_SEARCH_KEY_REQ, KADEMLIA2_SEARCH_RES, 0, 16},
    Exchange{KADEMLIA2_SEARCH_SOURCE_REQ, KADEMLIA2_SEARCH_RES, 0, 16},
    Exchange{KADEMLIA2_SEARCH_NOTES_REQ, KADEMLIA2_SEARCH_RES, 0, 16},
    Exchange{KADEMLIA2_PUBLISH_KEY_REQ, KADEMLIA2_PUBLISH_RES},
    Exchange{KADEMLIA2_PUBLISH_SOURCE_REQ, KADEMLIA2_PUBLISH_RES},
    Exchange{KADEMLIA2_PUBLISH_NOTES_REQ, KADEMLIA2_PUBLISH_RES},
    Exchange{KADEMLIA2_PING, KADEMLIA2_PONG, 0, 0, 0},
};

bool IsAnswer(const CUnheardRequests::Request& request, uint8_t opcode, std::span<const uint8_t> payload)
{
	return std::ranges::any_of(EXCHANGES, [&](const Exchange& each) {
		return each.request == request.opcode && each.answer == opcode &&
		       payload.size() >= each.idInAnswer + each.idSize &&
		       std::ranges::equal(payload.subspan(each.idInAnswer, each.idSize),
		           std::span(request.payload).subspan(each.idInRequest, each.idSize));
	});
}

} // namespace

void CUnheardRequests::Add(Request request, Time now)
{
	// When the map is full nothing is noted, even for a peer who is in it: the request just isn't
	// repeated.
	if (m_waiting.size() >= MAX_PEERS) {
		return;
	}
	std::vector<Waiting>& requests = m_waiting[request.to.dest];
	// The same request sent anew replaces the old entry and begins again with the first pause.
	std::erase_if(requests, [&request](const Waiting& other) {
		return other.request.opcode == request.opcode && other.request.payload == request.payload;
	});
	requests.push_back({std::move(request), now + PAUSES.front()});
	m_nextDue = std::min(m_nextDue, now + PAUSES.front());
}

void CUnheardRequests::OnHeard(const CI2PAddress& peer, uint8_t opcode, std::span<const uint8_t> payload)
{
	const auto found = m_waiting.find(peer);
	if (found == m_waiting.end()) {
		return;
	}
	std::vector<Waiting>& requests = found->second;
	const auto answered = std::find_if(requests.rbegin(), requests.rend(),
	    [&](const Waiting& waiting) { return IsAnswer(waiting.request, opcode, payload); });
	if (answered != requests.rend()) { // of several that it fits the first ones were lost
		// A reverse iterator's base is one element further on, hence the step before it. A list
		// that becomes empty stays until TakeDue removes it.
		requests.erase(std::next(answered).base());
	}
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
				// A request added at 0 s is due at 20 s and, 45 s later, at 65 s. Then repeats is
				// 2, no pause is left, and Time::max() marks it for removal below.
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
