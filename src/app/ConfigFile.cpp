#include "app/ConfigFile.h"

#include <algorithm>
#include <utility>

#include <wx/mstream.h>

#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"
#include "libs/platform/Access.h"
#include "libs/platform/File.h"
#include "libs/platform/ReplaceFile.h"

namespace {

void LogFailure(const char* format, const std::string& path, const std::error_code& error)
{
	AddLogLine(LogCategory::General, CFormat(format) % path.c_str() % error.message().c_str(), LOG_CRITICAL);
}

std::error_code ReadAll(const std::string& path, std::string& content)
{
	platform::File file;
	if (const std::error_code error = file.Open(path, platform::File::Mode::Read)) {
		return error == std::errc::no_such_file_or_directory ? std::error_code() : error;
	}
	content.resize(file.GetLength());
	std::size_t count = 0;
	const std::error_code error = file.Read(content.data(), content.size(), count);
	content.resize(count);
	return error;
}

/// The toolkit refuses a whole file for one byte that is not UTF-8. Such a line is taken as Latin-1.
std::string RepairedUTF8(const std::string& content)
{
	if (content.empty() || !wxString::FromUTF8(content).empty()) {
		return content;
	}
	std::string repaired;
	for (std::size_t start = 0; start < content.size();) {
		const std::size_t end = std::min(content.find('\n', start), content.size() - 1) + 1;
		const std::string line = content.substr(start, end - start);
		const bool valid = !wxString::FromUTF8(line).empty();
		repaired += valid ? line : wxString::From8BitData(line.data(), line.size()).utf8_string();
		start = end;
	}
	return repaired;
}

} // namespace

std::unique_ptr<CConfigFile> CConfigFile::Open(const wxString& path)
{
	const std::string name = ToNativePath(path);
	std::string content;
	if (const std::error_code error = ReadAll(name, content)) {
		LogFailure("Cannot read the configuration file %s: %s", name, error);
		return nullptr;
	}
	const std::error_code error = platform::MakePrivate(name);
	if (error && error != std::errc::no_such_file_or_directory) {
		LogFailure("Cannot hide the configuration file %s from others: %s", name, error);
	}
	const std::string text = RepairedUTF8(content);
	wxMemoryInputStream stream(text.data(), text.size());
	return std::unique_ptr<CConfigFile>(new CConfigFile(stream, name));
}

CConfigFile::CConfigFile(wxInputStream& content, std::string path)
    : wxFileConfig(content, wxConvUTF8), m_path(std::move(path))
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
	if (content == m_written) {
		return true;
	}
	if (const std::error_code error = platform::ReplaceFile(m_path, content, platform::ACCESS_PRIVATE)) {
		LogFailure("Cannot save the configuration file %s: %s", m_path, error);
		return false;
	}
	m_written = std::move(content);
	return true;
}
