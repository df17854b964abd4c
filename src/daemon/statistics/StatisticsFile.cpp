/*
 * Keeps two running byte totals in memory and in a small binary file. The constructor reads the
 * file and then moves any totals found in the configuration into it, writing directly. Later saves
 * go through m_saver, which gets a copy of the totals and calls Write. Load and Write share
 * m_mustKeepOldFile, so that a file that could not be understood is set aside before it is
 * replaced.
 */
#include "daemon/statistics/StatisticsFile.h"

#include <utility>

#include <wx/confbase.h>

#include "data/MemFile.h"
#include "libs/common/Bytes.h"
#include "libs/common/DamagedFile.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/Number.h"
#include "libs/platform/ReplaceFile.h"

namespace {

constexpr uint8_t FORMAT_VERSION = 0;
constexpr const char* UPLOADED_KEY = "/Statistics/TotalUploadedBytes";
constexpr const char* DOWNLOADED_KEY = "/Statistics/TotalDownloadedBytes";

/// 0 for anything but digits.
uint64_t ReadUInt64FromConfig(const wxConfigBase& config, const char* key)
{
	return ReadNumber<uint64_t>(config.Read(key, "0").utf8_string()).value_or(0);
}

} // namespace

CStatisticsFile::CStatisticsFile(const CPath& path, wxConfigBase& config) : m_path(path)
{
	Load();
	if (config.HasEntry(UPLOADED_KEY) || config.HasEntry(DOWNLOADED_KEY)) {
		TakeFromConfig(config);
	}
}

void CStatisticsFile::Load()
{
	std::string content;
	const std::error_code error = platform::ReadWholeFile(m_path.GetNative(), content);
	if (error == std::errc::no_such_file_or_directory) {
		return;
	}
	// Set before anything is parsed, so that a read error, a short file and an unknown format
	// version all leave it true. Only a complete read clears it.
	m_mustKeepOldFile = true;
	if (error) {
		AddLogLine("Error while reading statistics.dat : " + ErrorText(error), LOG_CRITICAL);
		return;
	}
	try {
		CMemFile file(AsBytes(content));
		if (file.ReadUInt8() == FORMAT_VERSION) {
			const uint64_t uploaded = file.ReadUInt64();
			// Both numbers are read before m_totals is assigned, so a file that ends early leaves
			// both totals at 0.
			m_totals = {uploaded, file.ReadUInt64()};
			m_mustKeepOldFile = false;
		}
	} catch (const CSafeIOException& exception) {
		AddLogLine(CFormat("Error while reading statistics.dat : %s") % exception.what(), LOG_CRITICAL);
	}
}

void CStatisticsFile::TakeFromConfig(wxConfigBase& config)
{
	const Totals sum{m_totals.uploaded + ReadUInt64FromConfig(config, UPLOADED_KEY),
	    m_totals.downloaded + ReadUInt64FromConfig(config, DOWNLOADED_KEY)};
	// The entries are deleted only after the sum is in the file; a failed write loses nothing.
	if (!Write(sum)) {
		return; // they stay where they are, for the next start
	}
	m_totals = sum;
	config.DeleteEntry(UPLOADED_KEY);
	config.DeleteEntry(DOWNLOADED_KEY);
	config.Flush();
}

void CStatisticsFile::AddUploaded(uint64_t bytes)
{
	m_totals.uploaded += bytes;
	m_changed = true;
}

void CStatisticsFile::AddDownloaded(uint64_t bytes)
{
	m_totals.downloaded += bytes;
	m_changed = true;
}

void CStatisticsFile::Save()
{
	SaveInBackground();
	(void)m_saver.Wait();
}

void CStatisticsFile::SaveInBackground()
{
	// The flag is cleared before the write has succeeded, so HasFailed is what makes the next call
	// try again.
	if (std::exchange(m_changed, false) || m_saver.HasFailed()) {
		m_saver.Start([this, totals = m_totals] { return Write(totals); });
	}
}

bool CStatisticsFile::Write(const Totals& totals)
{
	// Assumes failure until the end, so the early return below counts as one too.
	const bool isFirstFailure = !std::exchange(m_hasFailed, true);
	if (m_mustKeepOldFile && !KeepDamagedFile(m_path)) {
		return false;
	}
	m_mustKeepOldFile = false;
	CMemFile file;
	file.WriteUInt8(FORMAT_VERSION);
	file.WriteUInt64(totals.uploaded);
	file.WriteUInt64(totals.downloaded);
	const std::error_code error = platform::ReplaceFile(m_path.GetNative(), AsCharacters(file.GetData()));
	if (error && isFirstFailure) {
		AddLogLine("Error while saving statistics.dat : " + ErrorText(error), LOG_CRITICAL);
	}
	m_hasFailed = static_cast<bool>(error);
	return !error;
}
