/*
 * Looks after the files that belong to a download in its directory: the data, the record, the
 * copies of the record and a note about where the data is being copied to. All their names are
 * derived from the path of the record. Storing flushes the data, then replaces the record, then
 * its copy; loading goes through record and copies in turn until one is whole. CPartMetNumbers
 * hands out numbers for new downloads, with a mutex around what it remembers of each directory.
 * NoteCopy leaves a note from which TakeWholeCopy and ForgetCopy can later finish or clear up.
 */
#include "daemon/files/PartMetFiles.h"

#include <algorithm>
#include <filesystem>
#include <set>
#include <string_view>

#include <wx/intl.h>

#include "daemon/files/PartMet.h"
#include "libs/common/Bytes.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/Number.h"
#include "libs/common/RandomPool.h"
#include "libs/platform/Access.h"
#include "libs/platform/CopyFile.h"
#include "libs/platform/Disk.h"
#include "libs/platform/File.h"
#include "libs/platform/ReplaceFile.h"

namespace {

constexpr const char* ENDING = ".part.met";
constexpr std::size_t LEAST_DIGITS = 3; ///< of the number before it
/// The copy of today, and one that is left when an older version was stopped while it saved.
constexpr const char* COPIES[] = {".bak", ".backup"};
constexpr const char* COPY_NOTE = ".copy";

/// The files whose names end like this. There may be tens of thousands: nobody looks at each of them.
std::vector<CPath> FilesIn(const CPath& directory, std::string_view ending)
{
	std::vector<CPath> files;
	std::error_code error;
	for (std::filesystem::directory_iterator entry(directory.GetNative(), error), end; entry != end;
	     entry.increment(error)) {
		const std::string name = entry->path().filename();
		// The name is tested first, so that the disk is asked about the type only for those that
		// match.
		if (name.ends_with(ending) && !entry->is_directory(error)) {
			files.push_back(directory.JoinPaths(CPath(wxString(name.c_str(), *wxConvFileName))));
		}
	}
	return files;
}

/// The downloads of which such a copy is there.
std::vector<CPath> PartMetsWith(const CPath& directory, const char* copy)
{
	std::vector<CPath> found;
	for (const CPath& file : FilesIn(directory, std::string(ENDING) + copy)) {
		found.push_back(file.RemoveExt());
	}
	return found;
}

/// In the order in which they are removed, so that one that is about to go is seen. Anything of that name
/// counts, also a link that leads nowhere.
bool IsAnyFileLeft(const CPath& metFile)
{
	const auto isThere = [](const CPath& file) {
		std::error_code error;
		return std::filesystem::exists(std::filesystem::symlink_status(file.GetNative(), error));
	};
	return isThere(PartDataPath(metFile)) || std::ranges::any_of(GetRecordFiles(metFile), isThere);
}

/// Both are empty when there is none.
struct CopyNote {
	std::string copy;
	std::string half; ///< where it grows
};

/// The note may have come with downloads from somebody else, and what it names is deleted.
bool IsHalfOf(const std::string& half, const std::string& copy)
{
	// For a copy "/a/film.avi", "/a/.x.new" passes. "/b/.x.new" lies elsewhere and "/a/film.avi"
	// has the wrong form, so neither is ever removed as a half.
	const std::filesystem::path path = half;
	const std::string name = path.filename();
	return name.starts_with('.') && name.ends_with(".new") &&
	       path.parent_path() == std::filesystem::path(copy).parent_path();
}

CopyNote ReadCopyNote(const CPath& metFile)
{
	CopyNote note;
	if (platform::ReadWholeFile(metFile.AppendExt(COPY_NOTE).GetNative(), note.copy) || note.copy.empty()) {
		return {};
	}
	// The note holds two paths with a zero byte between them, which can't be part of a path. The
	// half must be taken out before the copy is shortened, as both come from the same string.
	const std::size_t end = note.copy.find('\0');
	if (end == std::string::npos) { // an older version has written it
		note.half = platform::NameBeside(note.copy);
	} else {
		note.half = note.copy.substr(end + 1);
		note.copy.resize(end);
	}
	return IsHalfOf(note.half, note.copy) ? note : CopyNote();
}

uint64_t ReadPartMetNumber(const CPath& metFile)
{
	const wxString name = metFile.GetFullName().RemoveAllExt().GetRaw();
	return ReadNumber<uint64_t>(name.utf8_string()).value_or(0);
}

/// Nothing, and a line in the log, when there is no whole record. One that is cut stays in `cut`, unless
/// there is an older one.
std::optional<PartMet> ReadOne(const CPath& file, const wxString& name, std::optional<PartMet>& cut)
{
	std::string content;
	if (platform::ReadWholeFile(file.GetNative(), content)) {
		AddLogLine(CFormat(_("ERROR: Failed to open part.met file: %s ==> %s")) % file.GetPrintable() % "");
		return std::nullopt;
	}
	if (content.empty()) {
		AddLogLine(CFormat(_("ERROR: part.met file is 0 size: %s ==> %s")) % name % "");
		return std::nullopt;
	}
	if (!HasPartMetVersion(AsBytes(content))) {
		AddLogLine(CFormat(_("ERROR: Invalid part.met file version: %s ==> %s")) % name % "");
		return std::nullopt;
	}
	wxString fileName;
	try {
		PartMet met = ReadPartMet(AsBytes(content));
		if (met.gaps) {
			return met;
		}
		// Cut, but with hash and size. It goes on to the same log line as a record that was cut
		// too early, for which this name stays empty.
		fileName = met.name;
		cut = cut ? cut : std::move(met);
	} catch (const CEOFException&) {
	} catch (const CInvalidPacket& error) {
		AddLogLine(CFormat(_("Error: %s (%s) is corrupt (bad tags: %s), unable to load file.")) % name % "" %
		               error.what(),
		    LOG_CRITICAL);
		return std::nullopt;
	}
	AddLogLine(
	    CFormat(_("ERROR: %s (%s) is corrupt (wrong tagcount), unable to load file.")) % name % fileName,
	    LOG_CRITICAL);
	return std::nullopt;
}

} // namespace

CPath PartDataPath(const CPath& metFile)
{
	return metFile.RemoveExt();
}

CPath PartMetCopyPath(const CPath& metFile)
{
	return metFile.AppendExt(COPIES[0]);
}

CPath SourceSeedsPath(const CPath& metFile)
{
	return metFile.AppendExt(".seeds");
}

// A new kind of file beside the record belongs in this list: LoadPartMet makes those in it
// private, and FindFree passes over a number as long as one of them is there.
std::vector<CPath> GetRecordFiles(const CPath& metFile)
{
	return {metFile, PartMetCopyPath(metFile), metFile.AppendExt(COPIES[1]), SourceSeedsPath(metFile)};
}

bool IsDownloadFile(const CPath& name)
{
	const std::string text = name.GetNative();
	// A name of digits alone gives npos, which becomes its length. "001.part" and
	// "001.part.met.bak" pass; "12.part" has too few digits, and "001.partx" the wrong ending.
	const std::size_t number = std::min(text.find_first_not_of("0123456789"), text.size());
	const std::string_view rest = std::string_view(text).substr(number);
	return number >= LEAST_DIGITS && (rest == ".part" || rest.starts_with(ENDING));
}

std::error_code OpenPartData(platform::File& file, const CPath& dataFile)
{
	const std::error_code error = file.Open(dataFile.GetNative(), platform::File::Mode::ReadWrite);
	// Asks the open file itself where it lies, as the name may be a link. One that leads to
	// another download's file, like "002.part", is accepted, one to "letter.txt" is refused. When
	// no name is found, the file is accepted too.
	const std::filesystem::path name = platform::PlaceOf(file.GetDescriptor()).filename();
	const bool isOther =
	    !name.empty() && name != dataFile.GetFullName().GetNative() && !IsDownloadFile(CPath(name.c_str()));
	return !error && isOther ? std::make_error_code(std::errc::too_many_symbolic_link_levels) : error;
}

std::error_code FlushPartData(const CPath& metFile)
{
	platform::File file;
	const std::error_code error = OpenPartData(file, PartDataPath(metFile));
	return error ? error : file.FlushToDisk();
}

// Only the low 16 bits: 65537 gives 1, and a name that is no number gives 0.
uint16_t GetPartMetNumber(const CPath& metFile)
{
	return static_cast<uint16_t>(ReadPartMetNumber(metFile));
}

CPath CPartMetNumbers::FindFree(const CPath& anyDirectory)
{
	// Take and Release use GetPath of a record as the key. The same spelling is needed here, or
	// one directory would get two entries.
	const CPath directory = anyDirectory.JoinPaths(CPath(ENDING)).GetPath(); // as that of a file is written
	for (uint64_t number = 0;;) {
		number = TakeNext(directory, number + 1);
		CPath metFile = directory.JoinPaths(CPath(wxString(CFormat("%03i") % number) + ENDING));
		// The number is already taken while the disk is looked at without the lock, so nobody else
		// gets it and nobody waits for the disk. If files are there, it is given back and the
		// search goes on with the next one.
		if (!IsAnyFileLeft(metFile)) {
			return metFile;
		}
		const std::scoped_lock lock(m_mutex);
		m_directories[directory].taken.erase(number);
	}
}

uint64_t CPartMetNumbers::TakeNext(const CPath& directory, uint64_t number)
{
	const std::scoped_lock lock(m_mutex);
	Directory& known = m_directories[directory];
	// The search never starts below the last number found. With first at 3 and 3 and 4 taken, a
	// call with 1 gives 5, and first becomes 5.
	number = std::max(number, known.first);
	while (!known.taken.insert(number).second) {
		++number;
	}
	known.first = number;
	return number;
}

void CPartMetNumbers::Take(const CPath& metFile)
{
	const std::scoped_lock lock(m_mutex);
	m_directories[metFile.GetPath()].taken.insert(ReadPartMetNumber(metFile));
}

// Doesn't move first back: with first at 5, a released 3 is found again only after LookAgain.
void CPartMetNumbers::Release(const CPath& metFile)
{
	const std::scoped_lock lock(m_mutex);
	m_directories[metFile.GetPath()].taken.erase(ReadPartMetNumber(metFile));
}

void CPartMetNumbers::LookAgain()
{
	const std::scoped_lock lock(m_mutex);
	for (auto& [path, directory] : m_directories) {
		directory.first = 1;
	}
}

std::vector<CPath> ListPartMets(const CPath& directory)
{
	const std::vector<CPath> records = FilesIn(directory, ENDING);
	std::set<CPath> found(records.begin(), records.end());
	for (const char* copy : COPIES) {
		for (const CPath& metFile : PartMetsWith(directory, copy)) {
			if (PartDataPath(metFile).FileExists()) { // else it has ended
				found.insert(metFile);
			}
		}
	}
	return {found.begin(), found.end()};
}

// Lists what EndPartMet has left once the data is gone too. With record or data still there,
// ListPartMets has it instead, so no download is in both lists.
std::vector<CPath> ListEndedPartMets(const CPath& directory)
{
	std::vector<CPath> found = PartMetsWith(directory, COPIES[0]);
	std::erase_if(found,
	    [](const CPath& metFile) { return metFile.FileExists() || PartDataPath(metFile).FileExists(); });
	return found;
}

std::vector<CPath> ListUnbornPartMets(const CPath& directory)
{
	std::vector<CPath> found;
	for (const CPath& data : FilesIn(directory, ".part")) {
		const CPath metFile = data.AppendExt(".met");
		const bool hasRecord = metFile.FileExists() || std::ranges::any_of(COPIES, [&](const char* copy) {
			return metFile.AppendExt(copy).FileExists();
		});
		// A file with data is left out, so that a download which has lost its record isn't taken
		// for one that never began. Names without a number, like "abc.part", are left out as well.
		if (GetPartMetNumber(metFile) != 0 && !hasRecord && !platform::HasData(data.GetNative())) {
			found.push_back(metFile);
		}
	}
	return found;
}

bool HasRoomForPartMet(const CPath& metFile)
{
	constexpr int64_t MIN_FREE_SPACE = 102'400;
	const int64_t space = metFile.GetPath().GetFreeSpace();
	// A negative number counts as room, so that a disk which doesn't tell its free space can still
	// be written to.
	return space < 0 || space >= MIN_FREE_SPACE;
}

std::error_code StorePartMet(const CPath& metFile, std::span<const uint8_t> content)
{
	if (!HasRoomForPartMet(metFile)) {
		return std::make_error_code(std::errc::no_space_on_device);
	}
	// The data must reach the disk before the record that calls it present, or a crash could leave
	// holes that count as data. When this or the record fails, the copy stays as it was, for
	// LoadPartMet to fall back on.
	std::error_code error = FlushPartData(metFile);
	if (!error) {
		error = platform::ReplaceFile(metFile.GetNative(), AsCharacters(content));
	}
	return error
	           ? error
	           : platform::ReplaceShortLivedFile(PartMetCopyPath(metFile).GetNative(), AsCharacters(content));
}

void EndPartMet(const CPath& metFile)
{
	if (metFile.FileExists()) {
		(void)CPath::RenameFile(metFile, PartMetCopyPath(metFile), true);
	}
}

void BringBackPartMet(const CPath& metFile)
{
	(void)CPath::RenameFile(PartMetCopyPath(metFile), metFile, true);
}

std::string NoteCopy(const CPath& metFile, const CPath& copy)
{
	const wxString prefix = CFormat("%x.") % GetRandomUint64();
	// ReadCopyNote accepts only what IsHalfOf does, so this name must keep that form: a dot in
	// front, ".new" at the end, in the directory of the copy.
	const std::string half = platform::NameBeside(
	    copy.GetPath().JoinPaths(CPath(prefix + copy.GetFullName().GetRaw())).GetNative());
	// A full disk takes no note. That is no reason to keep the data there.
	(void)platform::ReplaceFile(metFile.AppendExt(COPY_NOTE).GetNative(), copy.GetNative() + '\0' + half);
	return half;
}

void ForgetCopy(const CPath& metFile)
{
	std::error_code error; // none when a file isn't there
	// The half goes before the note: if the program is stopped in between, the note still tells
	// where it is. The finished copy isn't touched.
	if (const CopyNote note = ReadCopyNote(metFile); !note.half.empty()) {
		std::filesystem::remove(note.half, error);
	}
	const std::string note = metFile.AppendExt(COPY_NOTE).GetNative();
	std::filesystem::remove(platform::NameBeside(note), error); // half of it, after a kill
	std::filesystem::remove(note, error);
}

/// Another file may have its name and its size by now.
CPath TakeWholeCopy(const CPath& metFile, const std::function<bool()>& shouldStop)
{
	const CopyNote note = ReadCopyNote(metFile);
	const std::string data = PartDataPath(metFile).GetNative();
	std::error_code error;
	// A half that is still there means that the copy wasn't finished. The sizes are compared
	// before the content, which takes longer to read. When both sizes fail they are the same
	// greatest number, so the error must be asked as well.
	const bool isWhole =
	    !note.copy.empty() && !std::filesystem::exists(note.half, error) &&
	    std::filesystem::is_regular_file(note.copy, error) &&
	    std::filesystem::file_size(note.copy, error) == std::filesystem::file_size(data, error) && !error &&
	    platform::HaveSameContent(note.copy, data, shouldStop);
	// The data is removed only after all of that has held. If it can't be removed, the path
	// returned is empty, as if there were no copy.
	return isWhole && std::filesystem::remove(data, error)
	           ? CPath(wxString(note.copy.c_str(), *wxConvFileName))
	           : CPath();
}

std::optional<PartMet> LoadPartMet(const CPath& metFile)
{
	for (const CPath& file : GetRecordFiles(metFile)) { // they may come from a backup, open to everybody
		(void)platform::MakePrivate(file.GetNative());
	}
	const wxString name = metFile.GetFullName().GetPrintable();
	std::optional<PartMet> cut;
	if (auto met = ReadOne(metFile, name, cut)) {
		return met;
	}
	// A whole older copy is preferred to a newer record that was cut, because that one has no gaps
	// and all its data must be hashed. Only when none is whole is the first cut one used.
	for (const char* ending : COPIES) {
		const CPath copy = metFile.AppendExt(ending);
		if (!copy.FileExists()) {
			continue;
		}
		AddLogLine(CFormat(_("Trying to load backup of met-file from %s")) % copy.GetPrintable());
		if (auto met = ReadOne(copy, name, cut)) {
			return met;
		}
	}
	AddLogLine(_("Trying to recover file info..."), LOG_CRITICAL);
	if (!cut) {
		AddLogLine(_("Unable to recover file info :("), LOG_CRITICAL);
		return std::nullopt;
	}
	if (cut->name.empty()) {
		cut->name = "RecoveredFile.dat";
		AddLogLine(_("Recovering no-named file - will try to recover it as RecoveredFile.dat"), LOG_CRITICAL);
	}
	AddLogLine(_("Recovered all available file info :D - Trying to use it..."), LOG_CRITICAL);
	return cut;
}
