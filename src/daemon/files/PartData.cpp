#include "daemon/files/PartData.h"

#include <algorithm>
#include <ctime>

#include <wx/intl.h>

#include "daemon/files/PartMet.h"
#include "data/PartSize.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

namespace {

constexpr uint32_t BUFFER_UNIT = 15'000;
constexpr std::chrono::minutes FLUSH_INTERVAL{1};
/// A disk that refuses every write must not fill the memory.
constexpr std::size_t MAX_BUFFERED = 32 << 20;
/// How long data may have come in after its state was stored, until the program was killed. It lies in gaps.
constexpr std::chrono::minutes LAST_WRITES{1};

} // namespace

uint64_t GetSpaceToKeepFree()
{
	return CPreferences::CheckDiskspace ? uint64_t{CPreferences::MinFreeDiskSpace} << 20 : 0;
}

void CPartData::Init(const CPath& dataFile, uint64_t size, bool isMissing)
{
	m_path = dataFile;
	m_size = size;
	m_gaps.Init(size, isMissing);
	m_buffer.clear();
	m_bufferedBytes = 0;
	m_revisions.assign(m_gaps.GetPartCount(), 0);
	m_changedParts.clear();
}

bool CPartData::Create(const CPath& dataFile, uint64_t size, bool isSparse)
{
	Init(dataFile, size, true);
	m_missing = m_gaps;
	const bool isNew = m_file.Create(dataFile);
	if (!isNew || (isSparse && !m_file.SetLength(size))) {
		AddLogLine(_("ERROR: Failed to create partfile"));
		if (isNew) {
			(void)(m_file.Close() && CPath::RemoveFile(dataFile));
		}
		return false;
	}
	m_file.Release(true);
	m_lastWriteTime = static_cast<uint32_t>(std::time(nullptr));
	return true;
}

CPartData::Opened CPartData::Open(const CPath& dataFile, const PartMet& met)
{
	m_name = met.name;
	Init(dataFile, met.size, !met.gaps);
	for (const ByteRange& gap : met.gaps.value_or(std::vector<ByteRange>())) {
		m_gaps.AddGap(gap.start, gap.end);
	}
	m_missing = m_gaps;
	if (!m_file.Open(dataFile, CFile::ModeReadWrite)) {
		AddLogLine(CFormat(_("Failed to open %s (%s)")) % dataFile.AppendExt(".met").GetPrintable() % m_name);
		return Opened::Missing;
	}
	try {
		m_lastWriteTime = GetFileDate();
		const bool mustRehash = !met.gaps || WasChanged(met);
		FitLength();
		m_file.Release(true);
		return mustRehash ? Opened::MustRehash : Opened::Good;
	} catch (const CSafeIOException& error) {
		AddLogLine(LogCategory::PartFile,
		    CFormat("Error while accessing partfile \"%s\": %s") % m_name % error.what(), LOG_CRITICAL);
		return Opened::Failed;
	}
}

/// Makes the gaps and the file agree on its end.
void CPartData::FitLength()
{
	const uint64_t length = m_file.GetLength();
	if (length < m_size) {
		m_gaps.AddGap(length, m_size - 1);
		m_missing = m_gaps;
	} else if (length > m_size) {
		AddLogLine(LogCategory::PartFile,
		    CFormat("Partfile \"%s\" is too large! Truncating %llu bytes.") % m_name % (length - m_size),
		    LOG_CRITICAL);
		if (!m_file.SetLength(m_size)) {
			throw CIOFailureException("Failed to truncate the file");
		}
	}
}

bool CPartData::WasChanged(const PartMet& met) const
{
	const auto late = static_cast<int64_t>(met.fileDate.value_or(GetFileDate())) - GetFileDate();
	const bool isOurs = late <= 0 && std::chrono::seconds(-late) <= LAST_WRITES;
	if (isOurs || m_gaps.GetGapSize() == m_size || m_file.GetLength() == 0) {
		return false;
	}
	AddLogLine(CFormat(_("WARNING: %s might be corrupted (%i)")) % m_path.GetPrintable() % late);
	return true;
}

bool CPartData::Close()
{
	return !m_file.IsOpened() || m_file.Close();
}

uint32_t CPartData::GetFileDate() const
{
	return static_cast<uint32_t>(m_path.GetModificationTime());
}

uint64_t CPartData::GetNeededSpace() const
{
	const int64_t length = m_path.GetFileSize(); // a task may have lengthened it
	return m_size - std::min(m_size, static_cast<uint64_t>(std::max<int64_t>(length, 0)));
}

bool CPartData::CheckFreeDiskSpace(uint64_t neededSpace) const
{
	const int64_t space = m_path.GetPath().GetFreeSpace();
	if (space < 0) {
		return true; // nobody could tell when there is enough again
	}
	const auto free = static_cast<uint64_t>(space);
	return free >= PARTSIZE && (!CPreferences::CheckDiskspace || free >= neededSpace + GetSpaceToKeepFree());
}

void CPartData::StoreIn(PartMet& met) const
{
	met.size = m_size;
	met.fileDate = GetFileDate();
	met.gaps.emplace(m_gaps.begin(), m_gaps.end());
}

std::vector<ByteRange> CPartData::Write(uint64_t start, std::span<const uint8_t> bytes)
{
	if (bytes.empty() || start >= m_size || bytes.size() > m_size - start || m_bufferedBytes > MAX_BUFFERED) {
		return {};
	}
	const uint64_t end = start + bytes.size() - 1;
	std::vector<ByteRange> taken;
	for (auto gap = m_missing.From(start); gap != m_missing.end() && gap->start <= end; ++gap) {
		taken.push_back({std::max(gap->start, start), std::min(gap->end, end)});
	}
	if (taken.empty()) {
		LOG_DEBUG(LogCategory::PartFile,
		    CFormat("File '%s' has already been written from %u to %u") % m_name % start % end);
	} else if (start / PARTSIZE != end / PARTSIZE) {
		LOG_DEBUG(LogCategory::PartFile,
		    CFormat("Received data crosses chunk boundaries: %u-%u; File=%s") % start % end % m_name);
	}
	for (const ByteRange& range : taken) {
		Keep(range.start, bytes.subspan(range.start - start, range.GetLength()));
		m_missing.FillGap(range.start, range.end);
	}
	return taken;
}

/// Adds bytes that are not there yet, to those before them if possible.
void CPartData::Keep(uint64_t start, std::span<const uint8_t> bytes)
{
	m_bufferedBytes += bytes.size();
	auto next = m_buffer.lower_bound(start);
	if (next != m_buffer.begin()) {
		auto& [previousStart, previous] = *std::prev(next);
		if (previousStart + previous.size() == start) {
			previous.insert(previous.end(), bytes.begin(), bytes.end());
			return;
		}
	}
	m_buffer.emplace_hint(next, start, std::vector<uint8_t>(bytes.begin(), bytes.end()));
}

bool CPartData::IsFlushDue(std::chrono::milliseconds now) const
{
	return m_bufferedBytes > CPreferences::FileBufferSizePref * BUFFER_UNIT ||
	       now - m_lastFlush > FLUSH_INTERVAL || (m_bufferedBytes > 0 && m_missing.size() == 0);
}

CPartData::Flushed CPartData::Flush(std::chrono::milliseconds now)
{
	m_lastFlush = now;
	if (m_buffer.empty()) {
		return Flushed::Done;
	}
	if (!CheckFreeDiskSpace(m_bufferedBytes)) {
		return Flushed::NoSpace;
	}
	try {
		if (!m_path.FileExists()) {
			m_file.Release(true); // else it took bytes that nobody would ever find again
		}
		while (!m_buffer.empty()) {
			WriteFirstRun();
		}
		return Flushed::Done;
	} catch (const CSafeIOException& error) {
		AddLogLine(LogCategory::PartFile, "Error while saving part-file: " + error.what(), LOG_CRITICAL);
		return Flushed::Failed;
	}
}

/// Writes the first bytes of the buffer, and all that follow without a gap, in one go.
void CPartData::WriteFirstRun()
{
	const auto first = m_buffer.begin();
	std::vector<uint8_t>& run = first->second;
	auto behind = std::next(first);
	while (behind != m_buffer.end() && behind->first == first->first + run.size()) {
		run.insert(run.end(), behind->second.begin(), behind->second.end());
		behind = m_buffer.erase(behind);
	}
	m_file.WriteAt(run.data(), first->first, run.size());
	m_lastWriteTime = static_cast<uint32_t>(std::time(nullptr));

	const ByteRange written{first->first, first->first + run.size() - 1};
	m_gaps.FillGap(written.start, written.end);
	for (uint64_t part = written.start / PARTSIZE; part <= written.end / PARTSIZE; ++part) {
		++m_revisions[part];
		m_changedParts.insert(static_cast<unsigned>(part));
	}
	m_bufferedBytes -= run.size();
	m_buffer.erase(first);
}

uint32_t CPartData::GetRevision(unsigned part) const
{
	wxCHECK_MSG(part < m_revisions.size(), 0, "no such part");
	return m_revisions[part];
}

void CPartData::Accept(const ByteRange& range)
{
	DropBuffered(range); // they would be written over bytes that are proved
	m_gaps.FillGap(range.start, range.end);
	m_missing.FillGap(range.start, range.end);
}

void CPartData::Discard(const ByteRange& range)
{
	DropBuffered(range);
	m_gaps.AddGap(range.start, range.end);
	m_missing.AddGap(range.start, range.end);
}

void CPartData::DropBuffered(const ByteRange& range)
{
	auto entry = m_buffer.upper_bound(range.start);
	if (entry != m_buffer.begin()) {
		--entry;
	}
	while (entry != m_buffer.end() && entry->first <= range.end) {
		const uint64_t start = entry->first;
		const std::vector<uint8_t> bytes = std::move(entry->second);
		entry = m_buffer.erase(entry);
		m_bufferedBytes -= bytes.size();
		const std::span<const uint8_t> all(bytes);
		if (start < range.start) {
			Keep(start, all.first(std::min<uint64_t>(all.size(), range.start - start)));
		}
		if (start + all.size() - 1 > range.end) {
			Keep(range.end + 1, all.subspan(range.end + 1 - start));
		}
	}
}
