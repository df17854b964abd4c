#pragma once

#include <cstdint>
#include <map>
#include <optional>

/// Another client was asked for the recovery data of a part.
struct CAICHPendingRequest {
	uint32_t file = 0; ///< CECID of the download
	uint16_t part = 0;
};

/// The requests for recovery data that wait for an answer, at most one for each client. Main thread only.
class CAICHRequests {
public:
	/// @param client its CECID
	void Add(uint32_t client, const CAICHPendingRequest& request) { m_requests[client] = request; }
	[[nodiscard]] bool IsRequestPending(uint32_t file, uint16_t part) const;
	/// Nothing when the client was not asked.
	[[nodiscard]] std::optional<CAICHPendingRequest> GetAICHReqDetails(uint32_t client) const;
	void RemoveClientAICHRequest(uint32_t client) { m_requests.erase(client); }

private:
	std::map<uint32_t, CAICHPendingRequest> m_requests; ///< by client
};
