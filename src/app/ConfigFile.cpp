#include "app/ConfigFile.h"

#include <utility>

#include <wx/mstream.h>

#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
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
	const std::string content = Repair(stored, backup);
	// The toolkit refuses a whole file for one byte that is not UTF-8, and the first group for a byte-order
	// mark, which some editors write.
	std::string_view lines = content;
	lines.remove_prefix(lines.starts_with(UTF8_MARK) ? UTF8_MARK.size() : 0);
	const std::string text = TextOfLines(lines).utf8_string();
	wxMemoryInputStream stream(text.data(), text.size());
	// The toolkit takes a group that stands twice for a mistake in the program.
	const wxAssertHandler_t handler = wxSetAssertHandler(nullptr);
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
	wxMemoryOutputStream stream;
	if (!Save(stream, wxConvUTF8)) {
		return false;
	}
	std::string content(stream.GetSize(), '\0');
	stream.CopyTo(content.data(), content.size());
	if (content == m_stored && (content.empty() || m_path.FileExists())) {
		return true;
	}
	if (const std::error_code error =
	        platform::ReplaceFile(m_path.GetNative(), content, platform::ACCESS_PRIVATE)) {
		if (!std::exchange(m_hasFailed, true)) {
			LogFailure("Cannot save the configuration file %s: %s", m_path, error);
		}
		return false;
	}
	m_hasFailed = false;
	m_stored = std::move(content);
	return true;
}
