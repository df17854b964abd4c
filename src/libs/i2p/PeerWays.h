#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

#include "libs/i2p/OutgoingDatagram.h"

/// To which peers the router knows the way. It looks for it when a first datagram comes, and loses everything
/// until it has found it. So the first one goes out twice, unless the peer answers, and others wait
/// meanwhile.
class CPeerWays {
public:
	/// How long a router may look for a way.
	static constexpr std::chrono::milliseconds LOOKUP = std::chrono::seconds(3);

	/// False when it has to wait; it comes back from one of the functions below.
	[[nodiscard]] bool MayGoOut(const OutgoingDatagram& datagram, std::chrono::milliseconds now);
	/// Something came from him. Returns what has been waiting for that.
	[[nodiscard]] std::vector<OutgoingDatagram> OnHeard(
	    const CI2PAddress& peer, std::chrono::milliseconds now);
	/// What has waited long enough.
	[[nodiscard]] std::vector<OutgoingDatagram> TakeDue(std::chrono::milliseconds now);
	[[nodiscard]] bool IsLooking() const { return m_lookups > 0; }

private:
	struct Way {
		std::chrono::milliseconds since;       ///< the start of the look-up, or when the way was last good
		std::vector<OutgoingDatagram> waiting; ///< the first one has been sent; none after the look-up
	};

	[[nodiscard]] Way& GetWay(const CI2PAddress& peer, std::chrono::milliseconds now);
	[[nodiscard]] std::vector<OutgoingDatagram> EndLookup(Way& way, std::chrono::milliseconds now);

	std::map<uint64_t, Way> m_ways; ///< by a digest of the destination: many strangers may call
	std::size_t m_lookups = 0;
	std::chrono::milliseconds m_nextCleanUp{};
};
