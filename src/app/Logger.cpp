#include "app/Logger.h"

#include <algorithm>

#include <wx/datetime.h>
#include <wx/thread.h>
#include <wx/utils.h>

#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Path.h"
#include "libs/common/PathText.h"
#include "libs/common/SeparatorTokenizer.h"
#include "libs/common/StringFunctions.h"
#include "libs/platform/Clock.h"
#include "libs/platform/System.h"

namespace {

/// Kept while there is no log file or no room on its disk.
constexpr std::size_t MAX_PENDING = std::size_t{1} << 20;

/// What follows a line break looks like no line of its own: strangers write names with breaks.
constexpr const char* INDENT = "    ";

/// Users post their logs where they ask for help, and their home folder is called like them.
wxString WithoutHome(const wxString& text, const wxString& home)
{
	wxString shown;
	std::size_t position = 0; // of the text that is not shown yet
	std::size_t start = home.length() > 2 ? text.find(home) : text.npos;
	while (start != text.npos) {
		if (start == 0 || !wxIsalnum(text[start - 1])) { // else it is a longer path
			shown.append(text, position, start - position).append("~/");
			position = start + home.length();
		}
		start = text.find(home, std::max(position, start + 1));
	}
	return shown.append(text, position, text.npos);
}

void KeepBackup(const wxString& path)
{
	const CPath file(path);
	if (file.FileExists()) {
		CPath::RenameFile(file, file.AppendExt("bak"), true); // it may be too large to be copied
	}
}

} // namespace

CLogger::CLogger(const char* speaker) : m_speaker(speaker), m_home(wxGetHomeDir() + "/")
{
	SetLogSink(this);
}

CLogger::~CLogger()
{
	SetLogSink(nullptr);
	CloseLogfile();
}

void CLogger::OnLogLine(const wxString& text, const LogOptions& options)
{
	bool isFirst = false;
	{
		const std::scoped_lock lock(m_mutex);
		isFirst = m_waiting.empty();
		m_waiting.emplace_back(text, options);
	}
	if (wxThread::IsMain()) {
		WriteWaiting();
	} else if (isFirst) {
		CallAfter(&CLogger::WriteWaiting);
	}
}

void CLogger::WriteWaiting()
{
	std::vector<Line> lines;
	{
		const std::scoped_lock lock(m_mutex);
		lines.swap(m_waiting);
	}
	for (const Line& line : lines) {
		Write(line);
	}
	KeepWithinLimit();
}

void CLogger::KeepWithinLimit()
{
	if (m_limit != 0 && !m_saver.IsRunning() && m_file.IsOpen() && m_file.GetLength() > m_limit) {
		KeepBackup(m_fileName);
		(void)GoOn(platform::File::Mode::AppendNew);
	}
}

/// When that fails, the next line tries again: the disk was full, or too many files were open.
std::error_code CLogger::GoOn(platform::File::Mode mode)
{
	const std::error_code error = m_file.Open(ToNativePath(m_fileName), mode, platform::ACCESS_PRIVATE);
	if (!error && m_file.GetLength() == 0 && m_onNewFile) {
		m_onNewFile();
	}
	return error;
}

void CLogger::SetLimit(uint64_t bytes, std::function<void()> onNewFile)
{
	m_limit = bytes;
	m_onNewFile = std::move(onNewFile);
}

void CLogger::Reopen()
{
	if (m_fileName.empty()) {
		return;
	}
	WriteWaiting();
	(void)m_saver.Wait(CSaver::ENDLESS);
	if (const std::error_code error = GoOn(platform::File::Mode::Append)) {
		AddLogLine(CFormat("Cannot write the log file %s: %s") % m_fileName % ErrorText(error), LOG_CRITICAL);
	}
}

bool CLogger::BeginLogfile(const wxString& path)
{
	KeepBackup(path);
	return OpenLogfile(path);
}

bool CLogger::OpenLogfile(const wxString& path)
{
	CloseLogfile();
	if (const std::error_code error =
	        m_file.Open(ToNativePath(path), platform::File::Mode::AppendNew, platform::ACCESS_PRIVATE)) {
		AddLogLine(CFormat("Cannot write the log file %s: %s") % path % ErrorText(error), LOG_CRITICAL);
		return false;
	}
	m_fileName = path;
	FlushApplogBuffer();
	return true;
}

void CLogger::CloseLogfile()
{
	WriteWaiting();
	(void)m_saver.Wait(CSaver::ENDLESS);
	m_file.Close();
	m_fileName.clear();
}

void CLogger::Write(const Line& line)
{
	const auto& [text, options] = line;
	const wxString trimmed = WithoutHome(text, m_home).Trim();
	if (trimmed.empty()) {
		DoLine(" \n", options);
		return;
	}
	const wxString marker = !options.toGUI ? "." : options.critical ? "!" : " ";
	wxString head = marker + TimeStamp();
	for (CSeparatorTokenizer pieces(trimmed, '\n'); pieces.HasMore();) {
		if (const wxString piece = pieces.GetNextToken(); !piece.empty()) {
			DoLine(head + OneLine(piece) + "\n", options);
			head = marker + TimeStamp() + INDENT;
		}
	}
}

void CLogger::DoLine(const wxString& line, const LogOptions& options)
{
	const std::string bytes = line.utf8_string();
	{
		const std::scoped_lock lock(m_mutex);
		if (m_pending.size() + bytes.size() <= MAX_PENDING) {
			m_pending += bytes;
		} else {
			++m_lostLines;
		}
	}
	FlushApplogBuffer();
	if (m_echo || options.toStdout) {
		platform::PrintWithoutWaiting(bytes);
	}
	if (options.toGUI) {
		OnLineForView(line);
	}
}

void CLogger::FlushApplogBuffer()
{
	const bool isWriting = m_saver.IsRunning(); // still, and it goes on with what has come
	if (!isWriting && (m_fileName.empty() || (!m_file.IsOpen() && GoOn(platform::File::Mode::Append)))) {
		return;
	}
	m_saver.Start([this] { return WritePending(); });
	if (m_saver.Wait() && !m_saver.IsRunning() && m_lostLines > 0) {
		const wxString report = CFormat("%u log lines were lost") % std::exchange(m_lostLines, 0);
		Write({report, LOG_CRITICAL});
	}
}

bool CLogger::WritePending()
{
	std::unique_lock lock(m_mutex);
	const std::string bytes = m_pending;
	lock.unlock();
	// A full disk may take half a line: the rest follows when there is room again.
	std::size_t written = 0;
	const std::error_code error = m_file.Write(bytes.data(), bytes.size(), &written);
	lock.lock();
	m_pending.erase(0, written);
	return !error;
}

const wxString& CLogger::TimeStamp()
{
	const std::time_t now = std::time(nullptr);
	if (now != m_stampTime || m_stamp.empty()) {
		m_stampTime = now;
		platform::FollowTimeZone();
		m_stamp = wxDateTime(now).Format("%Y-%m-%d %H:%M:%S") + m_speaker + ": ";
	}
	return m_stamp;
}
