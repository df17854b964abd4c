/*
 * Parses a printf-like format once into fields and fills them as arguments arrive. The
 * constructors run Init, which records each field's place, options and argument number. Each
 * operator% ends in Bind, which counts the arguments and has the ProcessArgument overload for the
 * value's type print it into the fields with that number. GetString then joins the plain text and
 * the filled fields, so the order of the % calls decides which field gets what.
 */
#include "libs/common/Format.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cinttypes>
#include <cstdio>
#include <optional>
#include <string_view>

#include "libs/common/ErrorText.h"

namespace {

using std::wstring_view;

constexpr wstring_view CONVERSIONS = L"ACEFGSXacdefgimnopsux";
// The conversions and '%' itself, so that "%%" is found as one field and a new '%' stops an
// unfinished one.
constexpr wstring_view FIELD_ENDS = L"%ACEFGSXacdefgimnopsux";
constexpr wstring_view FLAGS = L" #'+-0I";
constexpr wstring_view LENGTH_CHARACTERS = L"hlLqjzt";
// A run of length characters must equal one of these as a whole: "ll" passes, "lh" does not. The
// empty entry is for fields without a length.
constexpr std::array<wstring_view, 10> LENGTHS{L"", L"hh", L"h", L"l", L"ll", L"L", L"z", L"j", L"t", L"q"};

/// No field is meant to be wider; a format text with a slip in it must not take all memory.
constexpr unsigned MAX_NUMBER = 9999;

constexpr wxChar REPLACEMENT_CHARACTER = 0xFFFD;

wxString ToText(wstring_view text)
{
	return {text.data(), text.size()};
}

/// Much faster than the toolkit's converter, for ASCII only.
wxString Widen(std::string_view text)
{
	return ToText(std::wstring(text.begin(), text.end()));
}

bool IsAscii(std::string_view text)
{
	return std::ranges::all_of(text, [](char character) { return character >= 0; });
}

/// Takes characters from the front of a field.
class FieldReader {
public:
	explicit FieldReader(wstring_view field) : m_rest(field) {}

	[[nodiscard]] wxChar Next() const { return m_rest.empty() ? 0 : m_rest.front(); }
	[[nodiscard]] bool AtNumber() const { return Next() >= '1' && Next() <= '9'; }

	bool Take(wxChar character)
	{
		// Next gives 0 at the end as well, so the test for emptiness keeps remove_prefix from
		// running past it.
		const bool found = Next() == character && !m_rest.empty();
		m_rest.remove_prefix(found ? 1 : 0);
		return found;
	}

	wstring_view TakeAll(wstring_view characters)
	{
		const wstring_view found = m_rest.substr(0, m_rest.find_first_not_of(characters));
		m_rest.remove_prefix(found.size());
		return found;
	}

	unsigned TakeNumber()
	{
		unsigned number = 0;
		for (const wxChar digit : TakeAll(L"0123456789")) {
			// Limiting at each digit keeps the product small, at most 99999, so a long run of
			// digits cannot overflow.
			number = std::min(number * 10 + static_cast<unsigned>(digit - '0'), MAX_NUMBER);
		}
		return number;
	}

private:
	wstring_view m_rest;
};

/// The field is % [argument$] [flag] [width] [.precision] [length] conversion. False when it is not.
bool ParseField(wstring_view text, FormatSpecifier& field)
{
	FieldReader reader(text);
	reader.Take('%');
	// A number at the front is an argument only if '$' follows: "%2$5d" is argument 2 with width
	// 5, "%12d" is width 12. In "%05d" the 0 is no number start, so it is read as the flag below.
	if (reader.AtNumber()) {
		const unsigned number = reader.TakeNumber();
		if (reader.Take('$')) {
			field.argument = number;
		} else {
			field.width = number;
		}
	}
	if (field.width == 0) {
		if (FLAGS.find(reader.Next()) != FLAGS.npos) {
			field.flag = static_cast<char>(reader.Next());
			reader.Take(reader.Next());
		}
		if (reader.AtNumber()) {
			field.width = reader.TakeNumber();
		}
	}
	if (reader.Take('.')) {
		// Without digits the precision becomes 0, as in printf; -1 stays the sign that there was
		// no '.'.
		field.precision = static_cast<int>(reader.TakeNumber());
	}
	if (std::ranges::find(LENGTHS, reader.TakeAll(LENGTH_CHARACTERS)) == LENGTHS.end()) {
		return false;
	}
	field.type = static_cast<char>(reader.Next());
	return CONVERSIONS.find(reader.Next()) != CONVERSIONS.npos;
}

/// The field as printf wants it, without length and conversion.
std::string GetSpecifierFormat(const FormatSpecifier& field)
{
	// The length from the format is left out because Print adds a conversion that fits the type it
	// really passes: "%hd" must not make printf read a 64-bit value as an int.
	std::string format = "%";
	if (field.flag != 0) {
		format += field.flag;
	}
	if (field.width != 0) {
		format += std::to_string(field.width);
	}
	if (field.precision != -1) {
		format += '.';
		format += std::to_string(field.precision);
	}
	return format;
}

template <typename Number>
wxString Print(const FormatSpecifier& field, const char* conversion, Number value)
{
	const std::string format = GetSpecifierFormat(field) + conversion;
	std::array<char, 64> text{};
	const int length = std::snprintf(text.data(), text.size(), format.c_str(), value);
	// snprintf returns the full length even if it cut the text. 63 characters still fit beside the
	// final zero; for longer ones a second pass prints into a string of the exact size, whose zero
	// is then dropped.
	if (length < static_cast<int>(text.size())) {
		return Widen({text.data(), static_cast<std::size_t>(length)});
	}
	std::string longText(static_cast<std::size_t>(length) + 1, '\0');
	std::snprintf(longText.data(), longText.size(), format.c_str(), value);
	longText.pop_back();
	return Widen(longText);
}

wxString Pad(const FormatSpecifier& field, const wxString& text)
{
	if (text.length() >= field.width) {
		return text;
	}
	const wxString spaces(' ', field.width - text.length());
	// Only '-' matters here, the other flags have no effect on texts; the width counts characters.
	return field.flag == '-' ? text + spaces : spaces + text;
}

wxString PrintCharacter(const FormatSpecifier& field, uint64_t code)
{
	// Surrogates and codes above the Unicode range are no characters and show as the replacement
	// character.
	const bool valid = code <= 0x10FFFF && (code < 0xD800 || code > 0xDFFF);
	return Pad(field, wxString(valid ? static_cast<wxChar>(code) : REPLACEMENT_CHARACTER));
}

bool IsFloating(char type)
{
	return std::string_view("aAeEfFgG").find(type) != std::string_view::npos;
}

// The text of one argument in one field; nothing when the field is for something else.

std::optional<wxString> ProcessArgument(const FormatSpecifier& field, const wxString& value)
{
	if (field.type != 's') {
		return std::nullopt;
	}
	// The precision cuts before the width pads: "%5.2s" with "abc" gives three spaces and "ab".
	return Pad(field, field.precision == -1 ? value : value.Left(static_cast<std::size_t>(field.precision)));
}

std::optional<wxString> ProcessArgument(const FormatSpecifier& field, double value)
{
	if (field.type != 's' && !IsFloating(field.type)) {
		return std::nullopt;
	}
	const std::array<char, 2> conversion{field.type == 's' ? 'g' : field.type, 0};
	return Print(field, conversion.data(), value);
}

std::optional<wxString> ProcessArgument(const FormatSpecifier& field, uint64_t value)
{
	switch (field.type) {
	case 'd':
	case 'i':
	case 's':
	case 'u':
		// Also for 'd' and 'i' the value prints as unsigned, so a number above the signed range
		// does not turn negative.
		return Print(field, PRIu64, value);
	case 'o':
		return Print(field, PRIo64, value);
	case 'x':
		return Print(field, PRIx64, value);
	case 'X':
		return Print(field, PRIX64, value);
	case 'c':
		return PrintCharacter(field, value);
	default:
		if (IsFloating(field.type)) {
			return ProcessArgument(field, static_cast<double>(value));
		}
		return std::nullopt;
	}
}

std::optional<wxString> ProcessArgument(const FormatSpecifier& field, int64_t value)
{
	// The sign is kept even for 'u'. Hexadecimal and octal fall through to the unsigned overload
	// and show all 64 bits: -1 with "%x" gives sixteen f, whatever integer type the caller had.
	if (std::string_view("disu").find(field.type) != std::string_view::npos) {
		return Print(field, PRIi64, value);
	}
	if (IsFloating(field.type)) {
		return ProcessArgument(field, static_cast<double>(value));
	}
	return ProcessArgument(field, static_cast<uint64_t>(value));
}

std::optional<wxString> ProcessArgument(const FormatSpecifier& field, wxChar value)
{
	const uint64_t code = static_cast<uint32_t>(value); // the toolkit's characters have a sign
	if (field.type == 'c' || field.type == 's') {
		return PrintCharacter(field, code);
	}
	if (field.type == 'p') {
		return std::nullopt;
	}
	// A number conversion prints the character's code: 'A' with "%d" gives 65.
	return ProcessArgument(field, code);
}

std::optional<wxString> ProcessArgument(const FormatSpecifier& field, const void* value)
{
	if (field.type != 'p' && field.type != 's') {
		return std::nullopt;
	}
	// The field's own flag, width and precision are not used: 0x1A2B prints as 0x00001a2b.
	FormatSpecifier eightDigits;
	eightDigits.flag = '0';
	eightDigits.width = 8;
	return "0x" + Print(eightDigits, PRIxPTR, reinterpret_cast<uintptr_t>(value));
}

// What to report when the field is for something else.

const char* MismatchOf(const wxString&)
{
	return "String value passed for non-string format field: ";
}

const char* MismatchOf(double)
{
	return "Floating-point value passed for non-floating-point format field: ";
}

const char* MismatchOf(int64_t)
{
	return "Integer value passed for non-integer format field: ";
}

const char* MismatchOf(uint64_t)
{
	return MismatchOf(int64_t{});
}

const char* MismatchOf(wxChar)
{
	return "Character value passed to non-character format field: ";
}

const char* MismatchOf(const void*)
{
	return "Pointer value passed for non-pointer format field: ";
}

} // namespace

CFormat::CFormat(const wxString& format) : m_format(format)
{
	Init();
}

CFormat::CFormat(const char* format) : CFormat(IsAscii(format) ? Widen(format) : wxString::FromUTF8(format))
{
}

void CFormat::Init()
{
	// Taken before the work below, which may change errno; "%m" describes this value.
	const int error = errno;
	const wstring_view format(m_format.wc_str(), m_format.length());
	m_specifiers.reserve(static_cast<std::size_t>(std::ranges::count(format, L'%')));
	unsigned arguments = 0;
	std::size_t next = 0;
	for (std::size_t start = format.find('%'); start != format.npos; start = format.find('%', next)) {
		const std::size_t end = format.find_first_of(FIELD_ENDS, start + 1);
		// Fields found so far stay usable, and the rest of the format appears as plain text.
		if (end == format.npos) {
			wxFAIL_MSG("Incomplete format specifier: " + ToText(format.substr(start)));
			return;
		}
		const wstring_view text = format.substr(start, end + 1 - start);
		const bool isPercent = text == L"%%";
		next = end + 1;
		if (text.back() == '%' && !isPercent) {
			wxFAIL_MSG("Invalid format specifier: " + ToText(text));
			// In "%5%d" the search stops at the second '%'; going back to it lets "%d" still be
			// found.
			next = end; // that "%" begins a field of its own
			continue;
		}
		FormatSpecifier field{.start = start, .end = end, .text = wxString()};
		if (isPercent) {
			field.isFilled = true;
			field.text = "%";
		} else if (!ParseField(text, field)) {
			wxFAIL_MSG("Invalid format specifier: " + ToText(text));
			continue;
		} else if (field.type == 'm') {
			// Bind counts from 1, so number 0 is never matched and "%m" uses up no argument. As
			// type 's' it still obeys width and precision.
			field.argument = 0;
			field.type = 's';
			field.isFilled = true;
			field.text = *ProcessArgument(field, ErrorText(error));
		} else {
			// Fields with a number of their own are counted too: in "%2$s %s" the second field
			// also takes argument 2.
			++arguments;
			field.argument = field.argument != 0 ? field.argument : arguments;
		}
		m_specifiers.push_back(std::move(field));
	}
}

template <typename Value>
CFormat& CFormat::Bind(const Value& value)
{
	// Counted even when no field wants it, so a mismatch does not shift later arguments. One
	// argument may fill several fields, as in "%1$s %1$s"; a surplus one is ignored.
	++m_arguments;
	for (FormatSpecifier& field : m_specifiers) {
		if (field.argument != m_arguments) {
			continue;
		}
		// ParseField accepts these so that they keep their place in the count, but they are never
		// filled.
		if (field.type == 'C' || field.type == 'S' || field.type == 'n') {
			wxFAIL_MSG("Not supported conversion type in format field: " + TextOf(field));
		} else if (std::optional<wxString> text = ProcessArgument(field, value)) {
			field.text.swap(*text); // the toolkit's texts cannot be moved
			field.isFilled = true;
		} else {
			wxFAIL_MSG(MismatchOf(value) + TextOf(field));
		}
	}
	return *this;
}

CFormat& CFormat::operator%(const wxString& value)
{
	return Bind(value);
}

CFormat& CFormat::operator%(double value)
{
	return Bind(value);
}

CFormat& CFormat::operator%(wxChar value)
{
	return Bind(value);
}

CFormat& CFormat::operator%(const void* value)
{
	return Bind(value);
}

CFormat& CFormat::BindSigned(int64_t value)
{
	return Bind(value);
}

CFormat& CFormat::BindUnsigned(uint64_t value)
{
	return Bind(value);
}

wxString CFormat::TextOf(const FormatSpecifier& field) const
{
	return m_format.substr(field.start, field.end + 1 - field.start);
}

wxString CFormat::GetString() const
{
	wxString result;
	std::size_t position = 0; // of the text that is not in the result yet
	for (const FormatSpecifier& field : m_specifiers) {
		// An unfilled field leaves position where it is, so its characters are copied with the
		// text that follows: "%s of %d" with only "3" gives "3 of %d". This relies on the fields
		// being in the order of the format.
		if (field.isFilled) {
			result.append(m_format, position, field.start - position).append(field.text);
			position = field.end + 1;
		}
	}
	return result.append(m_format, position, wxString::npos);
}
