#pragma once

#include <cstdint>
#include <vector>

#include "kademlia/routing/Contact.h"

namespace Kademlia {

struct FirstContacts;
struct Node;

/// Asks others for nodes while we know too few: those on a list, peers who may be nodes, and whom the user
/// has named. Times are seconds since 1970.
class CBootstrap {
public:
	explicit CBootstrap(Node& node) : m_node(node) {}
	CBootstrap(const CBootstrap&) = delete;
	CBootstrap& operator=(const CBootstrap&) = delete;

	/// What the nodes file had for us.
	void Begin(FirstContacts first);
	/// Once a second.
	void Process();
	/// Does little while we are connected, or when many come.
	void AskPeer(const CI2PAddress& peer);
	/// The user has named him: he is asked until he answers.
	void KeepAsking(const CI2PAddress& peer);
	/// Somebody has sent something that made sense.
	void OnHeard(const CI2PAddress& sender, uint8_t opcode);

	[[nodiscard]] bool IsOnList(const CUInt128& id) const;
	[[nodiscard]] const std::vector<CI2PAddress>& GetNamed() const { return m_named; }
	/// Neither of the list nor of those whom the user has named.
	[[nodiscard]] bool HasNobodyLeft() const { return m_list.empty() && m_named.empty(); }

private:
	[[nodiscard]] bool HasFoundSomebody() const;
	void AskNextOfList();
	void AskNamed();

	Node& m_node;

	std::vector<ContactPtr> m_list; ///< the next one last; who has answered doesn't stand there any more
	std::size_t m_listAsked = 0;
	std::size_t m_listAnswers = 0;
	uint32_t m_listLastAsked = 0;

	CI2PAddress m_lastPeer;
	uint32_t m_lastPeerAsked = 0;
	uint32_t m_peersAsked = 0;

	std::vector<CI2PAddress> m_named; ///< by the user
	uint32_t m_nextQuestion = 0;      ///< to them
	bool m_isTurnOfOldProtocol = false;
};

} // namespace Kademlia
