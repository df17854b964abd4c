#pragma once

#include <chrono>
#include <vector>

#include "app/Saver.h"
#include "data/NamedSource.h"
#include "libs/common/Path.h"

class CTransfers;

/// Calls those with whom we had to do lately when we come back into the I2P network.
/// For up to ten minutes their routers look for us where we were before; a call from our side shows them the
/// new way. Main thread only.
class CReturnCalls {
public:
	/// Knows those of the last run, if that ended a moment ago.
	explicit CReturnCalls(CTransfers& transfers);

	/// We are in the network: they are called soon.
	void Start();
	/// Once a second.
	void Process(std::chrono::milliseconds now);
	/// The program ends in order, and the connections are still there.
	void Remember();

private:
	struct Peer {
		NamedSource place;
		std::chrono::milliseconds lastSeen{0}; ///< when he last was here, or we have called him
	};

	[[nodiscard]] static bool IsAmong(const std::vector<Peer>& peers, const CI2PAddress& dest);
	void Remember(std::chrono::milliseconds now);
	[[nodiscard]] bool HasNewPeer() const;
	void Save();
	void CallNext();

	CTransfers& m_transfers;
	CPath m_file;
	CI2PAddress m_knownAs; ///< where they have met us
	std::vector<Peer> m_peers;
	std::vector<NamedSource> m_toCall;
	std::chrono::milliseconds m_firstCall{0};
	std::chrono::milliseconds m_nextLook{0};
	CSaver m_saver;
};
