/*
 * Saves a few sources beside the record of a download and reads them back after a restart. The
 * file holds a zero byte, a count byte, the records in the layout of source exchange version 4,
 * and the time of saving. Loading checks the layout and the age, then returns the count and
 * records without the rest. Trouble with the file is logged and gives an empty result, so the
 * download goes on without seeds.
 */
#include "daemon/files/SourceSeeds.h"

#include <algorithm>

#include <wx/intl.h>

#include "daemon/files/PartMetFiles.h"
#include "data/MemFile.h"
#include "libs/common/Bytes.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/ReplaceFile.h"
#include "prefs/Preferences.h"

namespace {

constexpr int64_t MAX_AGE = 2 * 60 * 60;
// Must match what SaveSourceSeeds writes for each seed, since the records are read back as one
// block.
constexpr std::size_t RECORD_SIZE = CI2PAddress::RAW_SIZE + MD4HASH_LENGTH + 1;

/// Nothing when they are too old, or in the layout that told only addresses, which nobody can connect to.
std::vector<uint8_t> ReadSeeds(CMemFile& file, int64_t now)
{
	if (file.ReadUInt8() != 0) {
		return {};
	}
	const uint8_t count = file.ReadUInt8();
	const std::vector<uint8_t> records = file.ReadBytes(count * RECORD_SIZE);
	// The time is compared only if something follows the records. Seeds saved at 1,000,000 are
	// good up to and including 1,007,200. MAX_AGE makes the sum 64 bits wide, so it can't wrap.
	if (count == 0 || (!file.Eof() && now > file.ReadUInt32() + MAX_AGE)) {
		return {};
	}
	CMemFile answer;
	// The count takes one byte in the file but two in an answer.
	answer.WriteUInt16(count);
	answer.WriteBytes(records);
	return {answer.GetData().begin(), answer.GetData().end()};
}

} // namespace

unsigned SaveSourceSeeds(
    const CPath& metFile, const wxString& name, std::span<const NamedSource> seeds, int64_t now)
{
	if (seeds.empty()) {
		return 0;
	}
	// Limited before the cast, as the count has only one byte in the file.
	const auto count = static_cast<uint8_t>(std::min(seeds.size(), MAX_SOURCE_SEEDS));
	CMemFile file;
	file.WriteUInt8(0);
	file.WriteUInt8(count);
	for (const NamedSource& seed : seeds.first(count)) {
		file.WriteAddress(seed.dest);
		file.WriteHash(seed.userHash);
		file.WriteUInt8(seed.connectOptions);
	}
	file.WriteUInt32(static_cast<uint32_t>(now));

	const std::error_code error =
	    platform::ReplaceShortLivedFile(SourceSeedsPath(metFile).GetNative(), AsCharacters(file.GetData()));
	if (error) {
		AddLogLine(LogCategory::PartFile,
		    CFormat("Error saving partfile's seeds file (%s - %s): %s") % metFile.GetPrintable() % name %
		        ErrorText(error),
		    LOG_CRITICAL);
		return 0;
	}
	return count;
}

std::vector<uint8_t> LoadSourceSeeds(const CPath& metFile, const wxString& name, int64_t now)
{
	const CPath path = SourceSeedsPath(metFile);
	if (CPreferences::IsNewcomer && path.FileExists()) {
		CPath::RemoveFile(path); // a call would tell them who had the old destination
	}
	const wxString shortPath = metFile.GetFullName().GetPrintable();
	std::string content;
	const std::error_code error = platform::ReadWholeFile(path.GetNative(), content);
	// A download without seeds is nothing unusual, so this case is not logged.
	if (error == std::errc::no_such_file_or_directory) {
		return {};
	}
	if (error) {
		AddLogLine(CFormat(_("Partfile %s (%s) has no seeds file")) % shortPath % name);
		return {};
	}
	// The layout byte and the count are the least that a file must have.
	if (content.size() < 2) {
		AddLogLine(CFormat(_("Partfile %s (%s) has a void seeds file")) % shortPath % name);
		return {};
	}
	// A file that ends too early makes a read throw, and then none of its records are used.
	try {
		CMemFile file(AsBytes(content));
		return ReadSeeds(file, now);
	} catch (const CSafeIOException& exception) {
		AddLogLine(CFormat(_("Error reading partfile's seeds file (%s - %s): %s")) % shortPath % name %
		           exception.what());
		return {};
	}
}
