/*
 * Takes paths and names apart, joins them and makes them fit for a disk, all on the text without
 * asking the file system. Limits of length are counted in native bytes, not characters, so
 * FitFileName measures with ToNativePath and cuts with CutToBytes. CleanupName removes what a disk
 * forbids but doesn't shorten; FitFileName shortens but doesn't remove forbidden characters.
 */
#include "libs/common/PathText.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <utility>

#include <wx/filename.h>

namespace {

constexpr wxChar SEPARATOR = '/';

/// Windows takes such a name for a device, whatever its ending, and disks of its kind may refuse it.
bool IsDeviceName(const wxString& name)
{
	// The blank before the dot goes too, so "aux .txt" is found as "AUX".
	wxString stem = name.BeforeFirst('.').Trim().Upper();
	const bool isNumbered = stem.length() == 4 && stem.Last() >= '1' && stem.Last() <= '9';
	if (isNumbered) {
		stem.RemoveLast();
		return stem == "COM" || stem == "LPT";
	}
	return stem == "CON" || stem == "PRN" || stem == "AUX" || stem == "NUL";
}

/// The first bytes of the name, up to the end of a character.
wxString CutToBytes(const wxString& name, std::size_t length)
{
	std::string bytes = ToNativePath(name);
	if (bytes.size() <= length) {
		return name;
	}
	std::size_t end = length;
	// A byte of the form 10xxxxxx continues a UTF-8 character, so the cut moves back to where that
	// character begins. "aé" is 61 C3 A9: cut to 2 bytes, it becomes "a". The limit of three steps
	// keeps a name that isn't UTF-8 from being eaten up.
	while (end + 3 > length && (bytes[end] & 0xC0) == 0x80) { // a character has at most four bytes
		--end;
	}
	bytes.resize(end);
	return {bytes.c_str(), *wxConvFileName};
}

/// Also what is shown as a blank.
bool IsBlank(char32_t character)
{
	constexpr std::u32string_view OTHERS =
	    U" \u115F\u1160\u1680\u2000\u2001\u2002\u2003\u2004\u2005\u2006\u2007\u2008\u2009\u200A\u2028"
	    U"\u2029\u202F\u205F\u2800\u3000\u3164\uFFA0";
	return character < 0x20 || (character >= 0x7F && character <= 0xA0) ||
	       OTHERS.find(character) != OTHERS.npos;
}

/// It takes no room.
bool IsInvisible(char32_t character)
{
	using Range = std::pair<char32_t, char32_t>;
	constexpr std::array<Range, 14> RANGES{{{0xAD, 0xAD}, {0x34F, 0x34F}, {0x61C, 0x61C}, {0x17B4, 0x17B5},
	    {0x180B, 0x180F}, {0x200B, 0x200F}, {0x202A, 0x202E}, {0x2060, 0x206F}, {0xFE00, 0xFE0F},
	    {0xFEFF, 0xFEFF}, {0xFFF0, 0xFFFB}, {0x1BCA0, 0x1BCA3}, {0x1D173, 0x1D17A}, {0xE0000, 0xE0FFF}}};
	return std::ranges::any_of(
	    RANGES, [=](const Range& range) { return range.first <= character && character <= range.second; });
}

/// Behind a long gap an ending is out of sight, as in "film.avi            .exe".
wxString CloseGaps(const wxString& name)
{
	constexpr std::size_t LONGEST_GAP = 3;
	wxString result;
	std::size_t gap = 0;
	for (const wxUniChar character : name) {
		const auto code = static_cast<char32_t>(character.GetValue());
		const bool isBlank = IsBlank(code);
		// An invisible character neither lengthens nor ends the gap; otherwise one after every
		// third blank would let a gap of any width through.
		gap = isBlank ? gap + 1 : IsInvisible(code) ? gap : 0;
		if (!isBlank || gap <= LONGEST_GAP) {
			result += character;
		}
	}
	return result;
}

} // namespace

wxString StripSeparators(const wxString& path, wxString::stripType end)
{
	wxASSERT((end == wxString::leading) || (end == wxString::trailing));
	if (end == wxString::leading) {
		const std::size_t first = path.find_first_not_of(SEPARATOR);
		return first == path.npos ? wxString() : path.substr(first);
	}
	return path.substr(0, path.find_last_not_of(SEPARATOR) + 1); // npos + 1 is 0
}

wxString JoinPaths(const wxString& directory, const wxString& file)
{
	if (directory.empty() || file.empty()) {
		return directory + file;
	}
	// "a/" and "/b" give "a/b", and the root with "b" gives "/b".
	return StripSeparators(directory, wxString::trailing) + SEPARATOR +
	       StripSeparators(file, wxString::leading);
}

SplitPath DoSplitPath(const wxString& path)
{
	SplitPath result;
	wxString extension;
	bool hasExtension = false;
	wxFileName::SplitPath(path, nullptr, &result.directory, &result.file, &extension, &hasExtension);
	if (hasExtension) {
		// The dot is put back even for an empty extension, so "name." stays as it is.
		result.file += '.' + extension;
	}
	return result;
}

bool IsFileName(const wxString& name)
{
	// The backslash is refused as well, since it separates directories on Windows.
	const auto isForbidden = [](wxUniChar c) { return c == '/' || c == '\\' || c < 0x20 || c == 0x7F; };
	return !wxString(name).Trim().empty() && name != "." && name != ".." &&
	       std::ranges::none_of(name, isForbidden);
}

wxString CleanupName(const wxString& name, bool keepSpaces, bool isFAT32)
{
	constexpr std::wstring_view FORBIDDEN_ON_FAT32 = L"\"\\*:<>?|";
	wxString result;
	result.reserve(name.length());
	for (const wxUniChar character : name) {
		if (character == SEPARATOR || character < 0x20 ||
		    (isFAT32 && FORBIDDEN_ON_FAT32.find(character) != wxString::npos)) {
			continue;
		}
		if (character == ' ' && !keepSpaces) {
			result += "%20";
		} else {
			result += character;
		}
	}
	if (isFAT32) {
		result.resize(result.find_last_not_of(". ") + 1); // npos + 1 is 0
	}
	// Tested after the cleaning, which can itself produce such a name: "C?ON" becomes "CON" and
	// then "_CON".
	return isFAT32 && IsDeviceName(result) ? "_" + result : result;
}

wxString FitFileName(const wxString& name, const wxString& postfix, std::size_t longest)
{
	const bool usable = !wxString(name).Trim().empty() && name != "." && name != "..";
	wxString stem = usable ? CloseGaps(name) : wxString("Unknown");
	wxString extension;
	const std::size_t dot = stem.rfind('.');
	// An ending of half the limit or more counts as part of the stem and may be cut. A dot in
	// front marks a hidden file, not an extension.
	if (dot != stem.npos && dot != 0 && ToNativePath(stem.substr(dot)).size() < longest / 2) {
		extension = stem.substr(dot);
		stem.resize(dot);
	}
	const wxString ending = postfix + extension;
	// The ending is kept whole and only the stem gives way: of 255 bytes, "_1" and ".txt" take 6
	// and leave 249. The postfix must be short enough for the ending to stay below the limit.
	return CutToBytes(stem, longest - ToNativePath(ending).size()) + ending;
}

std::string ToNativePath(const wxString& path)
{
	const wxScopedCharBuffer bytes = path.mb_str(*wxConvFileName);
	return {bytes.data(), bytes.length()};
}
