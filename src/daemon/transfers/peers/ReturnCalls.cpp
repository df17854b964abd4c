#include "daemon/transfers/peers/ReturnCalls.h"

#include <algorithm>
#include <ctime>
#include <ranges>
#include <string>

#include "daemon/net/Network.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/UploadQueue.h"
#include "libs/common/Format.h"
#include "libs/common/Number.h"
#include "libs/common/TextFile.h"
#include "libs/platform/ReplaceFile.h"

namespace {

constexpr std::size_t MOST_PEERS = 50;
/// Connections end one after another when the network is lost. It is unlikely that we look just then.
constexpr std::chrono::seconds LOOK_INTERVAL{30};
/// So long their routers look for us where we were. Later they find us by themselves.
constexpr std::chrono::minutes WORTH_A_CALL{10};
/// Some seconds pass until routers find who has just come. When a peer comes at the same moment and each
/// looks for the other one at once, both find the old place, and reach nobody there until their routers
/// forget it.
constexpr std::chrono::seconds TIME_TO_BE_FOUND{5};

wxString ToLine(const NamedSource& peer)
{
	return CFormat("%s %s %u") % peer.dest.GetText() % peer.userHash.Encode() % peer.connectOptions;
}

/// Its destination is not valid when the line is damaged.
NamedSource FromLine(const wxString& line)
{
	NamedSource peer;
	const wxString rest = line.AfterFirst(' ');
	if (peer.userHash.Decode(rest.BeforeFirst(' '))) {
		peer.dest = CI2PAddress::FromDestinationText(line.BeforeFirst(' ').utf8_string());
		peer.connectOptions = ReadNumber<uint8_t>(rest.AfterFirst(' ').utf8_string()).value_or(0);
	}
	return peer;
}

} // namespace

CReturnCalls::CReturnCalls(CTransfers& transfers)
    : m_transfers(transfers), m_file(transfers.configDir + "lastpeers.dat")
{
	if (!m_file.FileExists()) {
		return;
	}
	const std::chrono::seconds age(std::time(nullptr) - m_file.GetModificationTime());
	CTextFile file;
	if (age < WORTH_A_CALL && file.Open(m_file, CTextFile::read)) {
		m_knownAs = CI2PAddress::FromDestinationText(file.GetNextLine().utf8_string());
		for (const wxString& line : file.ReadLines(TextReadAll)) {
			m_peers.push_back({.place = FromLine(line)});
		}
		std::erase_if(m_peers, [](const Peer& peer) { return !peer.place.dest.IsValid(); });
	}
}

bool CReturnCalls::IsAmong(const std::vector<Peer>& peers, const CI2PAddress& dest)
{
	return std::ranges::any_of(peers, [&](const Peer& peer) { return peer.place.dest == dest; });
}

/// Under a new destination a call would help nobody, and tell them who had the old one.
void CReturnCalls::Start()
{
	if (m_knownAs != m_transfers.network.own.streamDest) {
		m_peers.clear();
	}
	m_toCall.clear();
	for (Peer& peer : m_peers) {
		m_toCall.push_back(peer.place);
		peer.lastSeen = m_transfers.Now(); // the call shows him a way that may end soon, too
	}
	m_firstCall = m_transfers.Now() + TIME_TO_BE_FOUND;
}

void CReturnCalls::Process(std::chrono::milliseconds now)
{
	if (!m_transfers.network.IsReady()) {
		return;
	}
	if (!m_toCall.empty()) {
		if (now >= m_firstCall) {
			CallNext();
		}
	} else if (now >= m_nextLook || HasNewPeer()) {
		m_nextLook = now + LOOK_INTERVAL;
		Remember(now);
	}
}

void CReturnCalls::CallNext()
{
	const NamedSource peer = m_toCall.front();
	m_toCall.erase(m_toCall.begin());
	m_transfers.clientlist->Call(peer);
}

void CReturnCalls::Remember()
{
	Remember(m_transfers.Now());
}

/// Somebody has got a slot since we last looked, or is one of the first whom we meet. We may be killed at any
/// moment.
bool CReturnCalls::HasNewPeer() const
{
	constexpr std::size_t FEW = 10;
	const auto isNew = [this](const CClientRef& client) {
		return !client->HasLowID() && !IsAmong(m_peers, client->GetConnectDest());
	};
	const auto isNewAndHere = [&](const CClientRef& client) {
		return client->IsConnected() && isNew(client);
	};
	const std::vector<CClientRef>& receivers = m_transfers.uploadqueue->GetUploadingList();
	return std::ranges::any_of(receivers | std::views::take(MOST_PEERS), isNew) ||
	       (m_peers.size() < FEW &&
	           std::ranges::any_of(
	               m_transfers.clientlist->GetClientMap() | std::views::values, isNewAndHere));
}

/// Those who get something or wait for it come first. All others may soon want a file of ours, too: whoever
/// has just got one, or has given us one.
void CReturnCalls::Remember(std::chrono::milliseconds now)
{
	std::vector<Peer> peers;
	const auto add = [&](const Peer& peer) {
		if (peers.size() < MOST_PEERS && !IsAmong(peers, peer.place.dest)) {
			peers.push_back(peer);
		}
	};
	const auto addPresent = [&](const CClientRef& client) {
		if (!client->HasLowID()) {
			add({.place = client->AsSource(), .lastSeen = now});
		}
	};
	const CUploadQueue& queue = *m_transfers.uploadqueue;
	std::ranges::for_each(queue.GetUploadingList(), addPresent);
	std::ranges::for_each(queue.GetWaitingList(), addPresent);
	for (const auto& [id, client] : m_transfers.clientlist->GetClientMap()) {
		if (client->IsConnected()) {
			addPresent(client);
		}
	}
	for (const Peer& earlier : m_peers) {
		if (now - earlier.lastSeen <= WORTH_A_CALL) {
			add(earlier);
		}
	}
	m_peers = std::move(peers);
	if (!m_peers.empty()) {
		if (const CI2PAddress& own = m_transfers.network.own.streamDest; own.IsValid()) {
			m_knownAs = own; // else the network is down, and they wait for us there
		}
		Save();
	}
}

/// Its time tells the next run when we were last in the network.
void CReturnCalls::Save()
{
	std::string lines = m_knownAs.GetDestinationText() + "\n";
	for (const Peer& peer : m_peers) {
		lines += ToLine(peer.place).utf8_string() + "\n";
	}
	(void)m_saver.Save([file = m_file.GetNative(), lines] {
		// whole or not at all: the next run may begin after a kill
		return !platform::ReplaceShortLivedFile(file, lines);
	});
}
