#include "libs/i2p/SamLogger.h"

#include <algorithm>
#include <cctype>

#include "libs/common/Format.h"

namespace {

CSamLogger g_silent;

constexpr std::size_t BYTES_PER_LINE = 16;

bool IsPrintable(uint8_t byte)
{
	return byte > ' ' && byte < 0x7F;
}

bool IsBlank(uint8_t byte)
{
	return byte == ' ' || (byte >= '\t' && byte <= '\r');
}

wxString DumpLine(std::string_view bytes, std::size_t offset)
{
	wxString numbers = CFormat("%08x  ") % offset;
	wxString characters;
	for (std::size_t i = 0; i < BYTES_PER_LINE; ++i) {
		if (offset + i < bytes.size()) {
			const auto byte = static_cast<uint8_t>(bytes[offset + i]);
			numbers += CFormat("%02x ") % byte;
			characters += IsPrintable(byte) ? static_cast<char>(byte) : IsBlank(byte) ? ' ' : '.';
		} else {
			numbers += "   ";
			characters += ' ';
		}
		if (i % 8 == 7) {
			numbers += ' ';
		}
	}
	return numbers + '|' + characters + "|\n";
}

} // namespace

SamLoggers g_samLoggers{&g_silent, &g_silent, &g_silent, &g_silent, &g_silent};

wxString SamHexDump(std::string_view bytes, const wxString& label, bool ok)
{
	wxString text;
	if (!label.empty()) {
		text = label + " - ok=" + (ok ? "true, " : "false, ");
	}
	text += CFormat("%d bytes\n") % bytes.size();
	for (std::size_t offset = 0; offset < bytes.size(); offset += BYTES_PER_LINE) {
		text += DumpLine(bytes, offset);
	}
	return text;
}

std::string HidePrivateKeys(std::string_view line)
{
	std::string shown(line);
	if (!line.starts_with("SESSION") && !line.starts_with("DEST")) {
		return shown;
	}
	for (const std::string_view key : {" DESTINATION=", " PRIV="}) {
		const std::size_t found = shown.find(key);
		if (found != shown.npos) {
			const std::size_t begin = found + key.size();
			const std::size_t end = std::min(shown.find_first_of(" \t\n", begin), shown.size());
			shown.replace(begin, end - begin, "...");
		}
	}
	return shown;
}
