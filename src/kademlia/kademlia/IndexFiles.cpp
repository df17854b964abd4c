// The index between two starts. Times are seconds since 1970; the ids are those of keywords, files and
// publishers.

#include <functional>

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
constexpr uint32_t LOAD_VERSION = 1;
constexpr uint32_t KEYWORD_VERSION = 3;
constexpr uint32_t SOURCE_VERSION = 2;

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

void WriteIndexFile(const wxString& path, const std::function<void(CMemFile&)>& write)
{
	constexpr uint32_t GROWTH = 1 << 20;
	CMemFile content(GROWTH);
	write(content);
	if (const std::error_code error = platform::ReplaceFile(
	        CPath(path).GetNative(), AsCharacters(content.GetData()), platform::ACCESS_PRIVATE)) {
		AddLogLine(LogCategory::KadIndex, "CSafeIOException in CIndexed::~CIndexed: " + ErrorText(error),
		    LOG_CRITICAL);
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
				read(key, source);
			}
		}
	}
}

} // namespace

void CIndexed::ReadFiles(const wxString& configDir, const CUInt128& ownId, uint32_t now)
{
	m_nextClean = now + CLEAN_INTERVAL;
	ReadIndexFile(configDir + LOAD_FILE, [&](CMemFile& file) { ReadLoadFile(file, now); });
	ReadIndexFile(configDir + KEYWORD_FILE, [&](CMemFile& file) { ReadKeywordFile(file, ownId, now); });
	ReadIndexFile(configDir + SOURCE_FILE, [&](CMemFile& file) { ReadSourceFile(file, now); });
	LOG_DEBUG(LogCategory::KadIndex, CFormat("Read %u source, %u keyword, and %u load entries") %
	                                     m_sources.GetCount() % m_keywordCount % m_Load_map.size());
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
			AddLoad(keyword, until);
		}
	}
}

void CIndexed::ReadKeywordFile(CMemFile& file, const CUInt128& ownId, uint32_t now)
{
	const uint32_t version = file.ReadUInt32();
	if (version > KEYWORD_VERSION || file.ReadUInt32() <= now || file.ReadUInt128() != ownId) {
		return;
	}
	ForEachEntry(file, version >= 2, [&](const CUInt128& keyword, const CUInt128& source) {
		CKeyEntry entry;
		entry.m_sourceID = source;
		entry.m_lifetime = file.ReadUInt32();
		if (version >= 3) {
			entry.ReadPublishTrackingDataFromFile(file);
		}
		entry.TakeTags(TagList(file, true));
		if (entry.m_lifetime >= now && entry.m_size != 0 && m_keywordCount <= MAX_ENTRIES &&
		    m_keywordBytes <= MAX_BYTES) {
			entry.ResumeTracking(m_publishers);
			m_keywordBytes += entry.GetMemoryUse();
			m_Keyword_map[keyword].emplace(source, std::move(entry));
			++m_keywordCount;
		}
	});
}

void CIndexed::ReadSourceFile(CMemFile& file, uint32_t now)
{
	const uint32_t version = file.ReadUInt32();
	if (version > SOURCE_VERSION || file.ReadUInt32() <= now) {
		return;
	}
	ForEachEntry(file, version >= 2, [&](const CUInt128& key, const CUInt128& source) {
		CSourceEntry entry;
		entry.m_sourceID = source;
		entry.m_lifetime = file.ReadUInt32();
		entry.TakeTags(TagList(file, true));
		entry.m_udpdest = entry.GetAddress(TAG_SOURCEUDEST);
		entry.m_tcpdest = entry.GetAddress(TAG_SOURCEDEST);
		if (entry.m_tcpdest.IsValid() && entry.m_lifetime >= now) {
			m_sources.Add(key, std::move(entry), CPublishedFiles::Age::Oldest);
		}
	});
}

void CIndexed::WriteFiles(const wxString& configDir, const CUInt128& ownId, uint32_t now) const
{
	WriteIndexFile(configDir + LOAD_FILE, [&](CMemFile& file) { WriteLoadFile(file, now); });
	WriteIndexFile(configDir + SOURCE_FILE, [&](CMemFile& file) { WriteSourceFile(file, now); });
	WriteIndexFile(configDir + KEYWORD_FILE, [&](CMemFile& file) { WriteKeywordFile(file, ownId, now); });
	LOG_DEBUG(LogCategory::KadIndex, CFormat("Wrote %u source, %u keyword, and %u load entries") %
	                                     m_sources.GetCount() % m_keywordCount % m_Load_map.size());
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
	file.WriteUInt32(static_cast<uint32_t>(m_sources.GetFiles().size()));
	for (const auto& [id, sources] : m_sources.GetFiles()) {
		file.WriteUInt128(id);
		file.WriteUInt32(static_cast<uint32_t>(sources.places.size()));
		for (auto latestFirst = sources.places.rbegin(); latestFirst != sources.places.rend();
		     ++latestFirst) {
			const CSourceEntry& entry = *latestFirst->entry;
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
	file.WriteUInt32(static_cast<uint32_t>(m_Keyword_map.size()));
	for (const auto& [keyword, files] : m_Keyword_map) {
		file.WriteUInt128(keyword);
		file.WriteUInt32(static_cast<uint32_t>(files.size()));
		for (const auto& [source, entry] : files) {
			file.WriteUInt128(source);
			file.WriteUInt32(1);
			file.WriteUInt32(entry.m_lifetime);
			entry.WritePublishTrackingDataToFile(file);
			entry.WriteTagList(file);
		}
	}
}

} // namespace Kademlia
