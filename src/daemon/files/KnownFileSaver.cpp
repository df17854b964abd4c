/*
 * Stores the records of all known files while the main loop keeps running. Save only sets a flag
 * and starts a timer; the ticks of GoOn then begin a save, build records for some 10 ms at a time
 * and hand the finished content to the writer thread. The main thread gives up its pointer to that
 * content, and GoOn begins no new build before the writer has ended. Finish needs no ticks: it
 * stops timer and writer, then builds and writes in one go.
 */
#include "daemon/files/KnownFileSaver.h"

#include <algorithm>

#include "libs/common/DamagedFile.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/Clock.h"
#include "libs/platform/File.h"
#include "libs/platform/ReplaceFile.h"

using std::chrono::milliseconds;

namespace {

constexpr milliseconds STEP{10};
constexpr milliseconds STEP_PAUSE{20}; ///< between two steps
constexpr uint64_t PIECE = 1'000'000;

} // namespace

CKnownFileSaver::CKnownFileSaver(CPath path, const KnownFiles& files, milliseconds longestPause)
    : m_path(std::move(path)), m_files(files), m_longestPause(longestPause)
{
}

void CKnownFileSaver::Records::Add(const CKnownFile& file)
{
	// The size is checked before a record goes in, so no record is split: a piece of 999'999 bytes
	// still takes the next one and ends up longer than PIECE.
	if (pieces.empty() || pieces.back().GetLength() >= PIECE) {
		pieces.emplace_back();
	}
	file.WriteToFile(pieces.back());
	++count;
}

void CKnownFileSaver::Content::ForEachPiece(const std::function<void(std::span<const uint8_t>)>& work) const
{
	CMemFile header;
	header.WriteUInt8(FILE_HEADER);
	header.WriteUInt32(duplicates.count + current.count);
	work(header.GetData());
	// Duplicates stand first although Build makes them last, which is why the two have Records of
	// their own.
	for (const Records* records : {&duplicates, &current}) {
		for (const CMemFile& piece : records->pieces) {
			work(piece.GetData());
		}
	}
}

void CKnownFileSaver::Save()
{
	m_isWanted = true;
	if (!m_nextStep.IsRunning()) {
		m_nextStep.CallAfter(STEP_PAUSE);
	}
}

bool CKnownFileSaver::Finish()
{
	m_nextStep.Stop();
	m_writer.Stop();
	// Starts over even if a build was half done, since its first records may be out of date by
	// now.
	Begin();
	(void)Build(milliseconds::max());
	return Write(*std::exchange(m_content, nullptr));
}

void CKnownFileSaver::GoOn()
{
	if (m_writer.IsRunning()) {
		m_nextStep.CallAfter(STEP_PAUSE);
		return;
	}
	if (!m_content) {
		if (!m_isWanted && !m_hasFailed) {
			return;
		}
		const milliseconds now = platform::MonotonicNow();
		if (now < m_earliestStart) {
			m_nextStep.CallAfter(m_earliestStart - now);
			return;
		}
		// Counted from the beginning of this save, not from its end.
		m_earliestStart = now + GetPause();
		Begin();
	}
	if (Build(STEP)) {
		const auto write = [this, content = std::exchange(m_content, nullptr)](const std::stop_token&) {
			if (IsStored(*content)) {
				m_hasFailed = false;
			} else {
				Write(*content);
			}
		};
		const std::error_code error = m_writer.Start(write);
		// If the thread couldn't start, the content is lost with the lambda, so the wish is
		// renewed and a later tick builds it again.
		m_isWanted |= static_cast<bool>(error);
	}
	m_nextStep.CallAfter(STEP_PAUSE);
}

/// What the user changes is soon safe from a kill, unless the list is so long that it keeps the disk busy.
milliseconds CKnownFileSaver::GetPause() const
{
	constexpr milliseconds SHORTEST{1'000};
	// One millisecond for each file: 500 files give the shortest pause of 1 s, 30'000 give 30 s
	// unless the longest is less.
	const milliseconds oneForEachFile(m_files.current.size() + m_files.duplicates.size());
	return m_hasFailed ? m_longestPause : std::min(m_longestPause, std::max(SHORTEST, oneForEachFile));
}

void CKnownFileSaver::Begin()
{
	LOG_DEBUG(LogCategory::KnownFiles, CFormat("start saving %s") % m_path.GetFullName().GetPrintable());
	// Cleared before the first record is built: a Save during the build sets it again and so leads
	// to another save.
	m_isWanted = false;
	m_content = std::make_shared<Content>();
	m_next = m_files.current.begin();
}

/// Writes records for so long; true when none is left. The duplicates come last: a file that becomes one
/// meanwhile may have lost its old place before its turn.
bool CKnownFileSaver::Build(milliseconds limit)
{
	const milliseconds start = platform::MonotonicNow();
	while (platform::MonotonicNow() - start < limit) {
		if (m_next != m_files.current.end()) {
			m_content->current.Add(*m_next++->second);
		} else if (m_content->duplicates.count < m_files.duplicates.size()) {
			// Found by index, because the vector may grow between two steps and would invalidate
			// an iterator; m_next points into a map, where insertions do no harm.
			m_content->duplicates.Add(*m_files.duplicates[m_content->duplicates.count]);
		} else {
			return true;
		}
	}
	return false;
}

bool CKnownFileSaver::Write(const Content& content)
{
	const wxString name = m_path.GetFullName().GetPrintable();
	// Counts as failed until the end is reached, so the early returns need not set it.
	const bool isFirstFailure = !m_hasFailed.exchange(true);
	if (m_mustKeepOldFile && !KeepDamagedFile(m_path)) {
		return false;
	}
	m_mustKeepOldFile = false;
	if (const std::error_code error = Replace(content)) {
		if (isFirstFailure) { // the next ones would say the same, every minute
			AddLogLine(
			    CFormat("Error while saving %s file: %s") % name % ErrorText(error), LOG_CRITICAL_CONSOLE);
		}
		return false;
	}
	m_hasFailed = false;
	LOG_DEBUG(LogCategory::KnownFiles, CFormat("finished saving %s") % name);
	return true;
}

/// Then its disk may sleep.
bool CKnownFileSaver::IsStored(const Content& content) const
{
	platform::File file;
	bool isSame = !file.Open(m_path.GetNative(), platform::File::Mode::Read);
	uint64_t length = 0;
	std::vector<uint8_t> stored;
	content.ForEachPiece([&](std::span<const uint8_t> piece) {
		std::size_t count = 0;
		stored.resize(piece.size());
		isSame = isSame && !file.Read(stored.data(), stored.size(), count) && count == piece.size() &&
		         std::ranges::equal(stored, piece);
		length += piece.size();
	});
	// The length tells a file that only begins with the same bytes from an equal one.
	return isSame && file.GetLength() == length;
}

std::error_code CKnownFileSaver::Replace(const Content& content) const
{
	platform::Replacement file(m_path.GetNative());
	std::error_code error = file.Open(platform::ACCESS_PRIVATE);
	content.ForEachPiece([&](std::span<const uint8_t> piece) {
		if (!error) {
			error = file.Write(piece.data(), piece.size());
		}
	});
	return error ? error : file.Commit();
}
