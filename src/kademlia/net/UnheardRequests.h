#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <span>
#include <vector>

#include "kademlia/net/Receiver.h"

namespace Kademlia {

/// Requests that have no answer yet. Datagrams get lost, and some peers can't be reached for a minute: so
/// each request is sent a few times.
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
	/// Whatever he has sent: what it doesn't answer may be lost all the same.
	void OnHeard(const CI2PAddress& peer, uint8_t opcode, std::span<const uint8_t> payload);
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
