/*
 * Holds the bytes of a download from their arrival until they are on the disk, and keeps account
 * of both. m_gaps lists what the data file lacks, m_missing what neither the file nor the buffer
 * has; the difference between them lies in m_buffer. Take fills m_missing, BeginToWrite hands out
 * the buffered pieces, and OnWritten fills m_gaps and lets them go. Accept and Discard first clear
 * their range from the buffer and then change both lists alike.
 */
#include "daemon/files/PartData.h"

#include <algorithm>
#include <ctime>
#include <system_error>
#include <utility>

#include <wx/intl.h>

#include "daemon/files/PartMet.h"
#include "daemon/files/PartMetFiles.h"
#include "daemon/files/PartWritingTask.h"
#include "data/PartSize.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

namespace {

constexpr uint32_t BUFFER_UNIT = 15'000;
constexpr std::chrono::minutes WRITE_INTERVAL{1};
/// Before a full disk is tried again.
constexpr std::chrono::seconds FULL_DISK_PAUSE{10};
/// A disk that hangs must not fill the memory. One that is only busy has taken it after a moment.
constexpr std::size_t MAX_BUFFERED = 32 << 20;
constexpr std::size_t MAX_BUFFERED_BY_ALL = 256 << 20;
constexpr std::chrono::seconds LONGEST_WRITE{3};
/// How long data may have come in after its state was stored, until the program was killed. It lies in gaps.
constexpr std::chrono::minutes LAST_WRITES{1};

/// So many bytes are worth a write.
std::size_t GetWriteSize()
{
	return CPreferences::FileBufferSizePref * BUFFER_UNIT;
}

} // namespace

uint64_t GetSpaceToKeepFree()
{
	// Turns MiB into bytes, in 64 bits because 5'000 MiB would overflow 32. Without the check
	// nothing is kept free.
	return CPreferences::CheckDiskspace ? uint64_t{CPreferences::MinFreeDiskSpace} << 20 : 0;
}

// Leaves m_missing alone: the callers copy it from m_gaps once all gaps are in.
void CPartData::Init(uint64_t size, bool isMissing)
{
	m_size = size;
	m_length = 0;
	m_gaps.Init(size, isMissing);
	m_buffer.clear();
	m_bufferedBytes = 0;
}

void CPartData::Begin(uint64_t size)
{
	Init(size, true);
	m_missing = m_gaps;
}

void CPartData::OnCreated(const CPath& dataFile, uint64_t length)
{
	m_path = dataFile;
	m_length = length;
	m_fileDate = static_cast<uint32_t>(std::time(nullptr));
}

FoundPartData FindPartData(const CPath& dataFile, const PartMet& met)
{
	FoundPartData found;
	platform::File file;
	std::error_code error = OpenPartData(file, dataFile);
	if (error == std::errc::too_many_symbolic_link_levels) {
		AddLogLine(CFormat(_("%s is a link to something else than a download, and left alone.")) %
		               dataFile.GetPrintable(),
		    LOG_CRITICAL);
		return found;
	}
	if (error) {
		AddLogLine(LogCategory::PartFile,
		    CFormat("Error when opening file (%s): %s") % dataFile.GetPrintable() % ErrorText(error),
		    LOG_CRITICAL);
		AddLogLine(
		    CFormat(_("Failed to open %s (%s)")) % dataFile.AppendExt(".met").GetPrintable() % met.name);
		return found;
	}
	const auto dateOf = [](const CPath& path) { return static_cast<uint32_t>(path.GetModificationTime()); };
	// Two dates, because cutting the file below changes its own: the first is compared with the
	// record, the second is remembered for the next time.
	found.date = found.changeDate = dateOf(dataFile);
	error = file.GetLength(found.length);
	if (!error && found.length > met.size) {
		AddLogLine(LogCategory::PartFile,
		    CFormat("Partfile \"%s\" is too large! Truncating %llu bytes.") % met.name %
		        (found.length - met.size),
		    LOG_CRITICAL);
		error = file.SetLength(met.size);
		found.changeDate = dateOf(dataFile);
	}
	if (error) {
		AddLogLine(LogCategory::PartFile,
		    CFormat("Error while accessing partfile \"%s\": %s") % met.name % ErrorText(error), LOG_CRITICAL);
	}
	found.state = error ? FoundPartData::State::Failed : FoundPartData::State::Good;
	return found;
}

bool CPartData::GoOnWith(const CPath& dataFile, const PartMet& met, const FoundPartData& found)
{
	m_name = met.name;
	m_path = dataFile;
	// Without a list of gaps everything counts as missing; with one, the file starts out complete
	// and the gaps are added.
	Init(met.size, !met.gaps);
	for (const ByteRange& gap : met.gaps.value_or(std::vector<ByteRange>())) {
		m_gaps.AddGap(gap.start, gap.end);
	}
	// Asked before the gap at the end is added, as WasChanged looks at the gaps of the record
	// alone.
	const bool isKnown = met.gaps && !WasChanged(met, found);
	m_fileDate = found.changeDate;
	if (found.state == FoundPartData::State::Good) {
		m_length = std::min(found.length, m_size);
		if (m_length < m_size) {
			// What lies behind the end of the file can't be there: with 600 of 1000 bytes, 600 to
			// 999 become a gap whatever the record says.
			m_gaps.AddGap(m_length, m_size - 1);
		}
	}
	m_missing = m_gaps;
	return isKnown && found.state == FoundPartData::State::Good;
}

bool CPartData::WasChanged(const PartMet& met, const FoundPartData& found) const
{
	// Positive when the file is older than its record says. A file 30 seconds newer (-30) passes
	// as our own last writes, one 90 seconds newer does not. A record without a date gives 0.
	const auto late = static_cast<int64_t>(met.fileDate.value_or(found.date)) - found.date;
	const bool isOurs = late <= 0 && std::chrono::seconds(-late) <= LAST_WRITES;
	// With nothing but gaps, or an empty file, there are no bytes that could be wrong.
	if (isOurs || m_gaps.GetGapSize() == m_size || found.length == 0) {
		return false;
	}
	AddLogLine(CFormat(_("WARNING: %s might be corrupted (%i)")) % m_path.GetPrintable() % late);
	return true;
}

void CPartData::StoreIn(PartMet& met) const
{
	met.size = m_size;
	met.fileDate = m_fileDate;
	// Not m_missing: bytes that are only buffered would be lost in a crash, so the record must
	// still call them gaps.
	met.gaps.emplace(m_gaps.begin(), m_gaps.end());
}

std::vector<ByteRange> CPartData::Take(uint64_t start, std::span<const uint8_t> bytes)
{
	// Compared by subtraction, since start + size could overflow.
	if (bytes.empty() || start >= m_size || bytes.size() > m_size - start) {
		return {};
	}
	const uint64_t end = start + bytes.size() - 1;
	std::vector<ByteRange> taken;
	for (auto gap = m_missing.From(start); gap != m_missing.end() && gap->start <= end; ++gap) {
		// With 100 to 199 and 300 to 399 missing, data for 150 to 349 yields 150 to 199 and 300 to
		// 349. The bytes between are there already and are dropped.
		taken.push_back({std::max(gap->start, start), std::min(gap->end, end)});
	}
	if (taken.empty()) {
		LOG_DEBUG(LogCategory::PartFile,
		    CFormat("File '%s' has already been written from %u to %u") % m_name % start % end);
	} else if (start / PARTSIZE != end / PARTSIZE) {
		LOG_DEBUG(LogCategory::PartFile,
		    CFormat("Received data crosses chunk boundaries: %u-%u; File=%s") % start % end % m_name);
	}
	// A loop of its own, because FillGap changes the list that the first one walks through.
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
		// A piece on its way is shared with the writer, and growing it could move the bytes while
		// they are read. The new ones then begin a piece of their own.
		if (previousStart + previous.bytes->size() == start && !previous.isOnItsWay) {
			previous.bytes->insert(previous.bytes->end(), bytes.begin(), bytes.end());
			return;
		}
	}
	m_buffer.emplace_hint(
	    next, start, Piece{std::make_shared<std::vector<uint8_t>>(bytes.begin(), bytes.end())});
}

bool CPartData::IsBehind(std::chrono::milliseconds now, std::size_t downloads) const
{
	// Four downloads would get 64 MiB each and are held to 32; with 64 of them it is 4 MiB, or the
	// write size if that is more.
	const std::size_t share = MAX_BUFFERED_BY_ALL / std::max<std::size_t>(downloads, 1);
	return m_bufferedBytes > std::clamp(share, GetWriteSize(), MAX_BUFFERED) &&
	       now - m_lastWrite > LONGEST_WRITE;
}

bool CPartData::IsWriteDue(std::chrono::milliseconds now, bool isLast) const
{
	// The pause after a full disk holds even for the last write.
	if (m_buffer.empty() || (m_isDiskFull && now - m_lastWrite < FULL_DISK_PAUSE)) {
		return false;
	}
	// Once nothing is missing no more bytes will come, so there is no reason to wait for a fuller
	// buffer.
	return isLast || m_missing.size() == 0 || now - m_lastWrite > WRITE_INTERVAL ||
	       m_bufferedBytes > GetWriteSize();
}

PartWrite CPartData::BeginToWrite(std::chrono::milliseconds now)
{
	m_lastWrite = now;
	PartWrite write{.dataFile = m_path, .neededSpace = PARTSIZE, .pieces = {}};
	if (CPreferences::CheckDiskspace) {
		write.neededSpace = std::max(PARTSIZE, GetSpaceToKeepFree() + m_bufferedBytes);
	}
	for (auto& [start, piece] : m_buffer) {
		piece.isOnItsWay = true;
		// Hands over the pointer, not a copy; the piece stays in the buffer until OnWritten
		// confirms it, so a failed write loses nothing.
		write.pieces.emplace(start, piece.bytes);
	}
	return write;
}

std::set<unsigned> CPartData::OnWritten(const PartWritten& result)
{
	m_isDiskFull = result.outcome == PartWritten::Outcome::NoSpace;
	std::set<unsigned> changedParts;
	for (auto entry = m_buffer.begin(); entry != m_buffer.end();) {
		const uint64_t start = entry->first;
		const std::size_t size = entry->second.bytes->size();
		// What came meanwhile is not there yet, nor is the rest of a piece of which some was dropped.
		if (!std::exchange(entry->second.isOnItsWay, false) || start >= result.end) {
			// It stays buffered with its mark cleared, so Keep may append to it and the next write
			// takes it along.
			++entry;
			continue;
		}
		m_gaps.FillGap(start, start + size - 1);
		// A piece that crosses a boundary counts for the parts on both sides.
		for (uint64_t part = start / PARTSIZE; part <= (start + size - 1) / PARTSIZE; ++part) {
			changedParts.insert(static_cast<unsigned>(part));
		}
		m_bufferedBytes -= size;
		entry = m_buffer.erase(entry);
	}
	// An end of 0 means that nothing was written, so length and date stay as they were.
	if (result.end > 0) {
		m_length = std::max(m_length, result.end);
		m_fileDate = result.fileDate;
	}
	return changedParts;
}

void CPartData::Accept(const ByteRange& range)
{
	DropBuffered(range); // they would be written over bytes that are proved
	m_gaps.FillGap(range.start, range.end);
	m_missing.FillGap(range.start, range.end);
}

void CPartData::Discard(const ByteRange& range)
{
	// A write under way may still store these bytes, but OnWritten no longer finds their piece,
	// and the gap stays open.
	DropBuffered(range);
	m_gaps.AddGap(range.start, range.end);
	m_missing.AddGap(range.start, range.end);
}

void CPartData::DropBuffered(const ByteRange& range)
{
	// The piece before the range may reach into it, so the search goes one back.
	auto entry = m_buffer.upper_bound(range.start);
	if (entry != m_buffer.begin()) {
		--entry;
	}
	while (entry != m_buffer.end() && entry->first <= range.end) {
		const uint64_t start = entry->first;
		// Holds the bytes after the entry is erased, as Keep copies from them below.
		const auto bytes = std::move(entry->second.bytes);
		entry = m_buffer.erase(entry);
		m_bufferedBytes -= bytes->size();
		const std::span<const uint8_t> all(*bytes);
		if (start < range.start) {
			// Of a piece from 100 to 499, dropping 200 to 299 keeps 100 to 199 and 300 to 499. One
			// that ends before the range goes back whole. Keep adds the sizes again that were
			// subtracted above.
			Keep(start, all.first(std::min<uint64_t>(all.size(), range.start - start)));
		}
		if (start + all.size() - 1 > range.end) {
			// This rest begins behind the range, so the loop doesn't meet it again.
			Keep(range.end + 1, all.subspan(range.end + 1 - start));
		}
	}
}
