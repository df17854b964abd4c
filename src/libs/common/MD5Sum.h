#pragma once

#include <array>
#include <cstdint>
#include <span>

#include <wx/string.h>

/// The MD5 digest of bytes, or of a text as UTF-8. The protocols ask for it; nothing new should rely on it.
class MD5Sum {
public:
	using Digest = std::array<uint8_t, 16>;

	MD5Sum() = default;
	explicit MD5Sum(const wxString& text) { Calculate(text); }
	explicit MD5Sum(std::span<const uint8_t> data) { Calculate(data); }

	/// Both return what GetHash does.
	wxString Calculate(const wxString& text);
	wxString Calculate(std::span<const uint8_t> data);

	/// 32 lower-case hexadecimal digits; "" before the first calculation.
	[[nodiscard]] wxString GetHash() const;
	[[nodiscard]] const Digest& GetRawHash() const { return m_rawHash; }

private:
	Digest m_rawHash{};
	bool m_isCalculated = false;
};
