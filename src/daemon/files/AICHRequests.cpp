/*
 * Answers from the map of pending requests: a client is found by key, a file and part only by
 * going through the entries.
 */
#include "daemon/files/AICHRequests.h"

#include <algorithm>

bool CAICHRequests::IsRequestPending(uint32_t file, uint16_t part) const
{
	return std::ranges::any_of(m_requests,
	    [&](const auto& entry) { return entry.second.file == file && entry.second.part == part; });
}

std::optional<CAICHPendingRequest> CAICHRequests::GetAICHReqDetails(uint32_t client) const
{
	const auto request = m_requests.find(client);
	return request == m_requests.end() ? std::nullopt : std::optional(request->second);
}
