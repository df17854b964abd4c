/*
 * Reads the list into a set once and writes it back whole after changes. SaveChanges copies the
 * content into a string and leaves the writing to the saver, so Write needs nothing of the set. A
 * file that wasn't read whole is set aside before the first write replaces it.
 */
#include "daemon/files/CanceledFileList.h"

#include <utility>

#include "data/MemFile.h"
#include "libs/common/Bytes.h"
#include "libs/common/DamagedFile.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/ReplaceFile.h"

namespace {

constexpr const char* FILE_NAME = "canceled.met";
constexpr uint8_t FILE_HEADER = 0x21;

} // namespace

CCanceledFileList::CCanceledFileList(const wxString& configDir) : m_path(configDir + FILE_NAME)
{
	std::string content;
	const std::error_code error = platform::ReadWholeFile(m_path.GetNative(), content);
	if (error == std::errc::no_such_file_or_directory) {
		return;
	}
	// Set before the error is looked at, so that a file that exists but can't be opened is kept as
	// well. Only a complete read clears it; an exception on the way leaves it set.
	m_mustKeepOldFile = true;
	if (error) {
		AddLogLine(CFormat("WARNING: %s cannot be opened.") % FILE_NAME, LOG_CRITICAL);
		return;
	}
	try {
		CMemFile file(AsBytes(content));
		m_mustKeepOldFile = !ReadHashes(file);
	} catch (const CSafeIOException& exception) { // keeps those before
		AddLogLine(
		    CFormat("IO error while reading %s file: %s") % FILE_NAME % exception.what(), LOG_CRITICAL);
	}
	// Add has set this for the hashes just read, which are no change to the file.
	m_hasChanged = false;
}

/// False for a file that is none of ours.
bool CCanceledFileList::ReadHashes(CMemFile& file)
{
	if (file.ReadUInt8() != FILE_HEADER) {
		AddLogLine("WARNING: Canceled file list corrupted, contains invalid header.", LOG_CRITICAL);
		return false;
	}
	const uint32_t count = file.ReadUInt32();
	LOG_DEBUG(LogCategory::KnownFiles,
	    CFormat("Reading %i canceled files from file format 0x%02x.") % count % FILE_HEADER);
	for (uint32_t i = 0; i < count; ++i) {
		const CMD4Hash hash = file.ReadHash();
		LOG_DEBUG(LogCategory::KnownFiles, CFormat("Canceled file read: %s") % hash.Encode());
		Add(hash);
	}
	LOG_DEBUG(LogCategory::KnownFiles, "Finished reading canceled files");
	return true;
}

void CCanceledFileList::SaveChanges()
{
	// The flag is cleared first, so a failed save must be remembered by the saver: then the next
	// call writes again even without a new change.
	if (!std::exchange(m_hasChanged, false) && !m_saver.HasFailed()) {
		return;
	}
	CMemFile file;
	file.WriteUInt8(FILE_HEADER);
	file.WriteUInt32(static_cast<uint32_t>(m_hashes.size()));
	for (const CMD4Hash& hash : m_hashes) {
		file.WriteHash(hash);
	}
	(void)m_saver.Save(
	    [this, content = std::string(AsCharacters(file.GetData()))] { return Write(content); });
}

bool CCanceledFileList::Write(const std::string& content)
{
	// While the old file can't be set aside, nothing is written over it.
	if (m_mustKeepOldFile && !KeepDamagedFile(m_path)) {
		return false;
	}
	m_mustKeepOldFile = false;
	const std::error_code error = platform::ReplaceFile(m_path.GetNative(), content);
	// Only the first of several failures in a row is logged; a success in between makes the next
	// one count as first again.
	if (!std::exchange(m_hasFailed, static_cast<bool>(error)) && error) {
		AddLogLine(CFormat("Error while saving %s file: %s") % FILE_NAME % ErrorText(error), LOG_CRITICAL);
	}
	return !error;
}
