/*
 * Holds datagrams back while the first one to a silent peer finds its way. MayGoOut lets that one
 * pass and keeps a copy; later ones queue behind it until OnHeard or, after LOOKUP, TakeDue
 * returns them for sending. A lookup runs exactly while a way's waiting list has entries, and
 * m_lookups counts these ways.
 */
#include "libs/i2p/PeerWays.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <utility>

#include <cryptopp/sha.h>

#include "libs/common/ByteOrder.h"

using namespace std::chrono_literals;
using std::chrono::milliseconds;

namespace {

/// Routers forget the way to a silent peer after some minutes, at times earlier.
constexpr milliseconds MEMORY = 2min;

/// The first bytes of a destination would be shorter still, but anybody can have the same.
uint64_t GetDigest(const CI2PAddress& peer)
{
	std::array<uint8_t, CryptoPP::SHA256::DIGESTSIZE> digest{};
	CryptoPP::SHA256().CalculateDigest(digest.data(), peer.GetRaw().data(), peer.GetRaw().size());
	return LoadLittleEndian<uint64_t>(digest.data());
}

} // namespace

CPeerWays::Way& CPeerWays::GetWay(const CI2PAddress& peer, milliseconds now)
{
	if (now >= m_nextCleanUp) {
		m_nextCleanUp = now + MEMORY;
		std::erase_if(m_ways, [now](const auto& entry) {
			return entry.second.waiting.empty() && now - entry.second.since >= MEMORY;
		});
	}
	// A new way starts out as just forgotten, so MayGoOut begins a lookup for it.
	return m_ways.try_emplace(GetDigest(peer), now - MEMORY).first->second;
}

bool CPeerWays::MayGoOut(const OutgoingDatagram& datagram, milliseconds now)
{
	Way& way = GetWay(datagram.to, now);
	if (!way.waiting.empty()) {
		way.waiting.push_back(datagram);
		return false;
	}
	if (now - way.since >= MEMORY) {
		way = {now, {datagram}};
		++m_lookups;
	}
	return true;
}

std::vector<OutgoingDatagram> CPeerWays::EndLookup(Way& way, milliseconds now)
{
	way.since = now;
	--m_lookups;
	// The emptied list is what marks the lookup as over.
	return std::exchange(way.waiting, {});
}

std::vector<OutgoingDatagram> CPeerWays::OnHeard(const CI2PAddress& peer, milliseconds now)
{
	Way& way = GetWay(peer, now);
	if (way.waiting.empty()) {
		way.since = now;
		return {};
	}
	std::vector<OutgoingDatagram> datagrams = EndLookup(way, now);
	datagrams.erase(datagrams.begin()); // he has it
	return datagrams;
}

std::vector<OutgoingDatagram> CPeerWays::TakeDue(milliseconds now)
{
	std::vector<OutgoingDatagram> due;
	for (auto& [hash, way] : m_ways) {
		if (!way.waiting.empty() && now - way.since >= LOOKUP) {
			// Includes the first datagram, which thus goes out twice when the peer stays silent.
			std::ranges::move(EndLookup(way, now), std::back_inserter(due));
		}
	}
	return due;
}
