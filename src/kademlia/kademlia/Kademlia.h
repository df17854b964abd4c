#pragma once

#include <chrono>
#include <cstdint>
#include <memory>

#include <wx/string.h>

class CI2PAddress;
class CPacketSender;
struct Network;
struct ReceivedDatagram;

namespace Kademlia {

class CSearchManager;

/// One Kad node. The daemon has one, a test has thousands: nothing here is static. Main thread only.
class CKademlia {
public:
	/// @param configDir ends with a separator
	CKademlia(Network& network, CPacketSender& sender, const wxString& configDir);
	~CKademlia();
	CKademlia(const CKademlia&) = delete;
	CKademlia& operator=(const CKademlia&) = delete;

	void Start();                                ///< reads the stored contacts and index
	void Stop();                                 ///< and writes them
	void Process(std::chrono::milliseconds now); ///< once a second
	/// Asks somebody who may be a node for others. Does nothing while the node is connected.
	void Bootstrap(const CI2PAddress& contact);
	void ProcessPacket(const ReceivedDatagram& datagram);

	[[nodiscard]] bool IsRunning() const;
	/// Somebody has answered within the last 20 minutes.
	[[nodiscard]] bool IsConnected() const;
	/// Only while it runs.
	[[nodiscard]] CSearchManager& GetSearches();

private:
	struct Parts;
	std::unique_ptr<Parts> m_parts; ///< while it runs
};

} // namespace Kademlia
