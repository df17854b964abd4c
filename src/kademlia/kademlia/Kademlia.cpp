/*
 * Runs one Kad node between Start and Stop. Start builds the Node, fills its index and contacts
 * from disk and sets the timers. Process then moves the clock on and drives requests, greetings,
 * lookups, cleaning and saving from it. Stop writes contacts and index before it destroys the
 * Node. While there is no Node, queries such as IsConnected and GetContactCount answer false or 0,
 * and KeepAsking collects peers in m_named for the next Start.
 */
#include "kademlia/kademlia/Kademlia.h"

#include <algorithm>

#include <wx/intl.h>

#include "daemon/net/Network.h"
#include "daemon/net/ReceivedDatagram.h"
#include "kademlia/kademlia/Node.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

namespace Kademlia {

namespace {

constexpr uint32_t TIME_CONNECTED = 1200; ///< after the last datagram
constexpr uint32_t SILENCE = 900;
constexpr uint32_t STATUS_INTERVAL = 60;
constexpr uint32_t FIRST_SELF_LOOKUP_PAUSE = 60; ///< a newcomer knows only some of his neighbours
constexpr uint32_t SELF_LOOKUP_INTERVAL = 4 * 3600;
constexpr std::size_t MAX_CONTACTS = 200; ///< that are named at once
constexpr uint32_t FIRST_SAVE = 5 * 60;
constexpr uint32_t SAVE_INTERVAL = 30 * 60;
constexpr uint32_t MIN_FILES_PER_USER = 108;

} // namespace

// Members are built in the order of their declaration in Node.h: routing needs the id from prefs
// and the time from now, so both must stay declared before it.
Node::Node(
    Network& ourNetwork, CPacketSender& ourSender, const wxString& configDir, std::chrono::milliseconds time)
    : network(ourNetwork), sender(ourSender), now(time), prefs(configDir),
      routing(network, prefs.GetClientID(), GetTime()), listener(*this), searches(*this), bootstrap(*this)
{
}

ContactPtr Node::GetSelf() const
{
	return std::make_shared<CContact>(
	    CContact::Identity{prefs.GetClientID(), network.own.datagramDest, network.own.streamDest}, GetTime());
}

// Differs from IsSilent by intent of the limits: when the last datagram came 1000 seconds ago, the
// node is silent (over 900) and still connected (under 1200). In between, TendContacts may look
// around before IsLost becomes true.
bool Node::IsConnected() const
{
	const bool canBeReached = network.own.datagramDest.IsValid(); // not while the I2P router is away
	return canBeReached && lastContact != 0 && GetTime() - lastContact < TIME_CONNECTED;
}

bool Node::IsSilent() const
{
	return lastContact != 0 && GetTime() - lastContact > SILENCE;
}

CKademlia::CKademlia(Network& network, CPacketSender& sender, const wxString& configDir)
    : m_network(network), m_sender(sender), m_configDir(configDir),
      m_nodesFile(CPath(configDir + "nodes.dat"))
{
}

CKademlia::~CKademlia() = default;

void CKademlia::Start(std::chrono::milliseconds now)
{
	if (IsRunning()) {
		return;
	}
	LOG_DEBUG(LogCategory::KadMain, "Starting Kademlia");
	m_node = std::make_unique<Node>(m_network, m_sender, m_configDir, now);
	const CUInt128& ownId = m_node->prefs.GetClientID();
	m_network.own.kadId = ownId;
	m_node->index.ReadFiles(m_configDir, ownId, m_node->GetTime());

	m_node->bootstrap.Begin(m_nodesFile.ReadFile(m_node->routing, m_node->GetTime()));
	// Peers named while there was no node, and those that Stop took over from the last one.
	for (const CI2PAddress& peer : m_named) {
		m_node->bootstrap.KeepAsking(peer);
	}

	// Due at once, but TendContacts holds it back until somebody has answered.
	m_nextSelfLookup = m_node->GetTime();
	m_selfLookupPause = FIRST_SELF_LOOKUP_PAUSE;
	m_statusUpdate = m_node->GetTime();
	m_nextSave = m_node->GetTime() + FIRST_SAVE;
	// Has to follow ReadFile, as it takes the contacts from the routing table.
	GreetContacts();
}

// All that reads the node comes before m_node.reset(). The function from PrepareFiles holds the
// index as it is now, so it can still write when the node is gone.
void CKademlia::Stop()
{
	if (!IsRunning()) {
		return;
	}
	LOG_DEBUG(LogCategory::KadMain, "Stopping Kademlia");
	m_node->searches.StopAllSearches();
	SaveContacts(false);
	m_named = m_node->bootstrap.GetNamed();
	(void)m_indexSaver.Save(
	    m_node->index.PrepareFiles(m_configDir, m_node->prefs.GetClientID(), m_node->GetTime()));
	m_node.reset();
	m_network.own.kadId.reset();
}

void CKademlia::StopFor(const CPath& contacts)
{
	// Stop writes the old contacts, so the new file may only take their place afterwards.
	Stop();
	m_nodesFile.Replace(contacts);
}

void CKademlia::Process(std::chrono::milliseconds time)
{
	if (!IsRunning()) {
		return;
	}
	Node& node = *m_node;
	// When the system clock goes back, the node's time stands still. Differences like GetTime() -
	// lastContact are unsigned and would become huge otherwise.
	node.now = std::max(node.now, time);
	const uint32_t now = node.GetTime();
	node.listener.ProcessOwnPackets();
	if (m_network.own.datagramDest.IsValid()) { // while the I2P router is away nobody can answer
		node.listener.RepeatRequests();
		TendContacts(node, now);
		node.bootstrap.Process();
	}
	node.searches.JumpStart();
	if (m_statusUpdate <= now) {
		m_statusUpdate = now + STATUS_INTERVAL;
		node.index.Clean(now);
	}
	if (m_nextSave <= now) { // a program can end without warning
		const bool isAlone = node.routing.GetNumContacts() == 0; // the first contact is worth most
		m_nextSave = now + (isAlone ? FIRST_SAVE : SAVE_INTERVAL);
		SaveContacts(true);
	}
}

// Takes all contacts, as the limit is their number. A list that is half done is replaced, so the
// greeting begins again with the nearest.
void CKademlia::GreetContacts()
{
	if (IsRunning()) {
		const CRoutingTable& routing = m_node->routing;
		m_node->toGreet =
		    routing.GetClosestTo(m_node->prefs.GetClientID(), CContact::SILENT, routing.GetNumContacts());
	}
}

void CKademlia::TendContacts(Node& node, uint32_t now)
{
	// Process may run several times within a second, but only the first run greets somebody: 120
	// contacts take at least 120 seconds.
	if (!node.toGreet.empty() && m_lastGreeting != now) { // the router must find the way to each
		m_lastGreeting = now;
		node.listener.Ping(*node.toGreet.begin()->second);
		node.toGreet.erase(node.toGreet.begin());
	}
	const CUInt128& ownId = node.prefs.GetClientID();
	// Without a recent answer the lookup stays due and starts with the first Process after one has
	// come.
	const bool isAnswered = node.lastContact != 0 && !node.IsSilent();
	if (m_nextSelfLookup <= now && isAnswered && node.routing.HasVerifiedContact()) {
		node.searches.FindNode(ownId, true);
		if (node.mayPublish) {
			node.searches.FindNode(GetRandomUint128(), true); // tells how large the network is
		}
		// Uses the pause before it is doubled. Once we may publish, the pauses are 60, 120, 240
		// and so on up to 7680 seconds, then 14400, since 15360 is over the limit. Until then they
		// don't grow.
		m_nextSelfLookup = now + m_selfLookupPause;
		m_selfLookupPause =
		    std::min(node.mayPublish ? 2 * m_selfLookupPause : m_selfLookupPause, SELF_LOOKUP_INTERVAL);
	}
	// One search for nodes at a time is enough while nobody answers.
	const bool mayLookAround = node.IsSilent() && node.searches.GetCount(SearchType::Node) == 0;
	const CRoutingTable::DueWork due = node.routing.Process(now, node.lastContact, mayLookAround);
	for (const ContactPtr& contact : due.toPing) {
		node.listener.Ping(*contact);
	}
	if (due.toLookUp) {
		node.searches.FindNode(*due.toLookUp, false);
	}
}

void CKademlia::SaveContacts(bool isInBackground)
{
	const bool isSelfWritten = CPreferences::WriteMyselfToNodesDat && m_network.own.datagramDest.IsValid();
	// Must live until WriteFile returns, which gets only a plain pointer. Null leaves us out of
	// the file.
	const ContactPtr self = isSelfWritten ? m_node->GetSelf() : nullptr;
	m_nodesFile.WriteFile(m_node->routing, self.get(), m_node->bootstrap.GetNamed(), isInBackground);
}

void CKademlia::Bootstrap(const CI2PAddress& contact)
{
	LOG_DEBUG(LogCategory::KadMain, "CKademlia::bootstrap");
	if (IsRunning()) {
		m_node->bootstrap.AskPeer(contact);
	}
}

// Without a node the peer is only kept in memory until Start hands him to bootstrap. With one, the
// contacts are saved at once, so that he isn't lost if the program ends before the next regular
// save.
void CKademlia::KeepAsking(const CI2PAddress& contact)
{
	if (!contact.IsValid() || contact == m_network.own.datagramDest) {
		return;
	}
	if (!IsRunning()) {
		m_named.push_back(contact);
		return;
	}
	m_node->bootstrap.KeepAsking(contact);
	SaveContacts(true);
}

void CKademlia::ProcessPacket(const ReceivedDatagram& datagram)
{
	if (IsRunning()) {
		m_node->listener.ProcessPacket(datagram);
	}
}

bool CKademlia::IsConnected() const
{
	return IsRunning() && m_node->IsConnected();
}

// More than the opposite of IsConnected: a node that has never heard from anybody isn't lost.
bool CKademlia::IsLost() const
{
	const bool canBeReached = m_network.own.datagramDest.IsValid();
	return IsRunning() && canBeReached && m_node->lastContact != 0 && !m_node->IsConnected();
}

// The reference ends with the node: nobody may keep it beyond Stop.
CSearchManager& CKademlia::GetSearches()
{
	return m_node->searches;
}

void CKademlia::WarnIfAlone() const
{
	if (IsRunning() && m_node->bootstrap.HasNobodyLeft() && m_node->routing.GetNumContacts() == 0) {
		AddLogLine(_("Kad doesn't know anybody yet. Paste a peer's UDP destination on the page of the Kad "
		             "network, or the URL of a list of nodes (nodes.dat)."),
		    LOG_CRITICAL);
	}
}

bool CKademlia::MayPublish() const
{
	return IsRunning() && m_node->mayPublish;
}

uint32_t CKademlia::GetKademliaUsers() const
{
	return IsRunning() ? m_node->routing.EstimateUsers() : 0;
}

uint32_t CKademlia::GetKademliaFiles() const
{
	// Multiplied in 64 bits, as 50 million users with 108 files each make 5.4 billion, more than
	// 32 bits hold. The result then stays at UINT32_MAX.
	const uint64_t files =
	    uint64_t{GetKademliaUsers()} * std::max(m_network.own.filesPerUser, MIN_FILES_PER_USER);
	return static_cast<uint32_t>(std::min<uint64_t>(files, UINT32_MAX));
}

std::size_t CKademlia::GetContactCount() const
{
	return IsRunning() ? m_node->routing.GetNumContacts() : 0;
}

IndexCounts CKademlia::GetIndexCounts() const
{
	return IsRunning() ? m_node->index.GetCounts() : IndexCounts();
}

wxString CKademlia::ExportNodesText() const
{
	if (!IsRunning()) {
		return {};
	}
	std::vector<ContactPtr> contacts = m_node->routing.GetBootstrapContacts(MAX_CONTACTS);
	if (m_network.own.datagramDest.IsValid()) {
		contacts.insert(contacts.begin(), m_node->GetSelf());
	}
	// The namespace is needed: without it the name would mean this method, which takes no
	// contacts.
	return Kademlia::ExportNodesText(contacts);
}

} // namespace Kademlia
