/*
 * Files each result under its search id, merges repeated finds of the same hash and size, and
 * answers lookups across the searches. Results enter through AddToList, directly or from a peer's
 * list by way of ProcessSharedFileList. In each Found, the files vector owns the objects while
 * byHashAndSize points into it, so the two must change together. Ordered keys matter twice: all
 * sizes of one hash lie side by side, and results put aside are dropped from the lowest id up.
 */
#include "daemon/servers/SearchResults.h"

#include <numeric>
#include <ranges>

#include "daemon/servers/SearchFile.h"
#include "daemon/servers/Servers.h"
#include "data/FileTypes.h"
#include "data/MemFile.h"
#include "data/PartSize.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

constexpr std::size_t MAX_RESULTS = 20'000; ///< for one search; servers may go on answering for ever

wxString Describe(const CSearchFile& file)
{
	return CFormat("'%s' : %s") % file.GetFileName().GetPrintable() % file.GetFileHash().Encode();
}

/// Whatever their size.
template <typename Files>
auto FindByHash(const Files& byHashAndSize, const CMD4Hash& hash)
{
	// Keys sort by hash and then by size, so the bounds 0 and UINT64_MAX enclose every entry of
	// that hash.
	return std::ranges::subrange(
	    byHashAndSize.lower_bound({hash, 0}), byHashAndSize.upper_bound({hash, UINT64_MAX}));
}

std::size_t CountNamesAndSources(const CSearchFile& file)
{
	return file.GetChildren().size() + file.GetSourceDests().size();
}

} // namespace

CSearchResults::CSearchResults(const Servers& servers) : m_servers(servers) {}

// Defined here because the header only declares CSearchFile, and destroying the owned files needs
// the complete type.
CSearchResults::~CSearchResults() = default;

bool CSearchResults::ProcessSharedFileList(CMemFile& answer, uint32_t client, const CI2PAddress& clientDest)
{
	for (uint32_t count = answer.ReadUInt32(); count > 0; --count) {
		AddToList(std::make_unique<CSearchFile>(
		    ReadOfferedFile(answer, clientDest), SearchIdOfClient(client), CI2PAddress::null));
	}
	// True only when exactly one byte is left and it is 1; a missing byte, another value or longer
	// remains all give false.
	return answer.GetAvailable() == 1 && answer.ReadUInt8() == 1;
}

bool CSearchResults::AddToList(std::unique_ptr<CSearchFile> file, const wxString& type)
{
	const wxString name = file->GetFileName().GetPrintable();
	// The checks come before m_resultsById is touched, so a dropped result leaves no empty entry
	// behind for its search.
	if (!file->GetFileName().IsOk()) {
		LOG_DEBUG(LogCategory::Searching, "Dropped result without a name");
		return false;
	}
	if (file->GetFileSize() == 0 || file->GetFileSize() > MAX_FILE_SIZE) {
		LOG_DEBUG(LogCategory::Searching,
		    CFormat("Dropped result with filesize %u: %s") % file->GetFileSize() % name);
		return false;
	}
	if (const wxString own = GetFileTypeShortName(file->GetFileName()); !type.empty() && own != type) {
		LOG_DEBUG(
		    LogCategory::Searching, CFormat("Dropped result type %s != %s, file %s") % own % type % name);
		return false;
	}
	Found& found = m_resultsById[file->GetSearchID()];
	// Once the limit is reached, duplicates are refused too, so known files gain no further names
	// or sources.
	if (found.count >= MAX_RESULTS) {
		return false;
	}
	// This is a reference to the map's slot, which starts as null for an unknown key; assigning to
	// it below enters the file in the index.
	CSearchFile*& listed = found.byHashAndSize[{file->GetFileHash(), file->GetFileSize()}];
	const bool isNew = listed == nullptr;
	if (isNew) {
		LOG_DEBUG(LogCategory::Searching, "Added new result " + Describe(*file));
		// The pointer must be taken before the move; the object itself stays where it is when the
		// vector grows.
		listed = file.get();
		found.files.push_back(std::move(file));
		++found.count;
	} else {
		LOG_DEBUG(LogCategory::Searching, "Received duplicate results for " + Describe(*listed));
		const std::size_t before = CountNamesAndSources(*listed);
		listed->AddChild(std::move(file));
		// A duplicate counts once if it brought any new name or source, however many, and not at
		// all otherwise. Repeats that tell nothing therefore don't use up the limit.
		found.count += CountNamesAndSources(*listed) == before ? 0 : 1;
	}
	UpdateStatus(*listed);
	return isNew;
}

void CSearchResults::UpdateStatus(CSearchFile& file) const
{
	file.SetDownloadStatus(m_servers.user->GetFileState(file.GetFileHash(), file.GetFileSize()));
}

void CSearchResults::UpdateSearchFileByHash(const CMD4Hash& hash)
{
	for (auto& [id, found] : m_resultsById) {
		for (const auto& [key, file] : FindByHash(found.byHashAndSize, hash)) {
			UpdateStatus(*file);
		}
	}
}

const CSearchResults::Files& CSearchResults::GetSearchResults(uint32_t searchId) const
{
	static const Files none;
	const auto found = m_resultsById.find(searchId);
	// An unknown id gives the shared empty list. A reference to real results lasts until that
	// search's entry is erased.
	return found != m_resultsById.end() ? found->second.files : none;
}

const CSearchFile* CSearchResults::FindResult(const CMD4Hash& hash, std::optional<uint64_t> size) const
{
	for (const auto& [id, found] : std::views::reverse(m_resultsById)) {
		// Without a size the search starts at 0 and accepts the smallest size of that hash. With
		// sizes 700 and 900 stored, no size finds 700, while 800 lands on 900 and is refused
		// because the sizes differ.
		const auto file = found.byHashAndSize.lower_bound({hash, size.value_or(0)});
		if (file != found.byHashAndSize.end() &&
		    file->first == std::pair(hash, size.value_or(file->first.second))) {
			return file->second;
		}
	}
	return nullptr;
}

CSearchFile::SourceDests CSearchResults::FindSources(const CMD4Hash& hash) const
{
	CSearchFile::SourceDests sources;
	for (const auto& [id, found] : m_resultsById) {
		for (const auto& [key, file] : FindByHash(found.byHashAndSize, hash)) {
			// Inserting into a map keeps the entry that is there, so a destination named by
			// several searches keeps the server from the lowest id.
			sources.insert(file->GetSourceDests().begin(), file->GetSourceDests().end());
		}
	}
	return sources;
}

void CSearchResults::RemoveResults(uint32_t searchId)
{
	m_resultsById.erase(searchId);
}

void CSearchResults::PutResultsAside(uint32_t searchId)
{
	// Extracting the node changes its key without moving the files, so pointers to them stay
	// valid.
	if (auto results = m_resultsById.extract(searchId)) {
		results.key() = ++m_lastAside;
		m_resultsById.insert(std::move(results));
	}
	const auto add = [](std::size_t sum, const auto& entry) { return sum + entry.second.count; };
	// The lowest ids go first, and the batch numbered m_lastAside stays. With 3, 4 and 5 put aside
	// and m_lastAside at 5, first 3 and then 4 may go, even if the total is still too high
	// afterwards.
	while (std::accumulate(m_resultsById.begin(), m_resultsById.end(), std::size_t{0}, add) > MAX_RESULTS &&
	       m_resultsById.begin()->first < m_lastAside) {
		m_resultsById.erase(m_resultsById.begin());
	}
}
