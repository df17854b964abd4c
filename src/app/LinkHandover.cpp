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

std::vector<wxString> ReadLines(const CPath& path)
{
	CTextFile file;
	file.Open(path, CTextFile::read);
	return file.ReadLines(TextReadStrip | TextReadSkipEmpty);
}

bool WriteLines(const CPath& path, const std::vector<wxString>& lines)
{
	std::string content;
	for (const wxString& line : lines) {
		content += line.utf8_string() + "\n";
	}
	return !platform::ReplaceFile(path.GetNative(), content, platform::ACCESS_PRIVATE);
}

} // namespace

CLinkHandover::CLinkHandover(const wxString& configDir)
    : m_file(configDir + "ED2KLinks"), m_taken(configDir + "ED2KLinks_read"),
      m_lockFile(m_file.GetNative() + "_lock")
{
}

bool CLinkHandover::AddLines(const std::vector<wxString>& lines) const
{
	platform::LockFile lock;
	CTextFile waiting;
	if (lock.Lock(m_lockFile) || (!waiting.Open(m_file, CTextFile::read) && m_file.FileExists())) {
		return false;
	}
	std::vector<wxString> all = waiting.ReadLines(TextReadStrip | TextReadSkipEmpty);
	all.insert(all.end(), lines.begin(), lines.end());
	return WriteLines(m_file, all);
}

void CLinkHandover::AddLinksFromFile(const Receiver& receiver)
{
	// By a run that was killed.
	const bool mayHaveLeftOver = receiver.addLink && std::exchange(m_isFirstCall, false);
	if (m_lines.empty() && !m_file.FileExists() && !(mayHaveLeftOver && m_taken.FileExists())) {
		return;
	}
	platform::LockFile lock;
	(void)lock.Lock(m_lockFile); // better to read without it than never
	if (mayHaveLeftOver) {
		ReadTaken();
	}
	Deliver(receiver);
	if (m_lines.empty()) {
		Take(receiver);
		Deliver(receiver);
	}
}

void CLinkHandover::Take(const Receiver& receiver)
{
	const std::vector<wxString> waiting = ReadLines(m_file);
	std::vector<wxString> others;
	std::ranges::copy_if(
	    waiting, std::back_inserter(others), [&](const wxString& line) { return !IsFor(receiver, line); });
	if (!waiting.empty() && others.size() == waiting.size()) {
		return;
	}
	std::error_code error;
	std::filesystem::rename(m_file.GetNative(), m_taken.GetNative(), error);
	if (!error && !others.empty() && !WriteLines(m_file, others)) {
		CPath::RenameFile(m_taken, m_file); // it all waits for some room on the disk
	} else if (!error) {
		ReadTaken();
		std::erase_if(m_lines, [&](const wxString& line) { return !IsFor(receiver, line); });
	}
	const bool isStuck = error && error != std::errc::no_such_file_or_directory;
	if (isStuck && !m_isStuck) {
		AddLogLine(_("Failed to open ED2KLinks file."));
	}
	m_isStuck = isStuck;
}

void CLinkHandover::ReadTaken()
{
	CTextFile file;
	if (!file.Open(m_taken, CTextFile::read)) {
		if (m_taken.FileExists()) {
			AddLogLine(_("Failed to open ED2KLinks file."));
		}
		return;
	}
	const std::vector<wxString> lines = file.ReadLines(TextReadStrip | TextReadSkipEmpty);
	m_lines.assign(lines.begin(), lines.end());
	if (m_lines.empty()) {
		CPath::RemoveFile(m_taken);
	}
}

void CLinkHandover::Deliver(const Receiver& receiver)
{
	if (m_lines.empty()) {
		return;
	}
	while (!m_lines.empty() && receiver.hasTime()) {
		const wxString line = std::move(m_lines.front());
		m_lines.pop_front();
		if (line != RAISE_DIALOG) {
			const auto [link, category] = SplitCategory(line);
			receiver.addLink(link, category);
		} else if (receiver.raiseWindow) { // else a killed program has left it over
			receiver.raiseWindow();
		}
	}
	if (m_lines.empty()) {
		CPath::RemoveFile(m_taken);
	}
}
