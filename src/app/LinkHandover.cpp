#include "app/LinkHandover.h"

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
	std::string content;
	for (const wxString& line : all) {
		content += line.utf8_string() + "\n";
	}
	return !platform::ReplaceFile(m_file.GetNative(), content, platform::ACCESS_PRIVATE);
}

void CLinkHandover::AddLinksFromFile(const Receiver& receiver)
{
	const bool mayHaveLeftOver = std::exchange(m_isFirstCall, false); // by a run that was killed
	if (m_lines.empty() && !m_file.FileExists() && !(mayHaveLeftOver && m_taken.FileExists())) {
		return;
	}
	platform::LockFile lock;
	(void)lock.Lock(m_lockFile); // better to read without it than never
	if (mayHaveLeftOver) {
		ReadTaken();
	}
	Deliver(receiver);
	if (!m_lines.empty()) {
		return;
	}
	std::error_code error;
	std::filesystem::rename(m_file.GetNative(), m_taken.GetNative(), error);
	if (!error) {
		ReadTaken();
		Deliver(receiver);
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
		if (line == RAISE_DIALOG) {
			receiver.raiseWindow();
		} else {
			const auto [link, category] = SplitCategory(line);
			receiver.addLink(link, category);
		}
	}
	if (m_lines.empty()) {
		CPath::RemoveFile(m_taken);
	}
}
