#pragma once

#include <concepts>
#include <cstdint>
#include <string>
#include <type_traits>
#include <vector>

#include <wx/string.h>

/// One field of a format text, such as "%5d".
struct FormatSpecifier {
	unsigned argument = 0; ///< number of the argument that fills the field, from 1; 0 takes none
	char flag = 0;
	unsigned width = 0;
	int precision = -1;
	char type = 0;
	std::size_t start = 0;
	std::size_t end = 0; ///< index of the field's last character
	bool isFilled = false;
	wxString text; ///< the argument; until it comes, the field itself stands in the result
};

/// Builds a text from a printf-like format and typed arguments:
///
///     CFormat("%s has %d parts") % name % count
///
/// A translation may reorder them ("%2$s"). No argument makes it fail: a field that cannot be filled
/// reports an assertion and keeps its own characters.
class CFormat {
public:
	explicit CFormat(const wxChar* format) : CFormat(wxString(format)) {}
	explicit CFormat(const wxString& format);
	explicit CFormat(const char* format);

	CFormat& operator%(const wxString& value);
	CFormat& operator%(const wxChar* value) { return *this % wxString(value); }
	CFormat& operator%(const char* value) { return *this % wxString::FromUTF8(value); }
	CFormat& operator%(const std::string& value) { return *this % wxString::FromUTF8(value); }
	CFormat& operator%(double value);
	CFormat& operator%(wxChar value);
	CFormat& operator%(char value) { return *this % static_cast<wxChar>(static_cast<unsigned char>(value)); }
	CFormat& operator%(const void* value);

	/// Any other integer, and an enumerator of a plain enum.
	template <typename T>
	requires(std::integral<T> || (std::is_enum_v<T> && std::convertible_to<T, int64_t>)) CFormat& operator%(
	    T value)
	{
		if constexpr (std::is_enum_v<T>) {
			return *this % static_cast<std::underlying_type_t<T>>(value);
		} else if constexpr (std::signed_integral<T>) {
			return BindSigned(value);
		} else {
			return BindUnsigned(value);
		}
	}

	[[nodiscard]] wxString GetString() const;
	operator wxString() const { return GetString(); }

private:
	void Init();
	CFormat& BindSigned(int64_t value);
	CFormat& BindUnsigned(uint64_t value);
	template <typename Value>
	CFormat& Bind(const Value& value);
	[[nodiscard]] wxString TextOf(const FormatSpecifier& field) const;

	wxString m_format;
	std::vector<FormatSpecifier> m_specifiers;
	unsigned m_arguments = 0;
};
