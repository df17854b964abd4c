/*
 * Hands out the whole lines of a growing log. ReadBlock appends raw bytes to a buffer, GetString
 * cuts lines from it, and what has no line end yet stays there until more is read. Buffer and file
 * position move together, so Commit and Rollback need to remember just one offset.
 */
#include "daemon/runtime/LogFileReader.h"

#include <algorithm>
#include <array>
#include <utility>

#include "libs/common/PathText.h"

CLogFileReader::CLogFileReader(const wxString& path) : m_path(ToNativePath(path))
{
	Reset();
}

void CLogFileReader::Reset()
{
	static_cast<void>(m_file.Open(m_path, platform::File::Mode::ReadQuietly)); // else ReadBlock tries again
	m_hasSuccessor = false;
	GoTo(0);
	// Else Rollback would seek to an offset that belonged to the previous file.
	Commit();
}

void CLogFileReader::SkipToLast(unsigned lines)
{
	uint64_t start = 0;
	std::array<char, 65536> block{};
	unsigned lineEnds = 0;
	for (uint64_t at = m_file.IsOpen() ? m_file.GetLength() : 0; at > 0 && start == 0;) {
		const std::size_t size = std::min<uint64_t>(at, block.size());
		at -= size;
		std::size_t count = 0;
		if (m_file.Seek(at) || m_file.Read(block.data(), size, count)) {
			break;
		}
		while (count > 0 && start == 0) {
			--count;
			// the first one from behind ends the last line
			if (block[count] == '\n' && ++lineEnds > lines) {
				// With lines = 2 and the text "a\nb\nc\n", the third line end from behind is at 1,
				// so reading starts at 2, with b. If there are fewer lines, start stays 0.
				start = at + count + 1;
			}
		}
	}
	GoTo(start);
	Commit();
}

void CLogFileReader::GoTo(uint64_t position)
{
	m_buffer.clear();
	m_next = 0;
	m_position = position;
	if (m_file.IsOpen()) {
		static_cast<void>(m_file.Seek(position));
	}
}

bool CLogFileReader::GetString(wxString& out)
{
	for (;;) {
		const std::size_t end = m_buffer.find('\n', m_next);
		if (end == m_buffer.npos) {
			if (ReadBlock()) {
				continue;
			}
			if (!m_hasSuccessor) {
				return false;
			}
			Reset();
			continue;
		}
		const std::size_t begin = std::exchange(m_next, end + 1);
		// Lines that are left out count too, as this is an offset in the file.
		m_position += m_next - begin;
		if (m_buffer[begin] != '.') {
			out = wxString::FromUTF8(m_buffer.data() + begin, m_next - begin);
			return true;
		}
	}
}

bool CLogFileReader::ReadBlock()
{
	if (m_file.IsOpen() && m_file.GetLength() < m_position) { // somebody has emptied it
		Reset();
	}
	// Drops the lines already taken, but keeps the beginning of an unfinished one.
	m_buffer.erase(0, std::exchange(m_next, 0));
	std::array<char, 4096> block{};
	std::size_t count = 0;
	if ((!m_file.IsOpen() && m_file.Open(m_path, platform::File::Mode::ReadQuietly)) ||
	    m_file.Read(block.data(), block.size(), count)) {
		return false;
	}
	m_buffer.append(block.data(), count);
	return count > 0;
}
