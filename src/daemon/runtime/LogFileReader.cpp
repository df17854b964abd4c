#include "daemon/runtime/LogFileReader.h"

#include <array>

#include "libs/common/PathText.h"

CLogFileReader::CLogFileReader(const wxString& path) : m_path(ToNativePath(path))
{
	Reset();
}

void CLogFileReader::Reset()
{
	m_buffer.clear();
	m_next = 0;
	static_cast<void>(m_file.Open(m_path, platform::File::Mode::Read)); // without a file there are no lines
}

bool CLogFileReader::GetString(wxString& out)
{
	for (;;) {
		const std::size_t end = m_buffer.find('\n', m_next);
		if (end == m_buffer.npos) {
			if (!ReadBlock()) {
				return false;
			}
			continue;
		}
		const std::size_t begin = std::exchange(m_next, end + 1);
		if (m_buffer[begin] != '.') {
			out = wxString::FromUTF8(m_buffer.data() + begin, m_next - begin);
			return true;
		}
	}
}

bool CLogFileReader::ReadBlock()
{
	m_buffer.erase(0, std::exchange(m_next, 0));
	std::array<char, 4096> block{};
	std::size_t count = 0;
	if (!m_file.IsOpen() || m_file.Read(block.data(), block.size(), count)) {
		return false;
	}
	m_buffer.append(block.data(), count);
	return count > 0;
}
