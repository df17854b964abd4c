/*
 * Builds hex dumps as text, a line per 16 bytes with offset, digits and characters, and prints
 * them. The printing functions finish the whole text first and write it in one go.
 */
#include "libs/common/MemoryDump.h"

#include <algorithm>
#include <cstdio>

#include "libs/common/Format.h"

namespace {

constexpr std::size_t LINE_LENGTH = 16;

char Printable(uint8_t byte)
{
	// Tab to carriage return become blanks, so a line break in the data can't tear the dump apart.
	const bool isSpace = byte == ' ' || (byte >= '\t' && byte <= '\r');
	const bool isGraphic = byte > ' ' && byte < 0x7F;
	return isSpace ? ' ' : isGraphic ? static_cast<char>(byte) : '.';
}

wxString DumpLine(std::span<const uint8_t> line)
{
	wxString digits;
	wxString characters;
	// Runs over all 16 columns even for a short last line, which keeps the character column
	// aligned.
	for (std::size_t i = 0; i < LINE_LENGTH; ++i) {
		digits += i < line.size() ? CFormat("%02x ") % line[i] : wxString("   ");
		digits += i % 8 == 7 ? " " : "";
		characters += i < line.size() ? Printable(line[i]) : ' ';
	}
	return digits + "|" + characters + "|\n";
}

void Print(const wxString& text)
{
	const std::string bytes = text.utf8_string();
	std::fwrite(bytes.data(), 1, bytes.size(), stdout);
}

} // namespace

wxString DumpMemoryToText(std::span<const uint8_t> data, const wxString& title, bool ok)
{
	wxString text;
	if (!title.empty()) {
		text = title + " - ok=" + (ok ? "true, " : "false, ");
	}
	text += CFormat("%d bytes\n") % data.size();
	for (std::size_t offset = 0; offset < data.size(); offset += LINE_LENGTH) {
		// 20 bytes give a line of 16 and one of 4.
		const std::size_t length = std::min(LINE_LENGTH, data.size() - offset);
		text += CFormat("%08x  ") % offset + DumpLine(data.subspan(offset, length));
	}
	return text;
}

void DumpMemory(std::span<const uint8_t> data, const wxString& title, bool ok)
{
	Print(DumpMemoryToText(data, title, ok) + "\n");
}

void PrintHexWords(std::span<const uint32_t> words)
{
	wxString text;
	for (std::size_t i = 0; i < words.size(); ++i) {
		text += CFormat("%08x ") % words[i];
		text += i % 4 == 3 ? "\n" : "";
	}
	Print(text + "\n");
}
