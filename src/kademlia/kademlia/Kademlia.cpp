#include "kademlia/kademlia/Kademlia.h"

#include <algorithm>

#include "daemon/net/Network.h"
#include "daemon/net/ReceivedDatagram.h"
#include "daemon/prefs/Preferences.h"
#include "kademlia/kademlia/Node.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace Kademlia {

namespace {

constexpr uint32_t TIME_CONNECTED = 1200; ///< after the last datagram
constexpr uint32_t SILENCE = 900;         ///< then all regions are looked into again
constexpr uint32_t STATUS_INTERVAL = 60;
constexpr uint32_t FIRST_SELF_LOOKUP = 60;
constexpr uint32_t SELF_LOOKUP_INTERVAL = 4 * 3600;
constexpr uint32_t BOOTSTRAP_INTERVAL = 60;
constexpr uint32_t LIST_INTERVAL = 15;
constexpr uint32_t LIST_INTERVAL_WHEN_EMPTY = 2;
/// Who is asked more than twice a minute doesn't listen any more, and in the end to nothing that we say.
constexpr std::size_t TIME_BETWEEN_QUESTIONS = 30;
constexpr std::size_t MAX_BOOTSTRAP_LIST = 50;
constexpr uint32_t MIN_FILES_PER_USER = 108;

} // namespace

Node::Node(
    Network& ourNetwork, CPacketSender& ourSender, const wxString& configDir, std::chrono::milliseconds time)
    : network(ourNetwork), sender(ourSender), now(time), prefs(configDir),
      routing(network, prefs.GetClientID(), GetTime()), nodesFile(CPath(configDir + "nodes.dat")),
      listener(*this), searches(*this)
{
}

ContactPtr Node::GetSelf() const
{
	return std::make_shared<CContact>(
	    CContact::Identity{prefs.GetClientID(), network.own.datagramDest, network.own.streamDest}, GetTime());
}

bool Node::IsConnected() const
{
	return lastContact != 0 && GetTime() - lastContact < TIME_CONNECTED;
}

CKademlia::CKademlia(Network& network, CPacketSender& sender, const wxString& configDir)
    : m_network(network), m_sender(sender), m_configDir(configDir)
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

	m_node->bootstrapList = m_node->nodesFile.ReadFile(m_node->routing, m_node->GetTime());
	std::vector<ContactPtr>& list = m_node->bootstrapList;
	std::ranges::sort(list, std::greater(),
	    [&ownId](const ContactPtr& contact) { return Distance(contact->GetClientID(), ownId); });
	list.erase(
	    list.begin(), list.end() - static_cast<std::ptrdiff_t>(std::min(list.size(), MAX_BOOTSTRAP_LIST)));

	m_nextSelfLookup = m_node->GetTime() + FIRST_SELF_LOOKUP;
	m_statusUpdate = m_node->GetTime();
	m_lastBootstrap = 0;
	m_users = 0;
}

void CKademlia::Stop()
{
	if (!IsRunning()) {
		return;
	}
	LOG_DEBUG(LogCategory::KadMain, "Stopping Kademlia");
	m_node->searches.StopAllSearches();
	const ContactPtr self = CPreferences::WriteMyselfToNodesDat ? m_node->GetSelf() : nullptr;
	m_node->nodesFile.WriteFile(m_node->routing, self.get());
	m_node->index.WriteFiles(m_configDir, m_node->prefs.GetClientID(), m_node->GetTime());
	m_node.reset();
	m_network.own.kadId.reset();
}

void CKademlia::Process(std::chrono::milliseconds time)
{
	if (!IsRunning()) {
		return;
	}
	Node& node = *m_node;
	node.now = std::max(node.now, time);
	const uint32_t now = node.GetTime();
	node.listener.ProcessOwnPackets();
	if (m_nextSelfLookup <= now && node.routing.GetNumContacts() > 0) {
		node.searches.FindNode(node.prefs.GetClientID(), true);
		m_nextSelfLookup = now + (node.mayPublish ? SELF_LOOKUP_INTERVAL : FIRST_SELF_LOOKUP);
	}
	const bool isSilent = node.lastContact != 0 && now - node.lastContact > SILENCE &&
	                      node.searches.GetCount(SearchType::Node) == 0;
	const CRoutingTable::DueWork due = node.routing.Process(now, isSilent);
	for (const ContactPtr& contact : due.toPing) {
		node.listener.Ping(*contact);
	}
	if (due.toLookUp) {
		node.searches.FindNode(*due.toLookUp, false);
	}
	node.searches.JumpStart();
	if (m_statusUpdate <= now) {
		m_statusUpdate = now + STATUS_INTERVAL;
		m_users = node.routing.EstimateUsers();
		node.index.Clean(now);
	}
	BootstrapFromList();
}

void CKademlia::BootstrapFromList()
{
	std::vector<ContactPtr>& list = m_node->bootstrapList;
	const bool isEmpty = m_node->routing.GetNumContacts() == 0;
	const uint32_t passed = m_node->GetTime() - m_lastBootstrap;
	if (m_node->IsConnected() && !isEmpty) {
		list.clear(); // it has done its work
	}
	if (list.empty() || passed < (isEmpty ? LIST_INTERVAL_WHEN_EMPTY : LIST_INTERVAL + 1) ||
	    passed < TIME_BETWEEN_QUESTIONS / list.size()) {
		return;
	}
	const ContactPtr contact = list.back();
	list.pop_back();
	m_lastBootstrap = m_node->GetTime();
	LOG_DEBUG(LogCategory::KadMain,
	    CFormat("Trying to bootstrap Kad from %s, Distance: %s Version: %u, %u contacts left") %
	        contact->GetUDPDest().GetHashCodeText() %
	        Distance(contact->GetClientID(), m_node->prefs.GetClientID()).ToHexString() %
	        contact->GetVersion() % list.size());
	m_node->listener.Bootstrap(Receiver(*contact), contact->GetVersion());
	list.insert(list.begin(), contact); // datagrams get lost: ask again later
}

void CKademlia::Bootstrap(const CI2PAddress& contact)
{
	LOG_DEBUG(LogCategory::KadMain, "CKademlia::bootstrap");
	if (!IsRunning() || !contact.IsValid() || (IsConnected() && m_node->routing.GetNumContacts() > 0) ||
	    m_node->GetTime() - m_lastBootstrap <= BOOTSTRAP_INTERVAL) {
		return;
	}
	m_lastBootstrap = m_node->GetTime();
	m_node->listener.Bootstrap(contact, CContact::OWN_VERSION);
	m_node->listener.Bootstrap(contact, 0);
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

bool CKademlia::IsLost() const
{
	return IsRunning() && m_node->lastContact != 0 && !m_node->IsConnected();
}

CSearchManager& CKademlia::GetSearches()
{
	return m_node->searches;
}

bool CKademlia::MayPublish() const
{
	return IsRunning() && m_node->mayPublish;
}

uint32_t CKademlia::GetKademliaUsers() const
{
	return IsRunning() ? m_users : 0;
}

uint32_t CKademlia::GetKademliaFiles() const
{
	const uint64_t files =
	    uint64_t{GetKademliaUsers()} * std::max(m_network.own.filesPerUser, MIN_FILES_PER_USER);
	return static_cast<uint32_t>(std::min<uint64_t>(files, UINT32_MAX));
}

IndexCounts CKademlia::GetIndexCounts() const
{
	return IsRunning() ? m_node->index.GetCounts() : IndexCounts();
}

wxString CKademlia::ExportNodesText() const
{
	constexpr std::size_t MAX_CONTACTS = 200;
	if (!IsRunning()) {
		return {};
	}
	std::vector<ContactPtr> contacts = m_node->routing.GetBootstrapContacts(MAX_CONTACTS);
	if (m_network.own.datagramDest.IsValid()) {
		contacts.insert(contacts.begin(), m_node->GetSelf());
	}
	return Kademlia::ExportNodesText(contacts);
}

} // namespace Kademlia
