/*
 * Hands links from one process to another through a text file, under a lock file of its own.
 * AddLines appends to the queue; AddLinksFromFile moves the lines that its receiver can use to
 * m_taken, holds them in m_lines as well, and delivers them while there is time. m_taken goes only
 * when m_lines is empty, so an interrupted run leaves its lines on the disk, and GiveBackTaken can
 * put them back at the front of the queue.
 */
#include "app/LinkHandover.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include <wx/intl.h>

#include "libs/common/Log.h"
#include "libs/common/Number.h"
#include "libs/common/TextFile.h"
#include "libs/platform/LockFile.h"
#include "libs/platform/ReplaceFile.h"

namespace {

std::pair<wxString, uint8_t> SplitCategory(const wxString& line)
{
	// "...|/:3" gives category 3. In a link without a category, what follows the last colon is no
	// number, and the line stays whole.
	const std::optional<uint64_t> category = ReadNumber<uint64_t>(line.AfterLast(':').utf8_string());
	if (!category) {
		return {line, 0};
	}
	return {line.BeforeLast(':'), static_cast<uint8_t>(*category)};
}

bool IsFor(const CLinkHandover::Receiver& receiver, const wxString& line)
{
	return line == CLinkHandover::RAISE_DIALOG ? receiver.raiseWindow != nullptr
	                                           : receiver.addLink != nullptr;
}

/// A missing file has none. Nothing is returned for one that is there but can't be read.
std::optional<std::vector<wxString>> ReadLines(const CPath& path)
{
	CTextFile file;
	// The two cases must differ: if an unreadable queue counted as empty, AddLines would overwrite
	// it.
	if (!file.Open(path, CTextFile::read) && path.FileExists()) {
		return std::nullopt;
	}
	return file.ReadLines(TextReadStrip | TextReadSkipEmpty);
}

bool WriteLines(const CPath& path, const std::vector<wxString>& lines)
{
	std::string content;
	for (const wxString& line : lines) {
		content += line.utf8_string() + "\n";
	}
	return !platform::ReplaceFile(path.GetNative(), content);
}

} // namespace

CLinkHandover::CLinkHandover(const wxString& configDir, const ProgramNames& reader)
    : m_file(configDir + "ED2KLinks"), m_taken(configDir + reader.takenLinksFile),
      m_lockFile(m_file.GetNative() + "_lock")
{
}

bool CLinkHandover::AddLines(const std::vector<wxString>& lines) const
{
	// Held from reading to writing, because the file is written anew as a whole and a line added
	// in between would be lost.
	platform::LockFile lock;
	if (lock.Lock(m_lockFile)) {
		return false;
	}
	std::optional<std::vector<wxString>> all = ReadLines(m_file);
	if (!all) {
		return false;
	}
	all->insert(all->end(), lines.begin(), lines.end());
	return WriteLines(m_file, *all);
}

void CLinkHandover::AddLinksFromFile(const Receiver& receiver)
{
	// Once false, this stays false: from then on m_taken holds lines that this object is
	// delivering itself, and they must not return to the queue.
	const bool hasLeftOver = m_mayHaveLeftOver && m_taken.FileExists();
	m_mayHaveLeftOver = hasLeftOver;
	if (m_lines.empty() && !m_file.FileExists() && !hasLeftOver) {
		return;
	}
	platform::LockFile lock;
	if (lock.TryLock(m_lockFile) == std::errc::resource_unavailable_try_again) {
		return; // whoever writes there may stand still; after another error it is better to read than never
	}
	// Must come before Take, which replaces m_taken.
	if (hasLeftOver && !GiveBackTaken()) {
		LogObstacle(true);
		return; // it all waits, for some room on the disk perhaps
	}
	m_mayHaveLeftOver = false;
	Deliver(receiver);
	// While lines still wait, nothing new is taken: that would replace m_taken, their only copy on
	// the disk.
	if (m_lines.empty()) {
		Take(receiver);
		Deliver(receiver);
	}
}

bool CLinkHandover::GiveBackTaken() const
{
	std::optional<std::vector<wxString>> lines = ReadLines(m_taken);
	const std::optional<std::vector<wxString>> waiting = ReadLines(m_file);
	if (!lines || !waiting) {
		return false;
	}
	lines->insert(lines->end(), waiting->begin(), waiting->end());
	// The queue is written before m_taken is removed, so an interruption in between leaves the
	// lines twice instead of losing them.
	return WriteLines(m_file, *lines) && CPath::RemoveFile(m_taken);
}

void CLinkHandover::Take(const Receiver& receiver)
{
	std::vector<wxString> lines = ReadLines(m_file).value_or(std::vector<wxString>());
	const auto isMine = [&](const wxString& line) { return IsFor(receiver, line); };
	// Stable, so that the links keep their order. `rest` points into `lines`, so the others are
	// copied before they are erased.
	const auto rest = std::ranges::stable_partition(lines, isMine);
	const std::vector<wxString> others(rest.begin(), rest.end());
	lines.erase(rest.begin(), rest.end());
	// If all lines are for this receiver, the file can simply be renamed. Otherwise m_taken is
	// written before the queue is shortened, and when either fails nothing is delivered and the
	// lines still wait in the queue.
	if (others.empty()) {
		TakeAll();
	} else if (!lines.empty() && WriteLines(m_taken, lines) && WriteLines(m_file, others)) {
		m_lines.assign(lines.begin(), lines.end());
	}
}

/// Needs no room on the disk.
void CLinkHandover::TakeAll()
{
	std::error_code error;
	std::filesystem::rename(m_file.GetNative(), m_taken.GetNative(), error);
	const auto lines = error ? std::nullopt : ReadLines(m_taken);
	// A missing queue is no obstacle: the call may have come only to deliver what was left in
	// m_lines.
	LogObstacle(!lines && error != std::errc::no_such_file_or_directory);
	if (!lines) {
		return;
	}
	m_lines.assign(lines->begin(), lines->end());
	if (m_lines.empty()) {
		CPath::RemoveFile(m_taken);
	}
}

// Logs only when the trouble begins, so that repeated attempts don't fill the log.
void CLinkHandover::LogObstacle(bool isStuck)
{
	if (isStuck && !m_isStuck) {
		AddLogLine(_("Failed to open ED2KLinks file."));
	}
	m_isStuck = isStuck;
}

void CLinkHandover::Deliver(const Receiver& receiver)
{
	if (m_lines.empty()) {
		return;
	}
	// Whoever writes without the lock may have added what this receiver has no function for.
	while (!m_lines.empty() && receiver.hasTime()) {
		// A copy, since pop_front destroys the line before it is used.
		const wxString line = m_lines.front();
		if (line != RAISE_DIALOG && !receiver.addLink) {
			return;
		}
		m_lines.pop_front();
		if (line != RAISE_DIALOG) {
			const auto [link, category] = SplitCategory(line);
			receiver.addLink(link, category);
		} else if (receiver.raiseWindow) {
			receiver.raiseWindow();
		}
	}
	// When time ran out first, m_taken stays for the lines not delivered yet.
	if (m_lines.empty()) {
		CPath::RemoveFile(m_taken);
	}
}
