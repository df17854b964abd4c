#include "kademlia/kademlia/Bootstrap.h"

#include <algorithm>
#include <iterator>

#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/Node.h"
#include "kademlia/routing/NodesFile.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace Kademlia {

namespace {

constexpr uint32_t INTERVAL = 60;
constexpr uint32_t FIRST_ROUND_INTERVAL = 2; ///< while nobody is asked for the second time
constexpr uint32_t INTERVAL_WHILE_CONNECTED = 10 * 60;
constexpr std::size_t ENOUGH_ANSWERS = 3;
constexpr std::size_t MAX_LIST = 50;
constexpr std::size_t MAX_NAMED = 10;

} // namespace

void CBootstrap::Begin(FirstContacts first)
{
	if (first.isForBootstrap) {
		const CUInt128& ownId = m_node.prefs.GetClientID();
		std::ranges::sort(first.contacts, {},
		    [&ownId](const ContactPtr& contact) { return Distance(contact->GetClientID(), ownId); });
	}
	first.contacts.resize(std::min(first.contacts.size(), MAX_LIST));
	m_list.assign(first.contacts.rbegin(), first.contacts.rend());
	std::ranges::for_each(first.named, [this](const CI2PAddress& peer) { KeepAsking(peer); });
}

void CBootstrap::Process()
{
	AskNextOfList();
	AskNamed();
}

bool CBootstrap::HasFoundSomebody() const
{
	return m_node.IsConnected() && m_node.routing.GetNumContacts() > 0;
}

void CBootstrap::AskNextOfList()
{
	// Who has found us first may show us only his friends.
	const bool isEnough = m_listAnswers >= ENOUGH_ANSWERS || m_listAsked >= m_list.size() + m_listAnswers;
	if (HasFoundSomebody() && isEnough) {
		m_list.clear(); // it has done its work
	}
	const uint32_t interval = m_listAsked < m_list.size() ? FIRST_ROUND_INTERVAL : INTERVAL;
	if (m_list.empty() || m_node.GetTime() - m_listLastAsked < interval) {
		return;
	}
	std::ranges::rotate(m_list, std::prev(m_list.end()));
	const ContactPtr contact = m_list.front();
	++m_listAsked;
	m_listLastAsked = m_node.GetTime();
	LOG_DEBUG(LogCategory::KadMain,
	    CFormat("Trying to bootstrap Kad from %s, Distance: %s Version: %u, %u contacts left") %
	        contact->GetUDPDest().GetHashCodeText() %
	        Distance(contact->GetClientID(), m_node.prefs.GetClientID()).ToHexString() %
	        contact->GetVersion() % (m_list.size() - std::min(m_listAsked, m_list.size())));
	if (m_node.routing.GetContact(contact->GetUDPDest())) {
		m_node.listener.Ping(*contact); // he knows us, and answers this more often
	} else {
		m_node.listener.Bootstrap(Receiver(*contact), contact->GetVersion());
	}
}

void CBootstrap::AskPeer(const CI2PAddress& peer)
{
	if (!peer.IsValid() || (HasFoundSomebody() && m_node.routing.GetContact(peer))) {
		return;
	}
	uint32_t interval = peer == m_lastPeer ? INTERVAL : FIRST_ROUND_INTERVAL;
	if (HasFoundSomebody()) { // the more have shown us others, the less we miss
		interval = std::min(m_peersAsked * INTERVAL, INTERVAL_WHILE_CONNECTED);
	}
	if (m_node.GetTime() - m_lastPeerAsked < interval) {
		return;
	}
	++m_peersAsked;
	m_lastPeer = peer;
	m_lastPeerAsked = m_node.GetTime();
	m_node.listener.Bootstrap(peer, CContact::OWN_VERSION);
	m_node.listener.Bootstrap(peer, 0);
}

void CBootstrap::KeepAsking(const CI2PAddress& peer)
{
	std::erase(m_named, peer);
	m_named.push_back(peer);
	if (m_named.size() > MAX_NAMED) {
		m_named.erase(m_named.begin());
	}
	m_nextQuestion = 0;
	m_isTurnOfOldProtocol = false;
}

/// Nobody knows yet which protocol they speak. Both at once are all that a node takes in a minute: who starts
/// again and again would be heard by nobody for long.
void CBootstrap::AskNamed()
{
	if (m_named.empty() || m_node.GetTime() < m_nextQuestion) {
		return;
	}
	m_nextQuestion = m_node.GetTime() + (HasFoundSomebody() ? INTERVAL_WHILE_CONNECTED : INTERVAL);
	const uint8_t version = m_isTurnOfOldProtocol ? 0 : CContact::OWN_VERSION;
	m_isTurnOfOldProtocol = !m_isTurnOfOldProtocol;
	for (const CI2PAddress& peer : m_named) {
		m_node.listener.Bootstrap(peer, version);
	}
}

void CBootstrap::OnHeard(const CI2PAddress& sender, uint8_t opcode)
{
	m_listAnswers += std::erase_if(
	    m_list, [&sender](const ContactPtr& contact) { return contact->GetUDPDest() == sender; });
	if (opcode == KADEMLIA2_BOOTSTRAP_RES || opcode == KADEMLIA_BOOTSTRAP_RES_DEPRECATED) {
		std::erase(m_named, sender);
	}
}

bool CBootstrap::IsOnList(const CUInt128& id) const
{
	return std::ranges::find(m_list, id, &CContact::GetClientID) != m_list.end();
}

} // namespace Kademlia
