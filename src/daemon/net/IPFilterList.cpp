/*
 * Reads the text of a filter list and yields one range for each call of Lex. A line is tried as a
 * range with a level first, then as a description with a range behind a colon. Blank lines and
 * comments are skipped, unreadable ones counted.
 */
#include "daemon/net/IPFilterList.h"

#include <algorithm>
#include <charconv>
#include <string>

#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

constexpr std::string_view BLANKS = " \t\r";

/// Takes a line apart from left to right. Once something doesn't fit, nothing does any more.
class LineReader {
public:
	explicit LineReader(std::string_view line) : m_rest(line) {}

	[[nodiscard]] bool IsOk() const { return m_isOk; }

	uint32_t ScanIPAddress()
	{
		SkipBlanks();
		uint32_t address = ReadByte();
		for (int i = 0; i < 3; ++i) {
			Expect('.');
			address = address << 8 | ReadByte();
		}
		SkipBlanks();
		return address;
	}

	uint8_t ReadLevel()
	{
		SkipBlanks();
		const uint8_t level = ReadByte();
		SkipBlanks();
		return level;
	}

	void Expect(char character)
	{
		m_isOk = m_isOk && m_rest.starts_with(character);
		m_rest.remove_prefix(m_isOk ? 1 : 0);
	}

private:
	void SkipBlanks() { m_rest.remove_prefix(std::min(m_rest.find_first_not_of(BLANKS), m_rest.size())); }

	uint8_t ReadByte()
	{
		uint8_t value = 0;
		// Reads decimal digits and fails when there are none or the number exceeds 255.
		const auto [end, error] = std::from_chars(m_rest.data(), m_rest.data() + m_rest.size(), value);
		m_isOk = m_isOk && error == std::errc{};
		m_rest.remove_prefix(static_cast<std::size_t>(end - m_rest.data()));
		return value;
	}

	std::string_view m_rest;
	bool m_isOk = true;
};

std::optional<IPFilterEntry> ReadRangeWithLevel(std::string_view line)
{
	LineReader in(line);
	IPFilterEntry entry;
	entry.first = in.ScanIPAddress();
	in.Expect('-');
	entry.last = in.ScanIPAddress();
	in.Expect(',');
	entry.level = in.ReadLevel();
	in.Expect(',');
	// What follows the second comma is not looked at.
	return in.IsOk() ? std::optional(entry) : std::nullopt;
}

/// The range stands behind the last colon that has one; descriptions may hold colons too.
std::optional<IPFilterEntry> ReadDescribedRange(std::string_view line)
{
	for (std::size_t colon = line.rfind(':'); colon != std::string_view::npos; colon = line.rfind(':')) {
		LineReader in(line.substr(colon + 1));
		IPFilterEntry entry;
		entry.first = in.ScanIPAddress();
		in.Expect('-');
		entry.last = in.ScanIPAddress();
		if (in.IsOk()) {
			return entry;
		}
		// Cuts off the colon that failed, so each round has a shorter line and the loop ends.
		line = line.substr(0, colon);
	}
	return std::nullopt;
}

} // namespace

// An empty result means the end of the text, never a bad line.
std::optional<IPFilterEntry> IPFilterScanner::Lex()
{
	while (!m_text.empty()) {
		const std::size_t end = std::min(m_text.find('\n'), m_text.size());
		const std::string_view line = m_text.substr(0, end);
		// The last line may lack its line break; the limit keeps the cut within the text.
		m_text.remove_prefix(std::min(end + 1, m_text.size()));
		++m_line;
		const std::size_t start = line.find_first_not_of(BLANKS);
		if (start == std::string_view::npos || line[start] == '#') {
			continue;
		}
		std::optional<IPFilterEntry> entry = ReadRangeWithLevel(line);
		if (!entry) {
			entry = ReadDescribedRange(line);
		}
		if (entry) {
			return entry;
		}
		++m_malformed;
		LOG_DEBUG(LogCategory::IPFilter, CFormat("error in line %d: %s") % m_line % std::string(line, 0, 1));
	}
	return std::nullopt;
}
