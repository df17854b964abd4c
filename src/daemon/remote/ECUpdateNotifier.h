#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>

#include "daemon/remote/RemoteServices.h"
#include "data/MD4Hash.h"
#include "libs/common/LoopTimer.h"
#include "libs/ec/cpp/ECPacket.h"

class CECServerSocket;
class CFileSurroundings;

/// Tells remote controls that want it what happens here, without a request: of downloads first, then of the
/// connections, and once of the shared files. A packet waits until the connection has taken the one before.
///
/// What has changed is looked for again and again, but only while somebody listens. Main thread only.
class ECUpdateNotifier {
public:
	/// @param interval of the looks
	ECUpdateNotifier(const RemoteServices& services, std::chrono::milliseconds interval);
	~ECUpdateNotifier();
	ECUpdateNotifier(const ECUpdateNotifier&) = delete;
	ECUpdateNotifier& operator=(const ECUpdateNotifier&) = delete;

	/// The remote control knows nothing yet.
	void AddClient(CECServerSocket& connection);
	/// Does nothing for one that wasn't added.
	void RemoveClient(CECServerSocket& connection);
	/// What the remote control is to hear next, or nothing.
	[[nodiscard]] std::optional<CECPacket> GetNextPacket(CECServerSocket& connection);

private:
	struct Sources; ///< of the news for one remote control
	struct Download {
		uint32_t id = 0;   ///< another one when it was removed and came back
		CECValueMap state; ///< as it was last seen
		bool isThere = true;
	};

	void LookForChanges();
	void SendUpdates();
	void PartFileAdded(const CMD4Hash& file);
	void PartFileRemoved(const CMD4Hash& file);
	void PartFileUpdated(const CMD4Hash& file);

	RemoteServices m_services;
	std::chrono::milliseconds m_interval;
	std::map<CECServerSocket*, std::unique_ptr<Sources>> m_clients;
	std::map<CMD4Hash, Download> m_downloads;          ///< empty while nobody listens
	std::unique_ptr<CFileSurroundings> m_surroundings; ///< at the last look
	CLoopTimer m_nextLook{[this] { LookForChanges(); }};
};
