#include "daemon/statistics/StatisticsFile.h"

#include <wx/confbase.h>

#include "data/CFile.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/Number.h"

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
	if (!m_path.FileExists()) {
		return;
	}
	try {
		CFile file(m_path);
		if (file.IsOpened() && file.ReadUInt8() == FORMAT_VERSION) {
			const uint64_t uploaded = file.ReadUInt64();
			m_totals = {uploaded, file.ReadUInt64()};
		}
	} catch (const CSafeIOException& error) {
		AddLogLine(CFormat("Error while reading statistics.dat : %s") % error.what(), LOG_CRITICAL);
	}
}

void CStatisticsFile::TakeFromConfig(wxConfigBase& config)
{
	const Totals sum{m_totals.uploaded + ReadUInt64FromConfig(config, UPLOADED_KEY),
	    m_totals.downloaded + ReadUInt64FromConfig(config, DOWNLOADED_KEY)};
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
	if (m_changed) {
		m_changed = !Write(m_totals);
	}
}

bool CStatisticsFile::Write(const Totals& totals) const
{
	try {
		CFile file(m_path, CFile::ModeSafeWrite, CFile::ACCESS_PRIVATE);
		if (!file.IsOpened()) {
			return false;
		}
		file.WriteUInt8(FORMAT_VERSION);
		file.WriteUInt64(totals.uploaded);
		file.WriteUInt64(totals.downloaded);
		return file.Close();
	} catch (const CSafeIOException& error) {
		AddLogLine(CFormat("Error while saving statistics.dat : %s") % error.what(), LOG_CRITICAL);
		return false;
	}
}
