#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <vector>

#include <wx/string.h>

#include "app/Saver.h"
#include "kademlia/kademlia/IndexCounts.h"
#include "kademlia/routing/NodesFile.h"
#include "libs/i2p/I2PAddress.h"

class CPacketSender;
struct Network;
struct ReceivedDatagram;

namespace Kademlia {

class CSearchManager;
struct Node;

/// One Kad node. The daemon has one, a test has thousands: nothing here is static. Main thread only.
///
/// Times are milliseconds since 1970 that never go back while it runs.
class CKademlia {
public:
	/// @param configDir ends with a separator
	CKademlia(Network& network, CPacketSender& sender, const wxString& configDir);
	~CKademlia();
	CKademlia(const CKademlia&) = delete;
	CKademlia& operator=(const CKademlia&) = delete;

	void Start(std::chrono::milliseconds now); ///< reads the stored contacts and index
	void Stop();                               ///< and writes them
	/// The disk still has to write what the next start reads.
	[[nodiscard]] bool IsSaving() { return m_nodesFile.IsWriting() || m_indexSaver.IsRunning(); }
	/// Stops, and starts with the contacts of another file the next time. That one is moved.
	void StopFor(const CPath& contacts);
	/// Once a second or more often: searches that ask at different moments spare the tunnels.
	void Process(std::chrono::milliseconds now);
	/// Asks a peer who may be a node for others. Does little while the node is connected, or when many come.
	void Bootstrap(const CI2PAddress& contact);
	/// The user has named somebody: he is asked until he answers, also after a restart.
	void KeepAsking(const CI2PAddress& contact);
	void ProcessPacket(const ReceivedDatagram& datagram);
	/// We have a new session at the I2P router, as also after a start. Until we write to them, those who have
	/// just talked with us are heard no more: their routers go on with keys that ours has forgotten.
	void GreetContacts();

	[[nodiscard]] bool IsRunning() const { return m_node != nullptr; }
	/// Somebody has answered within the last 20 minutes.
	[[nodiscard]] bool IsConnected() const;
	/// It was connected, and everybody has fallen silent: a new start may help. While the I2P router is away
	/// it doesn't.
	[[nodiscard]] bool IsLost() const;
	/// Only while it runs.
	[[nodiscard]] CSearchManager& GetSearches();
	/// Tells the user what to do while there is nobody to ask.
	void WarnIfAlone() const;
	/// Whether others will find what we publish: we know who is near to us.
	[[nodiscard]] bool MayPublish() const;

	// Estimates for the whole network; 0 while it doesn't run.
	[[nodiscard]] uint32_t GetKademliaUsers() const;
	[[nodiscard]] uint32_t GetKademliaFiles() const;

	[[nodiscard]] std::size_t GetContactCount() const;
	[[nodiscard]] IndexCounts GetIndexCounts() const;

	/// Whom a new node can ask for others: ourselves first, then our contacts. A line for each, with his
	/// datagram destination.
	[[nodiscard]] wxString ExportNodesText() const;

private:
	void TendContacts(Node& node, uint32_t now);
	void SaveContacts(bool isInBackground);

	Network& m_network;
	CPacketSender& m_sender;
	wxString m_configDir;
	CNodesFile m_nodesFile;
	CSaver m_indexSaver;
	std::unique_ptr<Node> m_node; ///< while it runs

	// Seconds since 1970.
	uint32_t m_nextSelfLookup = 0;
	uint32_t m_selfLookupPause = 0;
	uint32_t m_statusUpdate = 0;
	uint32_t m_nextSave = 0;
	uint32_t m_lastGreeting = 0;

	std::vector<CI2PAddress> m_named; ///< by the user while it didn't run, or before
};

} // namespace Kademlia
