#pragma once

#include <algorithm>
#include <array>
#include <compare>
#include <cstdint>

#include <wx/string.h>

inline constexpr std::size_t MD4HASH_LENGTH = 16;

/// A 16-byte digest: of a file, of a part of one, of a user. All zero is the empty hash.
class CMD4Hash {
public:
	CMD4Hash() = default;
	/// Takes 16 bytes as they stand.
	explicit CMD4Hash(const uint8_t* bytes) { std::copy_n(bytes, MD4HASH_LENGTH, m_hash.begin()); }

	[[nodiscard]] bool IsEmpty() const { return m_hash == decltype(m_hash){}; }
	void Clear() { m_hash = {}; }

	/// 32 upper-case hexadecimal digits.
	[[nodiscard]] wxString Encode() const;
	/// False for anything but 32 hexadecimal digits; the hash is then worthless.
	[[nodiscard]] bool Decode(const wxString& text);

	/// Both throw CInvalidParamsEx for an index above 15.
	[[nodiscard]] uint8_t& operator[](std::size_t index);
	[[nodiscard]] uint8_t operator[](std::size_t index) const;

	[[nodiscard]] uint8_t* GetHash() { return m_hash.data(); }
	[[nodiscard]] const uint8_t* GetHash() const { return m_hash.data(); }

	friend auto operator<=>(const CMD4Hash&, const CMD4Hash&) = default;

private:
	std::array<uint8_t, MD4HASH_LENGTH> m_hash{};
};
