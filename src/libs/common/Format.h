#pragma once

#include <concepts>
#include <cstdint>
#include <vector>

#include <wx/string.h>

/// One field of a format text, such as "%5d".
struct FormatSpecifier {
	unsigned argument = 0; ///< number of the argument that fills the field, from 1; 0 takes none
	wxChar flag = 0;
	unsigned width = 0;
	int precision = -1;
	wxChar type = 0;
	std::size_t start = 0;
	std::size_t end = 0; ///< index of the field's last character
	wxString text;       ///< what stands in the result: first the field itself, then its argument
};

/// Builds a text from a printf-like format and typed arguments:
///
///     CFormat("%s has %d parts") % name % count
///
/// No argument makes it fail. A field that cannot be filled keeps its own characters.
class CFormat {
public:
	explicit CFormat(const wxChar* format);
	explicit CFormat(const wxString& format);
	explicit CFormat(const char* format) : CFormat(wxString::FromUTF8(format)) {}

	CFormat& operator%(const wxString& value);
	CFormat& operator%(const wxChar* value) { return *this % wxString(value); }
	CFormat& operator%(const char* value) { return *this % wxString::FromUTF8(value); }
	CFormat& operator%(double value);
	CFormat& operator%(wxChar value);
	CFormat& operator%(char value) { return *this % static_cast<wxChar>(static_cast<unsigned char>(value)); }
	CFormat& operator%(const void* value);

	template <std::integral T>
	CFormat& operator%(T value)
	{
		if constexpr (std::signed_integral<T>) {
			return BindSigned(value);
		} else {
			return BindUnsigned(value);
		}
	}

	[[nodiscard]] wxString GetString() const;
	operator wxString() const { return GetString(); }

private:
	void Init(const wxString& format);
	CFormat& BindSigned(int64_t value);
	CFormat& BindUnsigned(uint64_t value);
	template <typename Value>
	CFormat& Bind(Value value);

	std::vector<FormatSpecifier> m_specifiers;
	unsigned m_arguments = 0;
	wxString m_format;
};
