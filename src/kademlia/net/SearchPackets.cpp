// What others look for in our index, and what they have found for us in theirs.

#include <algorithm>

#include "daemon/net/Accounts.h"
#include "daemon/net/Network.h"
#include "data/Packet.h"
#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/Node.h"
#include "kademlia/net/KademliaUDPListener.h"
#include "kademlia/net/SearchTerm.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/Clock.h"

namespace Kademlia {

namespace {

// The top bit of the same number is HAS_CONDITION, so 0x8005 means that a condition follows and
// that the answer starts at result 5.
constexpr uint16_t START_MASK = 0x7FFF; ///< how many results the asker has already
constexpr std::chrono::microseconds LONGEST_SEARCH{50'000};
constexpr std::size_t MAX_ANSWER = 300'000; ///< bytes

} // namespace

void CKademliaUDPListener::ProcessSearchRequest(CMemFile& in, const Sender& from)
{
	// 16 bytes of key and one byte that says whether a type follows.
	RequireSize(in, 17, "ProcessSearchRequest");
	const CUInt128 key = in.ReadUInt128();
	const bool hasType = in.ReadUInt8() != 0;
	// With the flag set and nothing behind it, the key is that of a file whose sources are wanted.
	// With more bytes it is a keyword and these are its condition.
	if (hasType && in.GetAvailable() == 0) {
		return SendSearchResults(key, m_node.index.GetSourceResults(key, 0, 0), from, false);
	}
	const auto condition = hasType ? CreateSearchExpressionTree(in) : nullptr;
	SendSearchResults(key, FindFiles(key, condition.get(), 0, from), from, false);
}

void CKademliaUDPListener::Process2SearchKeyRequest(CMemFile& in, const Sender& from)
{
	const CUInt128 key = in.ReadUInt128();
	const uint16_t start = in.ReadUInt16();
	const auto condition = (start & HAS_CONDITION) != 0 ? CreateSearchExpressionTree(in) : nullptr;
	SendSearchResults(key, FindFiles(key, condition.get(), start & START_MASK, from), from, true);
}

CIndexed::Results CKademliaUDPListener::FindFiles(
    const CUInt128& keyword, const SSearchTerm* condition, std::size_t start, const Sender& asker) const
{
	const bool isOwn = asker.dest == m_node.network.own.datagramDest;
	// The end is a point on the clock of ThreadTime, and the function below must read that same
	// clock. Strangers get what their account allows, up to LONGEST_SEARCH; our own destination
	// gets all of it.
	const auto end =
	    platform::ThreadTime() +
	    (isOwn ? LONGEST_SEARCH
	           : std::min(LONGEST_SEARCH, m_node.network.accounts->GetMaxWork(platform::MonotonicNow())));
	return m_node.index.GetKeywordResults(
	    keyword, condition, start, [end] { return platform::ThreadTime() < end; });
}

void CKademliaUDPListener::Process2SearchSourceRequest(CMemFile& in, const Sender& from)
{
	const CUInt128 file = in.ReadUInt128();
	// Read in a statement of its own, because the number after it is read inside the call. The top
	// bit is dropped: no condition follows here.
	const uint16_t start = in.ReadUInt16() & START_MASK;
	SendSearchResults(file, m_node.index.GetSourceResults(file, start, in.ReadUInt64()), from, true);
}

void CKademliaUDPListener::ProcessSearchNotesRequest(CMemFile& in, const Sender& from)
{
	// The second 16 bytes must be there, but only the first 16 are used.
	RequireSize(in, 32, "ProcessSearchNotesRequest");
	const CUInt128 file = in.ReadUInt128();
	SendSearchResults(file, m_node.index.GetNoteResults(file, 0), from, false);
}

void CKademliaUDPListener::Process2SearchNotesRequest(CMemFile& in, const Sender& from)
{
	const CUInt128 file = in.ReadUInt128();
	SendSearchResults(file, m_node.index.GetNoteResults(file, in.ReadUInt64()), from, true);
}

void CKademliaUDPListener::SendSearchResults(
    const CUInt128& key, const CIndexed::Results& results, const Sender& to, bool isKad2)
{
	// The older protocol gets no packet for an empty result, the newer one gets a packet with
	// count 0.
	if (results.empty() && !isKad2) {
		return;
	}
	// Where the count stands: after our id and the key, 16 + 16, or after the key alone.
	const std::size_t countAt = isKad2 ? 32 : 16;
	const bool isOwn = to.dest == m_node.network.own.datagramDest;
	const std::size_t limit =
	    isOwn ? MAX_ANSWER
	          : std::min(MAX_ANSWER, m_node.network.accounts->GetMaxAnswer(platform::MonotonicNow()));
	std::size_t sent = 0;
	auto next = results.begin();
	do { // each datagram takes as many as fit
		CMemFile out(CPacket::GetMaxUDPDataSize());
		if (isKad2) {
			out.WriteUInt128(m_node.prefs.GetClientID());
		}
		out.WriteUInt128(key);
		// Holds the place of the count, which is known only when the datagram is full.
		out.WriteUInt16(0);
		uint16_t count = 0;
		for (; next != results.end(); ++next, ++count) {
			// Whether an entry fits shows only after it is written, so this is the length to cut
			// back to.
			const auto end = static_cast<uint32_t>(out.GetLength());
			out.WriteUInt128((*next)->m_sourceID);
			(*next)->WriteTagList(out);
			if (out.GetLength() > CPacket::GetMaxUDPDataSize()) {
				out.SetLength(end);
				// An entry that is too long even alone must be passed over, or the outer loop
				// would come back to it forever. If others stand before it, it stays next and
				// opens the following datagram.
				next += count == 0 ? 1 : 0; // it would never fit
				break;
			}
		}
		out.Seek(static_cast<int64_t>(countAt));
		out.WriteUInt16(count);
		// The limit is looked at after each datagram, so the first goes out whatever the limit is,
		// and the last may exceed it.
		sent += out.GetLength();
		if (isKad2) {
			SendPacket(out, KADEMLIA2_SEARCH_RES, {to.dest, to.key});
		} else {
			SendPacket(out, KADEMLIA_SEARCH_RES, to.dest);
		}
	} while (next != results.end() && sent < limit);
}

void CKademliaUDPListener::ProcessSearchResponse(CMemFile& in, const Sender& from)
{
	RequireSize(in, 18, "ProcessSearchResponse");
	m_node.searches.processSearchResultList(in, from.dest);
}

void CKademliaUDPListener::Process2SearchResponse(CMemFile& in, const Sender& from)
{
	(void)in.ReadUInt128(); // of the node that answers
	// Without that id the rest is laid out as in the older answer, so one function reads both.
	m_node.searches.processSearchResultList(in, from.dest);
}

} // namespace Kademlia
