#include "kademlia/kademlia/Kademlia.h"

#include <algorithm>
#include <functional>

#include <wx/intl.h>

#include "daemon/net/Network.h"
#include "daemon/net/ReceivedDatagram.h"
#include "data/ProtocolNumbers.h"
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
constexpr uint32_t BOOTSTRAP_INTERVAL = 60;
constexpr uint32_t FIRST_ROUND_INTERVAL = 2;
constexpr uint32_t INTERVAL_WHILE_CONNECTED = 10 * 60;
constexpr unsigned ENOUGH_ANSWERS = 3;
constexpr std::size_t MAX_BOOTSTRAP_LIST = 50;
constexpr std::size_t MAX_NAMED = 10;
constexpr std::size_t MAX_CONTACTS = 200; ///< that are named at once
constexpr uint32_t FIRST_SAVE = 5 * 60;
constexpr uint32_t SAVE_INTERVAL = 30 * 60;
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
	const bool canBeReached = network.own.datagramDest.IsValid(); // not while the I2P router is away
	return canBeReached && lastContact != 0 && GetTime() - lastContact < TIME_CONNECTED;
}

bool Node::IsSilent() const
{
	return lastContact != 0 && GetTime() - lastContact > SILENCE;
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

	FirstContacts first = m_node->nodesFile.ReadFile(m_node->routing, m_node->GetTime());
	if (first.isForBootstrap) {
		std::ranges::sort(first.contacts, {},
		    [&ownId](const ContactPtr& contact) { return Distance(contact->GetClientID(), ownId); });
	}
	first.contacts.resize(std::min(first.contacts.size(), MAX_BOOTSTRAP_LIST));
	m_node->bootstrapList.assign(first.contacts.rbegin(), first.contacts.rend());
	for (const CI2PAddress& dest : first.named) {
		AddNamed(dest);
	}

	m_nextSelfLookup = m_node->GetTime();
	m_selfLookupPause = FIRST_SELF_LOOKUP_PAUSE;
	m_statusUpdate = m_node->GetTime();
	m_nextSave = m_node->GetTime() + FIRST_SAVE;
	m_lastBootstrap = 0;
	m_bootstraps = 0;
	m_lastPeerAsked = 0;
	m_peersAsked = 0;
	m_nextQuestion = 0;
}

void CKademlia::Stop()
{
	if (!IsRunning()) {
		return;
	}
	LOG_DEBUG(LogCategory::KadMain, "Stopping Kademlia");
	m_node->searches.StopAllSearches();
	SaveContacts(false);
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
	if (m_network.own.datagramDest.IsValid()) { // while the I2P router is away nobody can answer
		node.listener.RepeatRequests();
		TendContacts(node, now);
		BootstrapFromList();
		AskNamed();
	}
	node.searches.JumpStart();
	if (m_statusUpdate <= now) {
		m_statusUpdate = now + STATUS_INTERVAL;
		node.index.Clean(now);
	}
	if (m_nextSave <= now) { // a program can end without warning
		m_nextSave = now + SAVE_INTERVAL;
		SaveContacts(true);
	}
}

void CKademlia::TendContacts(Node& node, uint32_t now)
{
	const CUInt128& ownId = node.prefs.GetClientID();
	const bool isAnswered = node.lastContact != 0 && !node.IsSilent();
	if (m_nextSelfLookup <= now && isAnswered && node.routing.HasVerifiedContact()) {
		node.searches.FindNode(ownId, true);
		node.searches.FindNode(GetRandomUint128(), true); // tells how large the network is
		m_nextSelfLookup = now + m_selfLookupPause;
		m_selfLookupPause =
		    std::min(node.mayPublish ? 2 * m_selfLookupPause : m_selfLookupPause, SELF_LOOKUP_INTERVAL);
	}
	const bool mayLookAround = node.IsSilent() && node.searches.GetCount(SearchType::Node) == 0;
	const CRoutingTable::DueWork due = node.routing.Process(now, node.lastContact, mayLookAround);
	for (const ContactPtr& contact : due.toPing) {
		node.listener.Ping(*contact);
	}
	if (due.toLookUp) {
		node.searches.FindNode(*due.toLookUp, false);
	}
}

void CKademlia::SaveContacts(bool isQuiet)
{
	const bool isSelfWritten = CPreferences::WriteMyselfToNodesDat && m_network.own.datagramDest.IsValid();
	const ContactPtr self = isSelfWritten ? m_node->GetSelf() : nullptr;
	m_node->nodesFile.WriteFile(m_node->routing, self.get(), m_named, isQuiet);
}

void CKademlia::BootstrapFromList()
{
	std::vector<ContactPtr>& list = m_node->bootstrapList;
	// Who has found us first may show us only his friends.
	const bool isEnough =
	    m_node->bootstrapAnswers >= ENOUGH_ANSWERS || m_bootstraps >= list.size() + m_node->bootstrapAnswers;
	if (HasFoundSomebody() && isEnough) {
		list.clear(); // it has done its work
	}
	const uint32_t interval = m_bootstraps < list.size() ? FIRST_ROUND_INTERVAL : BOOTSTRAP_INTERVAL;
	if (list.empty() || m_node->GetTime() - m_lastBootstrap < interval) {
		return;
	}
	std::ranges::rotate(list, std::prev(list.end()));
	const ContactPtr contact = list.front();
	++m_bootstraps;
	m_lastBootstrap = m_node->GetTime();
	LOG_DEBUG(LogCategory::KadMain,
	    CFormat("Trying to bootstrap Kad from %s, Distance: %s Version: %u, %u contacts left") %
	        contact->GetUDPDest().GetHashCodeText() %
	        Distance(contact->GetClientID(), m_node->prefs.GetClientID()).ToHexString() %
	        contact->GetVersion() % (list.size() - std::min(m_bootstraps, list.size())));
	if (m_node->routing.GetContact(contact->GetUDPDest())) {
		m_node->listener.Ping(*contact); // he knows us, and answers this more often
	} else {
		m_node->listener.Bootstrap(Receiver(*contact), contact->GetVersion());
	}
}

bool CKademlia::HasFoundSomebody() const
{
	return m_node->IsConnected() && m_node->routing.GetNumContacts() > 0;
}

void CKademlia::Bootstrap(const CI2PAddress& contact)
{
	LOG_DEBUG(LogCategory::KadMain, "CKademlia::bootstrap");
	if (!IsRunning() || !contact.IsValid() || (HasFoundSomebody() && m_node->routing.GetContact(contact))) {
		return;
	}
	uint32_t interval = contact == m_peerAsked ? BOOTSTRAP_INTERVAL : FIRST_ROUND_INTERVAL;
	if (HasFoundSomebody()) { // the more have shown us others, the less we miss
		interval = std::min(m_peersAsked * BOOTSTRAP_INTERVAL, INTERVAL_WHILE_CONNECTED);
	}
	if (m_node->GetTime() - m_lastPeerAsked < interval) {
		return;
	}
	++m_peersAsked;
	m_peerAsked = contact;
	m_lastPeerAsked = m_node->GetTime();
	AskForContacts(contact);
}

void CKademlia::AskForContacts(const CI2PAddress& dest)
{
	m_node->listener.Bootstrap(dest, CContact::OWN_VERSION);
	m_node->listener.Bootstrap(dest, 0);
}

void CKademlia::KeepAsking(const CI2PAddress& contact)
{
	if (!contact.IsValid() || contact == m_network.own.datagramDest) {
		return;
	}
	AddNamed(contact);
	m_nextQuestion = 0;
	if (IsRunning()) {
		SaveContacts(true);
	}
}

void CKademlia::AddNamed(const CI2PAddress& contact)
{
	std::erase(m_named, contact);
	m_named.push_back(contact);
	if (m_named.size() > MAX_NAMED) {
		m_named.erase(m_named.begin());
	}
}

void CKademlia::AskNamed()
{
	if (m_named.empty() || m_node->GetTime() < m_nextQuestion) {
		return;
	}
	m_nextQuestion = m_node->GetTime() + (HasFoundSomebody() ? INTERVAL_WHILE_CONNECTED : BOOTSTRAP_INTERVAL);
	std::ranges::for_each(m_named, std::bind_front(&CKademlia::AskForContacts, this));
}

void CKademlia::ProcessPacket(const ReceivedDatagram& datagram)
{
	if (!IsRunning()) {
		return;
	}
	m_node->listener.ProcessPacket(datagram);
	const uint8_t opcode = datagram.bytes.size() > 1 ? datagram.bytes[1] : 0;
	if (opcode == KADEMLIA2_BOOTSTRAP_RES || opcode == KADEMLIA_BOOTSTRAP_RES_DEPRECATED) {
		std::erase(m_named, datagram.sender);
	}
}

bool CKademlia::IsConnected() const
{
	return IsRunning() && m_node->IsConnected();
}

bool CKademlia::IsLost() const
{
	const bool canBeReached = m_network.own.datagramDest.IsValid();
	return IsRunning() && canBeReached && m_node->lastContact != 0 && !m_node->IsConnected();
}

CSearchManager& CKademlia::GetSearches()
{
	return m_node->searches;
}

void CKademlia::WarnIfAlone() const
{
	if (IsRunning() && m_node->bootstrapList.empty() && m_named.empty() &&
	    m_node->routing.GetNumContacts() == 0) {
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
	return Kademlia::ExportNodesText(contacts);
}

} // namespace Kademlia
