// The index between two starts. Times are seconds since 1970; the ids are those of keywords, files and
// publishers. The clock may have been wrong when something was written: it lives no longer than if it were
// new.

#include <algorithm>
#include <array>
#include <functional>
#include <iterator>
#include <memory>
#include <string_view>

#include <wx/intl.h>

#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/Indexed.h"
#include "libs/common/Bytes.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/Path.h"
#include "libs/platform/File.h"
#include "libs/platform/ReplaceFile.h"

namespace Kademlia {

namespace {

constexpr const char* LOAD_FILE = "load_index.dat";
constexpr const char* KEYWORD_FILE = "key_index.dat";
constexpr const char* SOURCE_FILE = "src_index.dat";
// A file with a higher number is skipped, one with a lower number is still read: keyword and
// source files have a count of entries since 2, keyword files have descriptions since 3.
constexpr uint32_t LOAD_VERSION = 1;
constexpr uint32_t KEYWORD_VERSION = 3;
constexpr uint32_t SOURCE_VERSION = 2;

// A missing file is no problem. When the file can't be read or its content makes the reader throw,
// this is logged, and whatever the reader has added until then stays in the index.
void ReadIndexFile(const wxString& path, const std::function<void(CMemFile&)>& read)
{
	std::string content;
	const std::error_code error = platform::ReadWholeFile(CPath(path).GetNative(), content);
	if (error == std::errc::no_such_file_or_directory) {
		return;
	}
	wxString problem = error ? ErrorText(error) : wxString();
	try {
		if (!error) {
			CMemFile file(AsBytes(content));
			read(file);
		}
	} catch (const CVarkException& damage) {
		problem = damage.what();
	}
	if (!problem.empty()) {
		AddLogLine(
		    CFormat(_("Kad index file %s is buggy and has not been loaded completely.\n Message : %s")) %
		        path % problem,
		    LOG_CRITICAL);
	}
}

struct IndexFile {
	explicit IndexFile(const wxString& name) : path(name) {}

	CPath path;
	CMemFile content{1 << 20};
};

bool WriteIndexFile(const IndexFile& file)
{
	const std::error_code error =
	    platform::ReplaceFile(file.path.GetNative(), AsCharacters(file.content.GetData()));
	if (error) {
		AddLogLine(LogCategory::KadIndex,
		    "CSafeIOException in CIndexed::~CIndexed: " + file.path.GetPrintable() + " (" + ErrorText(error) +
		        ")",
		    LOG_CRITICAL);
	}
	return !error;
}

/// Who has published a file under a keyword, and the names that he gave. In the index file each name stands
/// once, with the number of those who gave it; who they were isn't kept.
struct StoredDescriptions {
	struct Publisher {
		CI2PAddress standIn;
		uint32_t lastPublish;
	};
	std::vector<std::string> names; ///< one for each publisher
	std::vector<Publisher> publishers;
};

StoredDescriptions ReadDescriptions(CMemFile& file)
{
	constexpr std::size_t MAX_NAMES = 100;
	StoredDescriptions stored;
	for (uint32_t i = file.ReadUInt32(); i > 0; --i) {
		const std::string name = file.ReadString(true).utf8_string();
		// Names are repeated by their number: "a" twice and "b" once become a, a, b. With 90
		// there, 50 more would make 140, so only 10 are added; a damaged count can't make the list
		// grow without bounds.
		const std::size_t count = stored.names.size() + file.ReadUInt32();
		stored.names.resize(std::min(count, MAX_NAMES), name);
	}
	for (uint32_t i = file.ReadUInt32(); i > 0; --i) {
		const CI2PAddress standIn = CPublications::GetStandIn(file.ReadUInt32());
		stored.publishers.push_back({standIn, file.ReadUInt32()});
	}
	return stored;
}

void WriteDescriptions(CMemFile& file, const CPublications::Places& places)
{
	// Equal names are joined here and parted from their publishers. The views point into the
	// entries, which must stay as they are until the names are written.
	std::map<std::string_view, uint32_t> names;
	for (const CPublications::Place& place : places) {
		++names[place.entry->m_name];
	}
	file.WriteUInt32(static_cast<uint32_t>(names.size()));
	for (const auto& [name, popularity] : names) {
		file.WriteString(wxString::FromUTF8(name.data(), name.size()));
		file.WriteUInt32(popularity);
	}
	file.WriteUInt32(static_cast<uint32_t>(places.size()));
	for (const CPublications::Place& place : places) {
		file.WriteUInt32(place.entry->m_udpdest.hashCode());
		// Back to the time when he published; ReadKeywordFile adds the same span again.
		file.WriteUInt32(place.entry->m_lifetime - CIndexed::KEYWORD_LIFETIME);
	}
}

/// Calls for each entry of a file: in older versions a source or file had one, without a count.
void ForEachEntry(
    CMemFile& file, bool hasCounts, const std::function<void(const CUInt128&, const CUInt128&)>& read)
{
	for (uint32_t keys = file.ReadUInt32(); keys > 0; --keys) {
		const CUInt128 key = file.ReadUInt128();
		for (uint32_t sources = file.ReadUInt32(); sources > 0; --sources) {
			const CUInt128 source = file.ReadUInt128();
			for (uint32_t entries = hasCounts ? file.ReadUInt32() : 1; entries > 0; --entries) {
				// The callback must take exactly one entry from the same file, or the next count
				// is read from the wrong place.
				read(key, source);
			}
		}
	}
}

} // namespace

void CIndexed::ReadFiles(const wxString& configDir, const CUInt128& ownId, uint32_t now)
{
	m_nextClean = now + CLEAN_INTERVAL;
	bool isOurs = true; // what we have kept under another id would tell who we were
	// The keyword file comes first because it alone holds an id. Without such a file isOurs stays
	// true and the others are read.
	ReadIndexFile(
	    configDir + KEYWORD_FILE, [&](CMemFile& file) { isOurs = ReadKeywordFile(file, ownId, now); });
	if (isOurs) {
		ReadIndexFile(configDir + LOAD_FILE, [&](CMemFile& file) { ReadLoadFile(file, now); });
		ReadIndexFile(configDir + SOURCE_FILE, [&](CMemFile& file) { ReadSourceFile(file, now); });
	}
	LOG_DEBUG(LogCategory::KadIndex, CFormat("Read %u source, %u keyword, and %u load entries") %
	                                     m_sources.GetCount() % m_keywords.GetCount() % m_Load_map.size());
}

void CIndexed::ReadLoadFile(CMemFile& file, uint32_t now)
{
	if (file.ReadUInt32() > LOAD_VERSION) {
		return;
	}
	(void)file.ReadUInt32(); // when it was written
	for (uint32_t count = file.ReadUInt32(); count > 0; --count) {
		const CUInt128 keyword = file.ReadUInt128();
		if (const uint32_t until = file.ReadUInt32(); until >= now) {
			AddLoad(keyword, std::min(until, now + MAX_REST));
		}
	}
}

// Tells whether the file belongs to our id, not whether something was read: one of ours that has
// expired gives true, so that ReadFiles goes on with the others.
bool CIndexed::ReadKeywordFile(CMemFile& file, const CUInt128& ownId, uint32_t now)
{
	const uint32_t version = file.ReadUInt32();
	const uint32_t end = file.ReadUInt32();
	// The id is read only when the version is known. A newer file counts as ours, since its id is
	// never looked at.
	const bool isOurs = version > KEYWORD_VERSION || file.ReadUInt128() == ownId;
	if (version > KEYWORD_VERSION || end <= now || !isOurs) {
		return isOurs;
	}
	ForEachEntry(file, version >= 2, [&](const CUInt128& keyword, const CUInt128& source) {
		CEntry entry;
		entry.m_sourceID = source;
		entry.m_lifetime = std::min(file.ReadUInt32(), now + KEYWORD_LIFETIME);
		const StoredDescriptions stored = version >= 3 ? ReadDescriptions(file) : StoredDescriptions();
		entry.TakeTags(TagList(file, true));
		// Older files, or ones without publishers, give one entry without an address.
		if (stored.publishers.empty()) {
			AddKeyword(keyword, entry, now);
		}
		for (std::size_t i = 0; i < stored.publishers.size(); ++i) {
			entry.m_udpdest = stored.publishers[i].standIn;
			// A time in the future counts as now. Whoever published too long ago gets a time that
			// has passed, and AddKeyword refuses him.
			entry.m_lifetime = std::min(stored.publishers[i].lastPublish, now) + KEYWORD_LIFETIME;
			// Publishers beyond the last name keep the one set before: with 100 names, the 101st
			// gets the name of the 100th. Equal names follow each other, so their small letters
			// are made once.
			if (i < stored.names.size() && stored.names[i] != entry.m_name) {
				entry.SetName(stored.names[i]);
			}
			AddKeyword(keyword, entry, now);
		}
	});
	return true;
}

void CIndexed::ReadSourceFile(CMemFile& file, uint32_t now)
{
	const uint32_t version = file.ReadUInt32();
	// The second number is read only when the version is known; it is the time at which the whole
	// file expires.
	if (version > SOURCE_VERSION || file.ReadUInt32() <= now) {
		return;
	}
	ForEachEntry(file, version >= 2, [&](const CUInt128& key, const CUInt128& source) {
		CEntry entry;
		entry.m_sourceID = source;
		entry.m_lifetime = std::min(file.ReadUInt32(), now + SOURCE_LIFETIME);
		entry.TakeTags(TagList(file, true));
		// The file has the addresses only among the tags, so these must be taken first. AddSources
		// refuses an entry whose m_tcpdest isn't valid.
		entry.m_udpdest = entry.m_taglist.GetAddress(TAG_SOURCEUDEST);
		entry.m_tcpdest = entry.m_taglist.GetAddress(TAG_SOURCEDEST);
		AddSources(key, std::move(entry), now);
	});
}

// Writes the index to memory at once and gives back a function that only puts these bytes on disk.
// That one doesn't touch the index, so it may run after the index has changed. The buffers are
// shared because what a std::function holds must be copyable.
std::function<bool()> CIndexed::PrepareFiles(
    const wxString& configDir, const CUInt128& ownId, uint32_t now) const
{
	const auto load = std::make_shared<IndexFile>(configDir + LOAD_FILE);
	const auto sources = std::make_shared<IndexFile>(configDir + SOURCE_FILE);
	const auto keywords = std::make_shared<IndexFile>(configDir + KEYWORD_FILE);
	WriteLoadFile(load->content, now);
	WriteSourceFile(sources->content, now);
	WriteKeywordFile(keywords->content, ownId, now);
	LOG_DEBUG(LogCategory::KadIndex, CFormat("Writing %u source, %u keyword, and %u load entries") %
	                                     m_sources.GetCount() % m_keywords.GetCount() % m_Load_map.size());
	return [files = std::array<std::shared_ptr<const IndexFile>, 3>{load, sources, keywords}] {
		bool isSaved = true;
		for (const auto& file : files) {
			// The write stands first, so that one failure doesn't keep the next files from being
			// written: if the first fails, the other two are still tried and the result is false.
			isSaved = WriteIndexFile(*file) && isSaved;
		}
		return isSaved;
	};
}

void CIndexed::WriteLoadFile(CMemFile& file, uint32_t now) const
{
	file.WriteUInt32(LOAD_VERSION);
	file.WriteUInt32(now);
	file.WriteUInt32(static_cast<uint32_t>(m_Load_map.size()));
	for (const auto& [keyword, until] : m_Load_map) {
		file.WriteUInt128(keyword);
		file.WriteUInt32(until);
	}
}

void CIndexed::WriteSourceFile(CMemFile& file, uint32_t now) const
{
	file.WriteUInt32(SOURCE_VERSION);
	file.WriteUInt32(now + SOURCE_LIFETIME);
	file.WriteUInt32(static_cast<uint32_t>(m_sources.GetAll().size()));
	for (const auto& [key, places] : m_sources.GetAll()) {
		file.WriteUInt128(key.target);
		file.WriteUInt32(static_cast<uint32_t>(places.size()));
		for (auto latestFirst = places.rbegin(); latestFirst != places.rend(); ++latestFirst) {
			const CEntry& entry = *latestFirst->entry;
			file.WriteUInt128(entry.m_sourceID);
			file.WriteUInt32(1);
			file.WriteUInt32(entry.m_lifetime);
			entry.WriteTagList(file);
		}
	}
}

void CIndexed::WriteKeywordFile(CMemFile& file, const CUInt128& ownId, uint32_t now) const
{
	file.WriteUInt32(KEYWORD_VERSION);
	file.WriteUInt32(now + KEYWORD_LIFETIME);
	file.WriteUInt128(ownId);
	const CPublications::Map& all = m_keywords.GetAll();
	// A keyword has a key for each of its files, so the size of the map would be too high: one
	// keyword with three files counts once.
	file.WriteUInt32(m_keywords.CountTargets());
	for (auto first = all.begin(); first != all.end();) {
		// The keys of one keyword stand together, and the inner loop leaves first at the next
		// keyword.
		const auto last = all.upper_bound(first->first.target);
		file.WriteUInt128(first->first.target);
		file.WriteUInt32(static_cast<uint32_t>(std::distance(first, last)));
		for (; first != last; ++first) {
			// The latest one speaks for all: the tags of the others aren't kept, and when the file
			// is read each publisher gets his.
			const CEntry& latest = *first->second.back().entry;
			file.WriteUInt128(latest.m_sourceID);
			file.WriteUInt32(1);
			file.WriteUInt32(latest.m_lifetime);
			WriteDescriptions(file, first->second);
			latest.WriteTagList(file);
		}
	}
}

} // namespace Kademlia
