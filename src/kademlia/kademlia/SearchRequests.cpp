// What a search asks of the nodes near to its target, or gives them to keep.

#include <algorithm>

#include "daemon/files/KnownFile.h"
#include "daemon/files/SourceExchange.h"
#include "daemon/net/Network.h"
#include "data/FileTypes.h"
#include "data/Keywords.h"
#include "data/MemFile.h"
#include "data/Packet.h"
#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/Node.h"
#include "kademlia/kademlia/Search.h"
#include "kademlia/net/SearchTerm.h"
#include "prefs/Obfuscation.h"

namespace Kademlia {

namespace {

// A contact below this version gets the older opcode and the older layout; the two are always
// chosen together from isNew.
constexpr uint8_t VERSION_OF_SEARCHES = 3; ///< from here on a contact takes the newer requests
// Publishing a source needs one version more: a contact of version 3 is searched with the newer
// requests, yet PublishSource still sends it the older one.
constexpr uint8_t VERSION_OF_SOURCES = 4;
// Files that one contact is given for a keyword, however many packets they fill.
constexpr std::size_t MAX_FILES = 150;
// ProcessResultFile takes this type as a source that can be called.
constexpr uint64_t SOURCE_WITH_STREAM = 1;

// Keeps the counts plausible: at least one source, and no more complete copies than sources. A
// whole file with no reports goes out as 1 of 1, a part file as 0 of 1, and a claim of 9 complete
// copies among 5 sources becomes 5 of 5.
TagList GetTagsForKeyword(const CKnownFile& file)
{
	const uint16_t ownCopies = file.IsPartFile() ? 0 : 1; // others may not have told yet how many there are
	const uint16_t sources = std::max(file.GetTotalSources(), uint16_t{1});
	const uint16_t copies = std::max(file.GetCompleteSources(), ownCopies); // downloaders may say anything
	TagList tags{CTagString(TAG_FILENAME, GetPublicName(file.GetFileName())),
	    CTagInt64(TAG_FILESIZE, file.GetFileSize()),
	    CTagInt64(TAG_COMPLETE_SOURCES, std::min(copies, sources)), CTagInt64(TAG_SOURCES, sources)};
	const wxString type = GetFileTypeSearchTerm(GetFileType(file.GetFileName()));
	if (!type.empty()) {
		tags.push_back(CTagString(TAG_FILETYPE, type));
	}
	return tags;
}

} // namespace

// Null stands both for a search without a user and for a file that the user no longer has.
CKnownFile* CSearch::FindFile() const
{
	return m_user != nullptr ? m_user->FindFile(ToHash(m_target)) : nullptr;
}

// Keyword searches and keyword publishing branch off before FindFile, since no single file stands
// behind their target and a null there would stop them.
void CSearch::SendRequestTo(Candidate& candidate)
{
	candidate.gotRequest = true;
	// The allowance holds for all that this contact sends, not for one packet:
	// processSearchResultList counts it down.
	candidate.resultsLeft =
	    m_type == SearchType::File ? CIndexed::MAX_NAMED_SOURCES : CIndexed::MAX_FOUND_FILES;
	const CContact& contact = *candidate.contact;
	if (m_type == SearchType::Keyword) {
		return SendKeywordSearch(contact);
	}
	if (m_type == SearchType::StoreKeyword) {
		return PublishKeywords(contact);
	}
	const CKnownFile* const file = FindFile();
	if (file == nullptr) {
		// Size and tags come from the file, so without it nothing can be written. The candidate
		// stays marked as asked, and the flag lets the search end.
		m_stopping = true;
		return;
	}
	switch (m_type) {
	case SearchType::File:
		return SendSourceSearch(contact, *file);
	case SearchType::Notes:
		return SendNotesSearch(contact, *file);
	case SearchType::StoreFile:
		return PublishSource(contact, *file);
	case SearchType::StoreNotes:
		return PublishNotes(contact, *file);
	default:
		break; // look-ups end with the way
	}
}

void CSearch::SendKeywordSearch(const CContact& contact)
{
	const bool isNew = contact.GetVersion() >= VERSION_OF_SEARCHES;
	const bool hasCondition = !m_search_terms_data.empty();
	CMemFile out;
	out.WriteUInt128(m_target);
	if (isNew) {
		out.WriteUInt16(hasCondition ? HAS_CONDITION : 0);
	} else {
		out.WriteUInt8(hasCondition ? 1 : 0);
	}
	// The terms follow the flag as they are. Without a condition this adds nothing, and the
	// payload is 18 bytes for newer contacts or 17 for older ones.
	out.WriteBytes(m_search_terms_data);
	Send(out, isNew ? KADEMLIA2_SEARCH_KEY_REQ : KADEMLIA_SEARCH_REQ, contact);
}

void CSearch::SendSourceSearch(const CContact& contact, const CKnownFile& file)
{
	const bool isNew = contact.GetVersion() >= VERSION_OF_SEARCHES;
	CMemFile out;
	out.WriteUInt128(m_target);
	if (isNew) {
		out.WriteUInt16(0);
		out.WriteUInt64(file.GetFileSize());
	} else {
		// The older request shares its opcode with the keyword search. The byte is 1 as if there
		// were a condition, but no terms follow it.
		out.WriteUInt8(1);
	}
	Send(out, isNew ? KADEMLIA2_SEARCH_SOURCE_REQ : KADEMLIA_SEARCH_REQ, contact);
}

void CSearch::SendNotesSearch(const CContact& contact, const CKnownFile& file)
{
	const bool isNew = contact.GetVersion() >= VERSION_OF_SEARCHES;
	CMemFile out;
	out.WriteUInt128(m_target);
	if (isNew) {
		out.WriteUInt64(file.GetFileSize());
	} else {
		// Older contacts get our own id in the place where newer ones get the file's size.
		out.WriteUInt128(m_node.prefs.GetClientID());
	}
	Send(out, isNew ? KADEMLIA2_SEARCH_NOTES_REQ : KADEMLIA_SEARCH_NOTES_REQ, contact);
}

void CSearch::PublishSource(const CContact& contact, const CKnownFile& file)
{
	const OwnNode& own = m_node.network.own;
	const bool isNew = contact.GetVersion() >= VERSION_OF_SOURCES;
	CMemFile out;
	out.WriteUInt128(m_target);
	// The older request names the number of its entries; the newer one holds a single entry and
	// has no count.
	if (!isNew) {
		out.WriteUInt16(1); // one entry
	}
	// The id of the entry is our user hash, which ProcessResultFile reads back as that of the
	// source.
	out.WriteUInt128(CUInt128(own.userHash.GetHash()));
	TagList tags{CTagInt64(TAG_SOURCETYPE, SOURCE_WITH_STREAM), CTagAddress(TAG_SOURCEDEST, own.streamDest),
	    CTagInt64(TAG_FLAGS, file.IsPartFile() ? 0 : 1)};
	// This does not hang on isNew: a contact below version 4 that speaks Kad2 gets the older
	// request with the size in it.
	if (contact.SpeaksKad2()) {
		tags.push_back(CTagInt64(TAG_FILESIZE, file.GetFileSize()));
	}
	tags.push_back(CTagInt64(TAG_ENCRYPTION, GetOwnObfuscation().ToByte()));
	tags.WriteTo(out);
	Send(out, isNew ? KADEMLIA2_PUBLISH_SOURCE_REQ : KADEMLIA_PUBLISH_REQ, contact);
}

// Gathers entries until the next one would no longer fit, sends them, and goes on with an empty
// buffer. Files that are gone or do not fit are passed over without using up the limit.
void CSearch::PublishKeywords(const CContact& contact)
{
	constexpr std::size_t HEADER_SIZE = 16 + 2;
	const uint8_t opcode = contact.SpeaksKad2() ? KADEMLIA2_PUBLISH_KEY_REQ : KADEMLIA_PUBLISH_REQ;
	CMemFile entries;
	uint16_t count = 0;
	// The count stands before the entries, so a packet can be put together only when its last
	// entry is known. Both are reset here for the next packet.
	const auto send = [&] {
		CMemFile out;
		out.WriteUInt128(m_target);
		out.WriteUInt16(count);
		out.WriteBytes(entries.GetData());
		Send(out, opcode, contact);
		entries.ResetData();
		count = 0;
	};
	std::size_t left = MAX_FILES;
	for (const CMD4Hash& hash : m_file_ids) {
		// Once the limit is used up, the remaining ids are walked over without a look-up.
		const CKnownFile* const file = m_user != nullptr && left > 0 ? m_user->FindFile(hash) : nullptr;
		if (file == nullptr) {
			continue;
		}
		CMemFile entry;
		entry.WriteUInt128(CUInt128(hash.GetHash()));
		GetTagsForKeyword(*file).WriteTo(entry);
		// An entry that is too long even for a packet of its own is left out. This also keeps the
		// next test from sending an empty packet, as both compare the same sum while there are no
		// entries.
		if (HEADER_SIZE + entry.GetLength() > CPacket::GetMaxUDPDataSize()) {
			continue;
		}
		// If a packet could hold 1000 bytes, 900 bytes of entries and a new one of 100 would make
		// 1018 with the header, so the 900 go out first.
		if (HEADER_SIZE + entries.GetLength() + entry.GetLength() > CPacket::GetMaxUDPDataSize()) {
			send();
		}
		entries.WriteBytes(entry.GetData());
		++count;
		--left;
	}
	if (count > 0) {
		send();
	}
	// An untouched allowance means that no file was found or fitted, so other contacts would get
	// nothing either. The |= keeps a stop that was set earlier.
	m_stopping |= left == MAX_FILES; // none is left
}

void CSearch::PublishNotes(const CContact& contact, const CKnownFile& file)
{
	const bool isNew = contact.SpeaksKad2();
	CMemFile out;
	out.WriteUInt128(m_target);
	// Our client id goes in as the id of the entry, which ProcessResultNotes takes for the author.
	out.WriteUInt128(m_node.prefs.GetClientID());
	TagList tags{CTagString(TAG_FILENAME, GetPublicName(file.GetFileName()))};
	if (file.GetFileRating() != 0) {
		tags.push_back(CTagInt64(TAG_FILERATING, file.GetFileRating()));
	}
	if (!file.GetFileComment().empty()) {
		// ProcessResultNotes cuts comments to the same length.
		tags.push_back(CTagString(TAG_DESCRIPTION, file.GetFileComment().Left(CEntry::MAX_NOTE)));
	}
	if (isNew) {
		tags.push_back(CTagInt64(TAG_FILESIZE, file.GetFileSize()));
	}
	tags.WriteTo(out);
	Send(out, isNew ? KADEMLIA2_PUBLISH_NOTES_REQ : KADEMLIA_PUBLISH_NOTES_REQ_DEPRECATED, contact);
}

} // namespace Kademlia
