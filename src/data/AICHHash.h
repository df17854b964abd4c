#pragma once

#include <array>
#include <compare>
#include <cstdint>

#include <wx/string.h>

class CFileDataIO;

/// One 20-byte SHA-1 value of the tree over a file's blocks.
class CAICHHash {
public:
	static constexpr std::size_t HASHSIZE = 20;

	CAICHHash() = default;
	/// Takes 20 bytes as they stand.
	explicit CAICHHash(const uint8_t* bytes);
	explicit CAICHHash(CFileDataIO& file) { Read(file); }

	void Read(CFileDataIO& file);
	void Write(CFileDataIO& file) const;

	/// 32 Base32 characters.
	[[nodiscard]] wxString GetString() const;
	/// False, and the hash unchanged, for anything but 32 Base32 characters.
	[[nodiscard]] bool DecodeBase32(const wxString& text);

	[[nodiscard]] uint8_t* GetRawHash() { return m_bytes.data(); }
	[[nodiscard]] const uint8_t* GetRawHash() const { return m_bytes.data(); }

	friend auto operator<=>(const CAICHHash&, const CAICHHash&) = default;

private:
	std::array<uint8_t, HASHSIZE> m_bytes{};
};

/// What computes the hashes of the tree.
class CAICHHashAlgo {
public:
	virtual ~CAICHHashAlgo() = default;
	virtual void Reset() = 0;
	virtual void Add(const void* data, uint32_t length) = 0;
	/// Ends the message; Reset comes before the next one.
	virtual void Finish(CAICHHash& hash) = 0;
	virtual void GetHash(CAICHHash& hash) = 0;
};
