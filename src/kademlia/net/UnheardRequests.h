#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <vector>

#include "kademlia/net/Receiver.h"

namespace Kademlia {

/// Requests to peers who haven't answered anything since. Datagrams get lost, and some peers can't be reached
/// for a minute: so each request is sent a few times.
class CUnheardRequests {
public:
	using Time = std::chrono::milliseconds;
	struct Request {
		uint8_t opcode;
		std::vector<uint8_t> payload;
		Receiver to;
	};

	/// It was sent for the first time.
	void Add(Request request, Time now);
	/// He gets what we send, and he answers if he wants to.
	void OnHeard(const CI2PAddress& peer) { m_waiting.erase(peer); }
	/// Those that are to be sent again now.
	[[nodiscard]] std::vector<Request> TakeDue(Time now);

private:
	struct Waiting {
		Request request;
		Time next;
		std::size_t repeats = 0;
	};

	std::map<CI2PAddress, std::vector<Waiting>> m_waiting;
	Time m_nextDue = Time::max();
};

} // namespace Kademlia
