/*
 * Keeps one current record for each content hash, moves the records it displaces to the
 * duplicates, and looks records up by name, date and size. Stored records and newly hashed files
 * both enter through AddKnownFile, which puts them into the index. A record that changes later
 * puts itself into m_changed, and Matches moves those into the index before it searches, so a
 * lookup by name has to go through Matches. Index entries are not removed, so every hit is
 * compared with the record as it is now.
 */
#include "daemon/files/KnownFileList.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "daemon/files/FoundFile.h"
#include "daemon/files/KnownFile.h"
#include "data/MemFile.h"
#include "libs/common/Bytes.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/File.h"

namespace {

constexpr const char* FILE_NAME = "known.met";
constexpr uint8_t OLD_FILE_HEADER = 0x0E; ///< the same records
constexpr uint64_t UNKNOWN = 0;           ///< origin

// Tells real hits from records whose key merely collides and from those listed under a name, date
// or size they no longer have.
bool IsSameFile(const CKnownFile& file, const CPath& name, uint32_t date, uint64_t size)
{
	return file.GetFileDate() == date && file.GetFileSize() == size &&
	       file.GetFileName().GetRaw() == name.GetRaw();
}

/// Of two records with the same name, date and size. Two such files may lie in different folders.
bool AreInOneFolder(const CKnownFile& first, const CKnownFile& second)
{
	// An unknown origin contradicts nothing, so such a record counts as lying in either folder.
	return !first.GetOrigin().IsKnown() || !second.GetOrigin().IsKnown() ||
	       first.GetOrigin().folder == second.GetOrigin().folder;
}

/// How sure it is that the record, which has the same name, date and size, belongs to the file.
enum class Likeness { Other, Doubtful, Moved, Same };
// FindOnDisk takes the greatest result, so the order of the enumerators is their ranking: a Moved
// record is preferred to a Doubtful one.
Likeness Compare(const CKnownFile& known, const FoundFile& found)
{
	const FileOrigin& origin = known.GetOrigin();
	if (!origin.IsKnown()) { // an older version has stored it
		return found.hasTwin ? Likeness::Other : Likeness::Moved;
	}
	if (origin.folder == found.origin.folder) {
		// The folder fits but the origin as a whole doesn't: the file may have been changed in
		// place, so the match is reported as not sure.
		return origin == found.origin ? Likeness::Same : Likeness::Doubtful;
	}
	// In another folder the time of the last change must agree. If that time isn't exact, it only
	// counts when the found file has no twin.
	const bool hasMoved = origin.changed == found.origin.changed && (origin.IsExact() || !found.hasTwin);
	return hasMoved ? Likeness::Moved : Likeness::Other;
}

} // namespace

CKnownFileList::CKnownFileList(const wxString& configDir, std::chrono::milliseconds savePause)
    : m_saver(CPath(configDir + FILE_NAME), m_files, savePause)
{
	Load(CPath(configDir + FILE_NAME));
}

CKnownFileList::~CKnownFileList() = default;

void CKnownFileList::Load(const CPath& path)
{
	std::string content;
	const std::error_code error = platform::ReadWholeFile(path.GetNative(), content);
	// Without a stored list there is nothing to keep, so the saver isn't told to.
	if (error == std::errc::no_such_file_or_directory) {
		return;
	}
	bool isWhole = false;
	if (error) {
		AddLogLine(CFormat("WARNING: %s cannot be opened.") % FILE_NAME, LOG_CRITICAL);
	} else {
		CMemFile file(AsBytes(content));
		isWhole = LoadRecords(file);
	}
	if (!isWhole) {
		m_saver.KeepOldFile();
	}
}

// An exception ends the reading, but the records added before it stay in the list.
bool CKnownFileList::LoadRecords(CMemFile& file)
try {
	const uint8_t header = file.ReadUInt8();
	if (header != CKnownFileSaver::FILE_HEADER && header != OLD_FILE_HEADER) {
		AddLogLine("WARNING: Known file list corrupted, contains invalid header.", LOG_CRITICAL);
		return false;
	}
	const uint32_t count = file.ReadUInt32();
	LOG_DEBUG(LogCategory::KnownFiles,
	    CFormat("Reading %i known files from file format 0x%2.2x.") % count % header);
	bool isWhole = true;
	for (uint32_t i = 0; i < count; ++i) {
		auto record = std::make_unique<CKnownFile>();
		if (record->LoadFromFile(file)) {
			LOG_DEBUG(LogCategory::KnownFiles,
			    CFormat("Known file read: %s") % record->GetFileName().GetPrintable());
			// The record is moved from only on success. After false it is still owned here, and
			// GoOnAs can read it.
			if (!AddKnownFile(std::move(record), false)) {
				GoOnAs(*record);
			}
		} else {
			AddLogLine("Failed to load entry in known file list, file may be corrupt", LOG_CRITICAL);
			isWhole = false;
		}
	}
	LOG_DEBUG(LogCategory::KnownFiles, "Finished reading known files");
	return isWhole && file.GetAvailable() == 0; // a damaged count hides the records behind it
} catch (const CInvalidPacket& error) {
	AddLogLine("Invalid entry in known file list, file may be corrupt: " + error.what(), LOG_CRITICAL);
	return false;
} catch (const CSafeIOException& error) {
	AddLogLine(CFormat("IO error while reading %s file: %s") % FILE_NAME % error.what(), LOG_CRITICAL);
	return false;
}

bool CKnownFileList::AddKnownFile(std::unique_ptr<CKnownFile>&& file, bool afterHashing)
{
	const CPath& name = file->GetFileName();
	if (file->GetFileSize() == 0) {
		LOG_DEBUG(LogCategory::General, CFormat("%s is 0-size, not added") % name.GetPrintable());
		return false;
	}
	// This creates an empty slot for a new hash. With an empty slot no return lies between here
	// and the assignment below, so no null entry stays behind.
	std::unique_ptr<CKnownFile>& current = m_files.current[file->GetFileHash()];
	if (current) {
		if (CKnownFile* const same = FindSame(*file)) {
			LOG_DEBUG(LogCategory::KnownFiles, CFormat("%s is already on the list") % name.GetPrintable());
			if (file->GetOrigin().IsKnown()) {
				same->SetOrigin(file->GetOrigin());
			}
			if (afterHashing) {
				MakeCurrent(*same);
			}
			return false;
		}
		if (afterHashing) {
			// Must come before the move below, which leaves current null. A stored record brings
			// its own figures and takes none over.
			file->TakeOverFrom(*current);
		}
		m_files.duplicates.push_back(std::move(current));
	}
	current = std::move(file);
	// From now on the record reports its changes itself; what it has already is entered by the
	// next line.
	current->ReportChangesTo(m_changed);
	AddToIndex(*current);
	return true;
}

void CKnownFileList::MakeCurrent(CKnownFile& file)
{
	if (IsCurrent(file)) {
		return;
	}
	const auto found = std::ranges::find(m_files.duplicates, &file, &std::unique_ptr<CKnownFile>::get);
	if (found != m_files.duplicates.end()) {
		std::unique_ptr<CKnownFile>& current = m_files.current.at(file.GetFileHash());
		// Before the swap, while current still leads to the predecessor. With A current and B a
		// duplicate, B takes over from A, then they change places; no record moves in memory, so
		// pointers to them stay valid.
		file.TakeOverFrom(*current);
		found->swap(current);
	}
}

/// Of two records of the same file the later one holds: the user has given it an earlier name again.
void CKnownFileList::GoOnAs(const CKnownFile& later)
{
	if (CKnownFile* const same = FindSame(later)) {
		MakeCurrent(*same);
		// After MakeCurrent, so that the later record has the last word over what was taken from
		// the former current one.
		same->TakeOverFrom(later);
	}
}

/// A record that may be of the same file: with its content, name and date, and not in another folder.
CKnownFile* CKnownFileList::FindSame(const CKnownFile& file) const
{
	std::vector<uint64_t> traces;
	if (file.GetOrigin().IsKnown()) {
		// The second trace also finds records stored without an origin. If the file itself has
		// none, the traces stay empty and all folders are searched.
		traces = {file.GetOrigin().folder, UNKNOWN};
	}
	const std::vector<CKnownFile*> matches =
	    Matches(file.GetFileName(), file.GetFileDate(), file.GetFileSize(), traces);
	const auto same = std::ranges::find_if(matches, [&](const CKnownFile* match) {
		return match->GetFileHash() == file.GetFileHash() && AreInOneFolder(*match, file);
	});
	return same != matches.end() ? *same : nullptr;
}

CKnownFile* CKnownFileList::FindKnownFileByID(const CMD4Hash& hash) const
{
	const auto found = m_files.current.find(hash);
	return found != m_files.current.end() ? found->second.get() : nullptr;
}

CKnownFile* CKnownFileList::FindKnownFile(const CPath& name, uint32_t date, uint64_t size) const
{
	const std::vector<CKnownFile*> matches = Matches(name, date, size);
	const auto rank = [this](const CKnownFile* file) {
		// False sorts before true, so the minimum prefers a current record, and then the lowest
		// hash.
		return std::pair(!IsCurrent(*file), file->GetFileHash());
	};
	const auto best = std::ranges::min_element(matches, {}, rank);
	return best != matches.end() ? *best : nullptr;
}

CKnownFileList::Match CKnownFileList::FindOnDisk(const FoundFile& found) const
{
	std::vector<CKnownFile*> matches = Matches(found.name, found.date, found.size,
	    {found.origin.folder, static_cast<uint64_t>(found.origin.changed), UNKNOWN}); // no other is like it
	Likeness likeness = Likeness::Other;
	for (const CKnownFile* match : matches) {
		likeness = std::max(likeness, Compare(*match, found));
	}
	if (likeness == Likeness::Other) {
		return {};
	}
	// An archive may hold thousands with one name, date and size: what takes longer is asked of the best
	// ones.
	std::erase_if(matches, [&](const CKnownFile* match) { return Compare(*match, found) != likeness; });
	const auto rank = [this](const CKnownFile* file) {
		return std::pair(IsCurrent(*file), file->GetFileHash());
	};
	// At least one match has the chosen likeness, so there is an element to dereference. Here the
	// maximum prefers a current record, as true is the greater.
	return {*std::ranges::max_element(matches, {}, rank), likeness != Likeness::Doubtful};
}

void CKnownFileList::AddToIndex(CKnownFile& file) const
{
	const std::size_t key = GetFileKey(file.GetFileName(), file.GetFileDate(), file.GetFileSize());
	// The set absorbs repeated entries, so a record can be added again after any change. If folder
	// and time are equal, one entry serves for both.
	m_index.emplace(key, file.GetOrigin().folder, &file);
	m_index.emplace(key, static_cast<uint64_t>(file.GetOrigin().changed), &file);
}

std::vector<CKnownFile*> CKnownFileList::Matches(
    const CPath& name, uint32_t date, uint64_t size, const std::vector<uint64_t>& traces) const
{
	for (CKnownFile* const file : std::exchange(m_changed, {})) {
		AddToIndex(*file);
	}
	std::vector<CKnownFile*> matches;
	const std::size_t key = GetFileKey(name, date, size);
	const auto collect = [&](uint64_t first, uint64_t last) {
		auto entry = m_index.lower_bound({key, first, nullptr});
		for (; entry != m_index.end() && std::get<0>(*entry) == key && std::get<1>(*entry) <= last; ++entry) {
			if (CKnownFile* const file = std::get<2>(*entry); IsSameFile(*file, name, date, size)) {
				matches.push_back(file);
			}
		}
	};
	if (traces.empty()) {
		// Covers both entries of a record: one with folder 7 and time 900 is collected twice.
		collect(0, UINT64_MAX);
	}
	for (const uint64_t trace : traces) {
		collect(trace, trace);
	}
	return matches;
}

bool CKnownFileList::IsCurrent(const CKnownFile& file) const
{
	return FindKnownFileByID(file.GetFileHash()) == &file;
}
