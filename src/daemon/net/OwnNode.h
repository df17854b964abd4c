#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "data/MD4Hash.h"
#include "kademlia/utils/UInt128.h"
#include "libs/i2p/I2PAddress.h"

/// Who we are to others. Each value has one writer; all others read. Main thread only.
struct OwnNode {
	CMD4Hash userHash;                         ///< from the preferences
	CI2PAddress streamDest;                    ///< I2PConnectionManager; not valid while the network is down
	CI2PAddress datagramDest;                  ///< I2PConnectionManager; the same
	std::optional<CUInt128> kadId;             ///< CKademlia, while it runs
	uint32_t clientId = 0;                     ///< CServerConnect; 0 while no server has given us one
	std::vector<CI2PAddress> serversTestingUs; ///< CServerConnect: they may call us without obfuscation
	uint32_t filesPerUser = 0;                 ///< CServerList: an average, for Kad's estimates

	/// A source with this destination is ourselves.
	[[nodiscard]] bool IsOurs(const CI2PAddress& source) const;
};
