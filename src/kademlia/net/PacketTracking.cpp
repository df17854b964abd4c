#include "kademlia/net/PacketTracking.h"

#include <algorithm>

#include "data/ProtocolNumbers.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/i2p/I2PAddress.h"

using namespace std::chrono_literals;

namespace Kademlia {

namespace {

constexpr CPacketTracking::Time TIME_TO_ANSWER = 180s;
constexpr CPacketTracking::Time CLEANUP_INTERVAL = 12min;
constexpr uint32_t FACTOR_FOR_BAN = 5;
constexpr std::size_t MAX_COUNTERS = 10'000;

struct Limit {
	uint8_t countedAs = 0;
	uint32_t perMinute = 0; ///< 0 for no limit
};

/// An old request counts as the newer one that does the same.
Limit GetLimit(uint8_t opcode)
{
	switch (opcode) {
	case KADEMLIA_BOOTSTRAP_REQ_DEPRECATED:
	case KADEMLIA2_BOOTSTRAP_REQ:
		return {KADEMLIA2_BOOTSTRAP_REQ, 2};
	case KADEMLIA_HELLO_REQ_DEPRECATED:
	case KADEMLIA2_HELLO_REQ:
		return {KADEMLIA2_HELLO_REQ, 3};
	case KADEMLIA_REQ_DEPRECATED:
	case KADEMLIA2_REQ:
		return {KADEMLIA2_REQ, 30};
	case KADEMLIA_SEARCH_REQ:
	case KADEMLIA2_SEARCH_KEY_REQ:
		return {KADEMLIA2_SEARCH_KEY_REQ, 30};
	case KADEMLIA_SEARCH_NOTES_REQ:
	case KADEMLIA2_SEARCH_NOTES_REQ:
		return {KADEMLIA2_SEARCH_NOTES_REQ, 30};
	case KADEMLIA_PUBLISH_REQ:
	case KADEMLIA2_PUBLISH_KEY_REQ:
		return {KADEMLIA2_PUBLISH_KEY_REQ, 30};
	case KADEMLIA_PUBLISH_NOTES_REQ_DEPRECATED:
	case KADEMLIA2_PUBLISH_NOTES_REQ:
		return {KADEMLIA2_PUBLISH_NOTES_REQ, 30};
	case KADEMLIA2_SEARCH_SOURCE_REQ:
	case KADEMLIA2_PUBLISH_SOURCE_REQ:
		return {opcode, 30};
	case KADEMLIA2_PING:
		return {opcode, 2};
	default:
		return {};
	}
}

/// How long it takes others to forget one request.
CPacketTracking::Time GetInterval(const Limit& limit)
{
	return CPacketTracking::Time(1min) / limit.perMinute;
}

/// Datagrams arrive in bunches: we keep below what others allow.
CPacketTracking::Time GetOwnInterval(const Limit& limit)
{
	return GetInterval(limit) * 5 / 4;
}

} // namespace

void CPacketTracking::AddTrackedOutPacket(const CI2PAddress& to, uint8_t opcode, Time now)
{
	const auto isOld = [now](Time time) { return now - time > TIME_TO_ANSWER; };
	if (now >= m_nextForgetting) {
		m_nextForgetting = now + TIME_TO_ANSWER;
		std::erase_if(m_forgotten, [now](const auto& entry) { return entry.second <= now; });
		std::erase_if(m_open, [&isOld](const auto& entry) { return isOld(entry.second.back()); });
	}
	const Limit limit = GetLimit(opcode);
	if (limit.perMinute != 0) {
		Time& forgotten = m_forgotten[{to, limit.countedAs}];
		forgotten = std::max(forgotten, now) + GetOwnInterval(limit);
	}
	if (limit.perMinute != 0 || opcode == KADEMLIA2_HELLO_RES) { // which may ask for an answer, too
		std::vector<Time>& open = m_open[{to, opcode}];
		std::erase_if(open, isOld);
		open.push_back(now);
	}
}

bool CPacketTracking::MayAsk(const CI2PAddress& to, uint8_t opcode, Time now) const
{
	const Limit limit = GetLimit(opcode);
	const auto forgotten = m_forgotten.find({to, limit.countedAs});
	if (forgotten == m_forgotten.end()) {
		return true;
	}
	const uint32_t atOnce = std::max(limit.perMinute / 2, 4U); // of a few, the first ones may be lost
	return forgotten->second - now <= GetOwnInterval(limit) * (atOnce - 1);
}

bool CPacketTracking::HasAsked(const CI2PAddress& from, uint8_t request, Time now) const
{
	const auto open = m_open.find({from, request});
	return open != m_open.end() && now - open->second.back() < TIME_TO_ANSWER;
}

bool CPacketTracking::IsOnOutTrackList(const CI2PAddress& from, uint8_t request, Time now)
{
	if (!HasAsked(from, request, now)) {
		return false;
	}
	const auto open = m_open.find({from, request});
	open->second.pop_back();
	if (open->second.empty()) {
		m_open.erase(open);
	}
	return true;
}

void CPacketTracking::AddLegacyChallenge(
    const CUInt128& contactId, const CUInt128& challenge, const CI2PAddress& to, uint8_t opcode, Time now)
{
	while (!m_challenges.empty() && now - m_challenges.front().time > TIME_TO_ANSWER) {
		LOG_DEBUG(LogCategory::KadPacketTracking, CFormat("Challenge timed out, client not verified - %s") %
		                                              m_challenges.front().dest.GetHashCodeText());
		m_challenges.pop_front();
	}
	m_challenges.push_back({to, opcode, now, contactId, challenge});
}

bool CPacketTracking::HasActiveLegacyChallenge(const CI2PAddress& to, Time now) const
{
	return std::ranges::any_of(m_challenges,
	    [&](const Challenge& sent) { return sent.dest == to && now - sent.time <= TIME_TO_ANSWER; });
}

std::optional<CUInt128> CPacketTracking::IsLegacyChallenge(
    const CUInt128& challenge, const CI2PAddress& from, uint8_t opcode, Time now)
{
	const auto found = std::ranges::find_if(m_challenges, [&](const Challenge& sent) {
		return sent.dest == from && sent.opcode == opcode && now - sent.time < TIME_TO_ANSWER &&
		       (sent.challenge == CUInt128() || sent.challenge == challenge);
	});
	if (found == m_challenges.end()) {
		return std::nullopt;
	}
	const CUInt128 contactId = found->contactId;
	m_challenges.erase(found);
	return contactId;
}

bool CPacketTracking::IsRequest(uint8_t opcode)
{
	return GetLimit(opcode).perMinute != 0;
}

CPacketTracking::Verdict CPacketTracking::InTrackListIsAllowedPacket(
    const CI2PAddress& from, uint8_t opcode, Time now)
{
	const Limit limit = GetLimit(opcode);
	if (limit.perMinute == 0) {
		return Verdict::Allowed;
	}
	if (now >= m_nextCleanup || m_incoming.size() >= MAX_COUNTERS) {
		InTrackListCleanup(now);
	}
	Time& forgotten = m_incoming[{from, limit.countedAs}];
	forgotten = std::max(forgotten, now) + GetInterval(limit);
	const Time left = forgotten - now;
	if (left <= 1min) {
		return Verdict::Allowed;
	}
	const bool isMassive = left > FACTOR_FOR_BAN * 1min;
	LOG_DEBUG(LogCategory::KadPacketTracking,
	    CFormat(isMassive
	                ? "Massive request flood detected for opcode 0x%X (0x%X) from dest %s - Banning Dest"
	                : "Request flood detected for opcode 0x%X (0x%X) from dest %s - Droping packets "
	                  "with this opcode") %
	        limit.countedAs % opcode % from.GetHashCodeText());
	return isMassive ? Verdict::Ban : Verdict::Drop;
}

void CPacketTracking::InTrackListCleanup(Time now)
{
	m_nextCleanup = now + CLEANUP_INTERVAL;
	const std::size_t before = m_incoming.size();
	std::erase_if(m_incoming, [now](const auto& entry) { return entry.second < now; });
	if (m_incoming.size() > MAX_COUNTERS / 2) {
		m_incoming.clear(); // who has so many destinations isn't stopped by counting each
	}
	LOG_DEBUG(LogCategory::KadPacketTracking,
	    CFormat("Cleaned up Kad Incoming Requests Tracklist, entries before: %u, after %u") % before %
	        m_incoming.size());
}

} // namespace Kademlia
