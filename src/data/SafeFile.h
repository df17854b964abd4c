#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include <wx/filefn.h>
#include <wx/string.h>

class CAICHHash;
class CI2PAddress;
class CMD4Hash;
class CTag;
class CUInt128;
class TagList;
struct EncodedText;

/// How a text is written.
enum StringEncoding : uint8_t {
	EncodingNone = 0,    ///< ISO-8859-1
	EncodingUtf8Bom = 1, ///< UTF-8 behind the bytes EF BB BF
	EncodingUtf8 = 2,
};

/// Reads and writes the typed fields of every file format and packet, little-endian and without gaps.
/// Every failure is an exception of the CSafeIOException or CRunTimeException family.
class CFileDataIO {
public:
	virtual ~CFileDataIO() = default;

	[[nodiscard]] virtual uint64_t GetPosition() const = 0;
	[[nodiscard]] virtual uint64_t GetLength() const = 0;
	[[nodiscard]] bool Eof() const;
	uint64_t Seek(int64_t offset, wxSeekMode mode = wxFromStart);

	/// All bytes or an exception.
	void Read(void* buffer, std::size_t count);
	void Write(const void* buffer, std::size_t count);

	[[nodiscard]] uint8_t ReadUInt8();
	[[nodiscard]] uint16_t ReadUInt16();
	[[nodiscard]] uint32_t ReadUInt32();
	[[nodiscard]] uint64_t ReadUInt64();
	[[nodiscard]] CUInt128 ReadUInt128();
	[[nodiscard]] CMD4Hash ReadHash();
	[[nodiscard]] float ReadFloat();
	/// A length byte and that many bytes.
	[[nodiscard]] std::vector<uint8_t> ReadBsob();
	/// Exactly count bytes; memory is only taken for bytes that are there.
	[[nodiscard]] std::vector<uint8_t> ReadBytes(std::size_t count);
	/// Throws CI2PAddress::DataFormatException for a destination that we can't use.
	[[nodiscard]] CI2PAddress ReadAddress();
	/// @param optUTF8 try UTF-8 before ISO-8859-1
	/// @param sizeLen width of the length prefix, 2 or 4
	/// @param safeRead take what is there when the prefix promises more
	[[nodiscard]] wxString ReadString(bool optUTF8, unsigned sizeLen = 2, bool safeRead = false);
	[[nodiscard]] wxString ReadStringBody(bool optUTF8, std::size_t length);

	void WriteUInt8(uint8_t value);
	void WriteUInt16(uint16_t value);
	void WriteUInt32(uint32_t value);
	void WriteUInt64(uint64_t value);
	void WriteUInt128(const CUInt128& value);
	void WriteHash(const CMD4Hash& value);
	void WriteFloat(float value);
	/// At most 255 bytes.
	void WriteBsob(std::span<const uint8_t> data);
	void WriteBytes(std::span<const uint8_t> data);
	void WriteAddress(const CI2PAddress& address);
	/// @param sizeLen width of the length prefix: 2, 4, or 0 for none
	/// A text that is too long for a prefix of 2 bytes is cut.
	void WriteString(const wxString& text, StringEncoding encoding = EncodingUtf8, unsigned sizeLen = 2);
	void WriteStringCore(const EncodedText& text, unsigned sizeLen);

	[[nodiscard]] CTag ReadTag(bool optUTF8);
	[[nodiscard]] TagList ReadTagList(bool optUTF8);
	[[nodiscard]] uint64_t ReadIntTagValue();
	void WriteTag(const CTag& tag);
	void WriteTagList(const TagList& tags);

protected:
	/// Up to count bytes; fewer only at the end of the data.
	virtual int64_t doRead(void* buffer, std::size_t count) = 0;
	virtual int64_t doWrite(const void* buffer, std::size_t count) = 0;
	virtual int64_t doSeek(int64_t offset) = 0;
};
