// What others store in our index, and what they say to what we have stored in theirs.

#include <algorithm>
#include <optional>

#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/Node.h"
#include "kademlia/net/KademliaUDPListener.h"
#include "libs/common/Format.h"

namespace Kademlia {

namespace {

constexpr uint16_t MAX_ENTRIES = 150; ///< in one datagram; nobody sends more
constexpr std::size_t MAX_KAD1_NOTE_TAGS = 5;
constexpr uint8_t WANTS_ACK = 1;

/// Takes all tags of that name out of the list and returns the first one that is good.
template <typename Condition>
std::optional<CTag> TakeTag(TagList& tags, uint8_t name, Condition isGood)
{
	std::optional<CTag> taken;
	std::erase_if(tags, [&](const CTag& tag) {
		if (tag.GetNameId() == name && !taken && isGood(tag)) {
			taken = tag;
		}
		return tag.GetNameId() == name;
	});
	return taken;
}

bool HasDestination(const CTag& tag)
{
	return tag.GetType() == TAGTYPE_ADDRESS && tag.GetAddress().IsValid();
}

} // namespace

void CKademliaUDPListener::SendPublishAnswer(
    const CUInt128& key, std::initializer_list<uint32_t> counts, uint8_t load, const Sender& to, bool isKad2)
{
	CMemFile out;
	out.WriteUInt128(key);
	for (const uint32_t count : counts) {
		out.WriteUInt32(count);
	}
	out.WriteUInt8(load);
	SendPacket(out, isKad2 ? KADEMLIA2_PUBLISH_RES : KADEMLIA_PUBLISH_RES,
	    isKad2 ? Receiver(to.dest, to.key) : Receiver(to.dest));
}

/// However many files or sources come in one request, one answer says all: a datagram for each would be a
/// multiple of what has come in.
void CKademliaUDPListener::ProcessPublishRequest(CMemFile& in, const Sender& from)
{
	RequireSize(in, 37, "ProcessPublishRequest");
	const CUInt128 key = in.ReadUInt128();
	std::optional<uint8_t> load;
	StoreAnswer sources;
	for (uint16_t count = std::min(in.ReadUInt16(), MAX_ENTRIES); count > 0; --count) {
		const CUInt128 source = in.ReadUInt128();
		TagList tags(in, true);
		if (tags.Find(TAG_SOURCETYPE).IsValid()) {
			sources = AddSource(key, source, std::move(tags), from);
		} else {
			load = AddKeyword(key, source, std::move(tags), from).load;
		}
	}
	if (load) {
		SendPublishAnswer(key, {}, *load, from, false);
	}
	AnswerSource(key, sources, from, false);
}

void CKademliaUDPListener::Process2PublishKeyRequest(CMemFile& in, const Sender& from)
{
	const CUInt128 keyword = in.ReadUInt128();
	uint8_t load = 0;
	for (uint16_t count = std::min(in.ReadUInt16(), MAX_ENTRIES); count > 0; --count) {
		const CUInt128 file = in.ReadUInt128();
		load = AddKeyword(keyword, file, TagList(in, true), from).load;
	}
	SendPublishAnswer(keyword, {}, load, from, true);
}

StoreAnswer CKademliaUDPListener::AddKeyword(
    const CUInt128& keyword, const CUInt128& file, TagList tags, const Sender& from)
{
	CEntry entry;
	entry.m_udpdest = from.dest;
	entry.m_sourceID = file;
	entry.m_lifetime = m_node.GetTime() + CIndexed::KEYWORD_LIFETIME;
	entry.TakeTags(std::move(tags));
	return m_node.index.AddKeyword(keyword, std::move(entry), m_node.GetTime());
}

void CKademliaUDPListener::Process2PublishSourceRequest(CMemFile& in, const Sender& from)
{
	const CUInt128 file = in.ReadUInt128();
	const CUInt128 source = in.ReadUInt128();
	AnswerSource(file, AddSource(file, source, TagList(in, true), from), from, true);
}

StoreAnswer CKademliaUDPListener::AddSource(
    const CUInt128& file, const CUInt128& source, TagList tags, const Sender& from)
{
	const auto type = TakeTag(tags, TAG_SOURCETYPE, [](const CTag& tag) { return tag.IsInt(); });
	const auto streamDest = TakeTag(tags, TAG_SOURCEDEST, HasDestination);
	(void)TakeTag(tags, TAG_SOURCEUDEST, HasDestination); // everybody speaks for himself
	if (!type || !streamDest) {
		return {};
	}
	CEntry entry;
	entry.m_sourceID = source;
	entry.m_lifetime = m_node.GetTime() + CIndexed::SOURCE_LIFETIME;
	entry.m_udpdest = from.dest;
	entry.m_tcpdest = streamDest->GetAddress();
	tags.push_back(*type);
	tags.push_back(*streamDest);
	tags.push_back(CTagAddress(TAG_SOURCEUDEST, from.dest));
	entry.TakeTags(std::move(tags));
	return m_node.index.AddSources(file, std::move(entry), m_node.GetTime());
}

void CKademliaUDPListener::AnswerSource(
    const CUInt128& file, const StoreAnswer& answer, const Sender& to, bool isKad2)
{
	if (answer.isStored) {
		const CIndexed& index = m_node.index;
		SendPublishAnswer(file, {index.GetSourceCount(file), index.CountFlaggedSourceEntries(file)},
		    answer.load, to, isKad2);
	}
}

void CKademliaUDPListener::ProcessPublishNotesRequest(CMemFile& in, const Sender& from)
{
	RequireSize(in, 37, "ProcessPublishNotesRequest");
	AddNote(in, from, false);
}

void CKademliaUDPListener::Process2PublishNotesRequest(CMemFile& in, const Sender& from)
{
	AddNote(in, from, true);
}

void CKademliaUDPListener::AddNote(CMemFile& in, const Sender& from, bool isKad2)
{
	const CUInt128 file = in.ReadUInt128();
	CEntry entry;
	entry.m_sourceID = in.ReadUInt128();
	entry.m_lifetime = m_node.GetTime() + CIndexed::NOTE_LIFETIME;
	entry.m_udpdest = from.dest;
	TagList tags(in, true);
	if (!isKad2 && (tags.empty() || tags.size() > MAX_KAD1_NOTE_TAGS)) {
		throw CInvalidPacket("CKademliaUDPListener::processPublishNotesRequest: entry->GetTagCount() == 0 || "
		                     "entry->GetTagCount() > 5");
	}
	entry.TakeTags(std::move(tags));
	const StoreAnswer answer = m_node.index.AddNotes(file, std::move(entry));
	if (answer.isStored) {
		SendPublishAnswer(file, {}, answer.load, from, isKad2);
	}
}

void CKademliaUDPListener::ProcessPublishResponse(CMemFile& in, const Sender& from)
{
	RequireSize(in, 16, "ProcessPublishResponse");
	RequireRequest(
	    from, {KADEMLIA_PUBLISH_NOTES_REQ_DEPRECATED, KADEMLIA_PUBLISH_REQ}, in, "ProcessPublishResponse");
	m_node.searches.processPublishResults(in, from.dest);
}

void CKademliaUDPListener::Process2PublishResponse(CMemFile& in, const Sender& from)
{
	RequireRequest(from,
	    {KADEMLIA2_PUBLISH_KEY_REQ, KADEMLIA2_PUBLISH_SOURCE_REQ, KADEMLIA2_PUBLISH_NOTES_REQ}, in,
	    "Process2PublishResponse");
	m_node.searches.processPublishResults(in, from.dest);
	if (in.GetAvailable() > 0 && (in.ReadUInt8() & WANTS_ACK) != 0 && !from.key.IsEmpty()) {
		SendNullPacket(KADEMLIA2_PUBLISH_RES_ACK, {from.dest, from.key});
	}
}

} // namespace Kademlia
