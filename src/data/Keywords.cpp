/*
 * Turns file names and other texts into words that can be compared. A text is first brought to a
 * common form, in which accents are composed, invisible marks dropped and signs unified; then it
 * is put in lower case and split, at separators by GetWords or at every sign by GetParts.
 * GetFileKeywords joins both results with the words of a less changed form. Two texts match only
 * if both went through the same steps, so a change to one step alters the words of all callers.
 */
#include "data/Keywords.h"

#include <algorithm>
#include <cstdlib>
#include <memory>

#include <utf8proc.h>
#include <wx/crt.h>

#include "libs/common/Path.h"
#include "libs/platform/LetterCase.h"

namespace {

constexpr std::size_t MIN_BYTES = 3; ///< one character of Chinese is a word, two Latin letters are not

// Any three characters count as a type, known or not. The comparison is exact: "jpeg" is one,
// "JPEG" and "html" are not.
bool IsTypeExtension(const wxString& extension)
{
	return extension.length() == 3 || extension == "7z" || extension == "rm" || extension == "jpeg" ||
	       extension == "mpeg";
}

CPath StripFileTypeExtension(const CPath& name)
{
	const wxString extension = name.GetExt();
	// "a.tar.gz" becomes "a", but "a.txt.gz" becomes "a.txt": only "tar" is taken off as a second
	// extension.
	if (extension == "gz" || extension == "bz2") {
		const CPath packed = name.RemoveExt();
		return packed.GetExt() == "tar" ? packed.RemoveExt() : packed;
	}
	return IsTypeExtension(extension) ? name.RemoveExt() : name;
}

bool IsPlain(wxUniChar character)
{
	return character >= ' ' && character <= '~';
}

utf8proc_category_t GetCategory(wxUniChar character)
{
	return utf8proc_category(static_cast<utf8proc_int32_t>(character.GetValue()));
}

/// Strangers send hundreds of accents in a row, which take long to sort. No language has so many.
bool HasEndlessAccents(const wxString& text)
{
	constexpr unsigned MANY = 30;
	unsigned accents = 0;
	return std::any_of(text.begin(), text.end(), [&accents](wxUniChar character) {
		const utf8proc_category_t category = GetCategory(character);
		// The three categories of combining marks follow one another in utf8proc's enumeration.
		// Any other character sets the count back to 0, so 30 accents in a row pass and the 31st
		// ends the search.
		const bool isAccent = category >= UTF8PROC_CATEGORY_MN && category <= UTF8PROC_CATEGORY_ME;
		accents = isAccent ? accents + 1 : 0;
		return accents > MANY;
	});
}

/// Puts a letter and its accents together, which some systems keep apart.
wxString Compose(const wxString& text)
{
	if (HasEndlessAccents(text)) {
		return text;
	}
	const std::string utf8 = text.utf8_string();
	// utf8proc_map allocates the result with malloc, hence the owner that calls free. On an error
	// the pointer stays null, which free accepts. An "e" followed by U+0301 comes back as the
	// single character U+00E9.
	utf8proc_uint8_t* composed = nullptr;
	const utf8proc_ssize_t length = utf8proc_map(reinterpret_cast<const utf8proc_uint8_t*>(utf8.data()),
	    static_cast<utf8proc_ssize_t>(utf8.size()), &composed,
	    static_cast<utf8proc_option_t>(UTF8PROC_STABLE | UTF8PROC_COMPOSE));
	const std::unique_ptr<utf8proc_uint8_t, decltype(&std::free)> owner(composed, &std::free);
	return length < 0 ? text // it is no UTF-8
	                  : wxString::FromUTF8(
	                        reinterpret_cast<const char*>(composed), static_cast<std::size_t>(length));
}

/// It only says in which order a text is read or where a line may end. Pages and other programs put such
/// marks into names, and whoever copies one has them with it.
bool IsInvisibleMark(wxUniChar character)
{
	constexpr std::u32string_view MARKS =
	    U"\u00AD\u061C\u200B\u200E\u200F\u202A\u202B\u202C\u202D\u202E\u2060"
	    U"\u2066\u2067\u2068\u2069\uFEFF";
	return MARKS.find(static_cast<char32_t>(character.GetValue())) != MARKS.npos;
}

/// The sign of a keyboard that means the same.
wxUniChar ToCommonSign(wxUniChar character)
{
	constexpr std::u32string_view APOSTROPHES =
	    U"\u00B4\u02B9\u02BB\u02BC\u2018\u2019\u201A\u201B\u2032\u2035\uFF07";
	constexpr std::u32string_view QUOTES =
	    U"\u00AB\u00BB\u201C\u201D\u201E\u201F\u2033\u2036\u301D\u301E\u301F\uFF02";
	constexpr std::u32string_view DASHES = U"\u2010\u2011\u2012\u2013\u2014\u2015\u2212\uFE58\uFE63\uFF0D";
	const char32_t value = character.GetValue();
	if (APOSTROPHES.find(value) != APOSTROPHES.npos) {
		return '\'';
	}
	if (QUOTES.find(value) != QUOTES.npos) {
		return '"';
	}
	if (DASHES.find(value) != DASHES.npos) {
		return '-';
	}
	// Tabs, line breaks and no-break spaces all become a plain space.
	return wxIsspace(character) || GetCategory(character) == UTF8PROC_CATEGORY_ZS ? wxUniChar(' ')
	                                                                              : character;
}

/// Whether the character stands between words, not in them.
bool IsSign(wxUniChar character)
{
	const utf8proc_category_t category = GetCategory(character);
	// The range takes in punctuation, symbols, separators and control characters, which are
	// neighbours in the enumeration. Letters, accents and digits lie before it.
	return category >= UTF8PROC_CATEGORY_PC && category <= UTF8PROC_CATEGORY_CC;
}

bool IsLongEnough(const wxString& word)
{
	// Counts bytes of UTF-8, not characters: "ab" has 2 and is too short, "né" has 3 and is long
	// enough.
	return word.utf8_string().size() >= MIN_BYTES;
}

} // namespace

std::vector<wxString> SplitWords(const wxString& text, const char* separators)
{
	std::vector<wxString> words;
	std::size_t start = text.find_first_not_of(separators);
	while (start != text.npos) {
		// For the last word find_first_of gives npos, which becomes the text's length; the next
		// search then starts at the end, finds nothing and ends the loop. Separators in a row give
		// no empty words.
		const std::size_t end = std::min(text.find_first_of(separators, start), text.length());
		words.push_back(text.substr(start, end - start));
		start = text.find_first_not_of(separators, end);
	}
	return words;
}

wxString ToLowerCase(const wxString& text)
{
	// Maps one character to one, so the length stays the same even where a language would write
	// two letters.
	std::wstring lower = text.ToStdWstring();
	std::ranges::transform(lower, lower.begin(), platform::ToLower);
	return lower;
}

wxString ToCommonForm(const wxString& text)
{
	// A shortcut for the common case: printable ASCII would come out of the steps below unchanged.
	if (std::all_of(text.begin(), text.end(), IsPlain)) {
		return text;
	}
	wxString common;
	for (const wxUniChar character : Compose(text)) {
		// Marks are dropped, not replaced by a space, so a word with U+200B inside stays one word.
		if (!IsInvisibleMark(character)) {
			common += ToCommonSign(character);
		}
	}
	return common;
}

wxString ToComparableForm(const wxString& text)
{
	return ToLowerCase(ToCommonForm(text));
}

// Keeps upper and lower case, unlike ToComparableForm.
wxString GetPublicName(const CPath& fileName)
{
	return ToCommonForm(fileName.GetPrintable());
}

std::vector<wxString> GetWords(const wxString& text, bool allowDuplicates)
{
	std::vector<wxString> words;
	for (const wxString& word : SplitWords(ToComparableForm(text))) {
		if (IsLongEnough(word)) {
			if (!allowDuplicates) {
				// Removes the earlier one, so a repeated word keeps its last place: one, two, one
				// gives two, one.
				std::erase(words, word);
			}
			words.push_back(word);
		}
	}
	return words;
}

// Splits at every character that IsSign accepts and keeps short pieces too: "don't stop" gives
// "don", "t" and "stop". Callers must sort out by length themselves.
std::vector<wxString> GetParts(const wxString& text)
{
	std::vector<wxString> parts;
	bool isInside = false;
	for (const wxUniChar character : ToComparableForm(text)) {
		if (IsSign(character)) {
			isInside = false;
			continue;
		}
		// The first character after a sign, or of the text, opens a new part. Signs in a row
		// therefore make no empty ones.
		if (!isInside) {
			parts.emplace_back();
		}
		parts.back() += character;
		isInside = true;
	}
	return parts;
}

std::vector<wxString> GetFileKeywords(const CPath& fileName)
{
	// The extension goes first, or "mp3" would become a keyword of every such file.
	const wxString name = StripFileTypeExtension(fileName).GetPrintable();
	std::vector<wxString> keywords = GetWords(name, false);
	// Adds only words that are long enough and not there yet, so the order of the calls decides
	// the order of the keywords.
	const auto add = [&keywords](const std::vector<wxString>& words) {
		for (const wxString& word : words) {
			if (IsLongEnough(word) && std::ranges::find(keywords, word) == keywords.end()) {
				keywords.push_back(word);
			}
		}
	};
	add(GetParts(name));
	// Skips ToCommonForm, so a curved apostrophe stays in its word. For a name in plain ASCII this
	// adds nothing that GetWords hasn't found.
	add(SplitWords(ToLowerCase(Compose(name)))); // older nodes look for the signs as they stand
	return keywords;
}
