#include "app/ConfigFile.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include <wx/log.h>
#include <wx/mstream.h>

#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/SeparatorTokenizer.h"
#include "libs/common/TextEncoding.h"
#include "libs/platform/Access.h"
#include "libs/platform/File.h"
#include "libs/platform/ReplaceFile.h"

namespace {

void LogFailure(const char* format, const CPath& path, const std::error_code& error)
{
	AddLogLine(CFormat(format) % path.GetPrintable() % ErrorText(error), LOG_CRITICAL_CONSOLE);
}

/// False for what a crash or a full disk leaves behind: an empty file, or one with other bytes in it.
bool IsWhole(std::string_view content)
{
	return content.find('=') != content.npos && content.find('\0') == content.npos;
}

/// The settings, or those of the last run when they are damaged and that has left a good backup.
std::string Repair(const std::string& stored, const CPath& backup)
{
	std::string content;
	if (IsWhole(stored) || platform::ReadWholeFile(backup.GetNative(), content) || !IsWhole(content)) {
		return stored;
	}
	AddLogLine(
	    CFormat("The configuration file is damaged. Its backup takes its place: %s") % backup.GetPrintable(),
	    LOG_CRITICAL_CONSOLE);
	return content;
}

/// Without the byte-order mark that some editors write.
wxString TextOf(std::string_view content)
{
	content.remove_prefix(content.starts_with(UTF8_MARK) ? UTF8_MARK.size() : 0);
	return TextOfLines(content);
}

std::vector<wxString> GetLines(const std::string& content)
{
	std::vector<wxString> lines;
	const wxString text = TextOf(content);
	for (CSeparatorTokenizer pieces(text, '\n'); pieces.HasMore();) {
		lines.push_back(pieces.GetNextTrimmed());
	}
	return lines;
}

bool IsGroup(const wxString& line)
{
	return line.StartsWith("[") && line.EndsWith("]");
}

bool CanBeRead(const wxString& line)
{
	return line.empty() || line.StartsWith("#") || line.StartsWith(";") || IsGroup(line) ||
	       line.Contains("=");
}

/// What a slip of the user or a cut has left: the toolkit reads around it, and the next save would make the
/// loss a lasting one.
std::optional<wxString> FindLoss(const std::string& stored, const std::string& backup)
{
	const std::vector<wxString> lines = GetLines(stored);
	if (const auto found = std::ranges::find_if_not(lines, CanBeRead); found != lines.end()) {
		return (CFormat("line %u can't be read") % (found - lines.begin() + 1)).GetString();
	}
	for (const wxString& line : GetLines(backup)) {
		if (IsGroup(line) && std::ranges::find(lines, line) == lines.end()) {
			return "its backup has a group " + line + ", and it has none";
		}
	}
	return std::nullopt;
}

/// Under the first free number, unless one of them has this content already.
CPath KeepCopy(const CPath& path, const std::string& content)
{
	for (unsigned number = 1;; ++number) {
		const CPath copy = path.AppendExt(CFormat("%u") % number);
		std::string there;
		if (!copy.FileExists()) {
			if (const std::error_code error = platform::ReplaceFile(copy.GetNative(), content)) {
				LogFailure("Cannot keep a copy of the configuration file as %s: %s", copy, error);
			}
			return copy;
		}
		if (!platform::ReadWholeFile(copy.GetNative(), there) && there == content) {
			return copy;
		}
	}
}

void KeepWhatMayBeLost(const CPath& path, const std::string& stored, const CPath& backup)
{
	std::string old;
	(void)platform::ReadWholeFile(backup.GetNative(), old);
	const std::optional<wxString> loss = FindLoss(stored, old);
	if (!loss) {
		return;
	}
	AddLogLine(CFormat("Settings may be missing in %s: %s. It is kept as %s.") % path.GetPrintable() % *loss %
	               KeepCopy(path, stored).GetPrintable(),
	    LOG_CRITICAL_CONSOLE);
	if (!old.empty()) {
		AddLogLine(
		    CFormat("The settings of the last run are kept as %s.") % KeepCopy(backup, old).GetPrintable(),
		    LOG_CRITICAL_CONSOLE);
	}
}

/// Settings that begin anew become the next backup: the one that is there needs another name.
void PutAside(const CPath& backup)
{
	for (unsigned number = 1; backup.FileExists(); ++number) {
		const CPath kept = backup.AppendExt(CFormat("%u") % number);
		if (kept.FileExists()) {
			continue;
		}
		if (CPath::RenameFile(backup, kept)) {
			AddLogLine(CFormat("All settings begin anew. A backup of the old ones is kept: %s") %
			               kept.GetPrintable(),
			    LOG_CRITICAL_CONSOLE);
		}
		return;
	}
}

} // namespace

std::unique_ptr<CConfigFile> CConfigFile::Open(const wxString& name)
{
	const CPath path(name);
	const CPath backup = path.AppendExt("bak");
	std::string stored;
	if (const std::error_code error = platform::ReadWholeFile(path.GetNative(), stored)) {
		if (error != std::errc::no_such_file_or_directory) {
			LogFailure("Cannot read the configuration file %s: %s", path, error);
			return nullptr;
		}
		PutAside(backup);
	} else if (const std::error_code denied = platform::MakePrivate(path.GetNative())) {
		LogFailure("Cannot hide the configuration file %s from others: %s", path, denied);
	}
	if (IsWhole(stored)) {
		KeepWhatMayBeLost(path, stored, backup);
	}
	// The toolkit refuses a whole file for one byte that is not UTF-8, and the first group for a mark before
	// it.
	const std::string text = TextOf(Repair(stored, backup)).utf8_string();
	wxMemoryInputStream stream(text.data(), text.size());
	// The toolkit takes a group that stands twice for a mistake in the program.
	const wxAssertHandler_t handler = wxSetAssertHandler(nullptr);
	const wxLogNull quiet; // it complains of lines without the name of their file
	std::unique_ptr<CConfigFile> config(new CConfigFile(stream, path));
	wxSetAssertHandler(handler);
	config->m_stored = std::move(stored);
	return config;
}

CConfigFile::CConfigFile(wxInputStream& content, const CPath& path)
    : wxFileConfig(content, wxConvUTF8), m_path(path)
{
	SetExpandEnvVars(false);
}

bool CConfigFile::Flush(bool)
{
	return FlushInBackground() && m_saver.Wait();
}

bool CConfigFile::DeleteGroup(const wxString& key)
{
	if (!wxFileConfig::DeleteGroup(key)) {
		return false;
	}
	++m_deletedGroups;
	return true;
}

bool CConfigFile::FlushInBackground()
{
	const std::optional<std::string> content = Build();
	if (content && IsNew(*content)) {
		m_stored = *content;
		m_saver.Start([this, next = m_stored, deleted = m_deletedGroups] { return Store(next, deleted); });
	}
	return content.has_value();
}

std::optional<std::string> CConfigFile::Build()
{
	wxMemoryOutputStream stream;
	if (!Save(stream, wxConvUTF8)) {
		return std::nullopt;
	}
	std::string content(stream.GetSize(), '\0');
	stream.CopyTo(content.data(), content.size());
	return content;
}

bool CConfigFile::IsNew(const std::string& content)
{
	return !m_isGivenUp &&
	       (content != m_stored || m_saver.HasFailed() || (!content.empty() && !m_path.FileExists()));
}

bool CConfigFile::Store(const std::string& content, unsigned deletedGroups)
{
	const std::error_code error = platform::ReplaceFile(m_path.GetNative(), content);
	const bool hasFailedBefore = std::exchange(m_hasFailed, static_cast<bool>(error));
	if (!error) {
		if (std::exchange(m_deletedInBackup, deletedGroups) != deletedGroups) {
			(void)platform::ReplaceFile(m_path.AppendExt("bak").GetNative(), content);
		}
	} else if (!hasFailedBefore) {
		LogFailure("Cannot save the configuration file %s: %s", m_path, error);
	}
	return !error;
}
