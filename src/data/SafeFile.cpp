/*
 * Builds a binary format for numbers, hashes, strings and tags on the few operations that derived
 * classes supply, chiefly doRead, doWrite and doSeek. Read and Write turn a short transfer into an
 * exception, so the typed methods above them need no checks for it. Numbers are little-endian on
 * any machine. Values carry no mark of their own unless they are tags, so a reader must ask for
 * them in the order in which they were written, and with the same size of length prefix.
 */
#include "data/SafeFile.h"

#include <algorithm>
#include <array>
#include <bit>

#include "data/MD4Hash.h"
#include "data/StringCoding.h"
#include "data/TagList.h"
#include "kademlia/utils/UInt128.h"
#include "libs/common/ByteOrder.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Log.h"
#include "libs/i2p/I2PAddress.h"

namespace {

constexpr std::size_t MAX_SHORT_TEXT = 0xFFFF; ///< what a prefix of 2 bytes can count

template <typename T>
T ReadNumber(CFileDataIO& file)
{
	// Going through single bytes makes the result independent of the machine's byte order and
	// alignment.
	std::array<uint8_t, sizeof(T)> bytes;
	file.Read(bytes.data(), bytes.size());
	return LoadLittleEndian<T>(bytes.data());
}

template <typename T>
void WriteNumber(CFileDataIO& file, T value)
{
	std::array<uint8_t, sizeof(T)> bytes;
	StoreLittleEndian(bytes.data(), value);
	file.Write(bytes.data(), bytes.size());
}

/// How much of a text fits into the limit without leaving half a character.
std::size_t LengthThatFits(const EncodedText& text, std::size_t limit)
{
	if (text.bytes.size() <= limit) {
		return text.bytes.size();
	}
	// In UTF-8 the bytes after the first one of a character have the form 10xxxxxx.
	const auto isInsideCharacter = [&](std::size_t i) { return (text.bytes[i] & 0xC0) == 0x80; };
	// Looks at the first byte that would be left out. If "é" (C3 A9) has its A9 at index 65535,
	// the limit drops to 65534 and the whole character goes. Text in another encoding is cut right
	// at the limit.
	while (text.utf8 && isInsideCharacter(limit)) {
		--limit;
	}
	return limit;
}

} // namespace

bool CFileDataIO::Eof() const
{
	return GetPosition() >= GetLength();
}

uint64_t CFileDataIO::Seek(int64_t offset, wxSeekMode mode)
{
	VARK_REQUIRE(mode == wxFromStart || mode == wxFromCurrent || mode == wxFromEnd, CInvalidParamsEx,
	    "Invalid seek-mode specified.");
	const uint64_t base = mode == wxFromStart ? 0 : mode == wxFromCurrent ? GetPosition() : GetLength();
	// The sum is unsigned so that a negative offset wraps to the right result: 10 and -4 give 6.
	// 10 and -12 give -2 after the cast, which is refused below.
	const auto newpos = static_cast<int64_t>(base + static_cast<uint64_t>(offset));
	VARK_REQUIRE(newpos >= 0, CInvalidParamsEx, "Position after seeking would be less than zero!");
	const int64_t result = doSeek(newpos);
	VARK_REQUIRE(result >= 0, CInvalidStateEx, "Seeking resulted in invalid offset.");
	// Notices a file whose positions are narrower than 64 bits, such as CMemFile, which returns
	// the offset cut to 32.
	VARK_REQUIRE(result == newpos, CInvalidStateEx, "Target position and actual position disagree.");
	return static_cast<uint64_t>(result);
}

void CFileDataIO::Read(void* buffer, std::size_t count)
{
	VARK_REQUIRE(buffer, CInvalidParamsEx, "Attempting to write to NULL buffer.");
	if (doRead(buffer, count) == static_cast<int64_t>(count)) {
		return;
	}
	// Tells missing data from a failing device: after a short read at the end, the position has
	// reached the length.
	if (Eof()) {
		throw CEOFException("Attempt to read past end of file.");
	}
	throw CIOFailureException("Read error, failed to read from file.");
}

void CFileDataIO::Write(const void* buffer, std::size_t count)
{
	VARK_REQUIRE(buffer, CInvalidParamsEx, "Attempting to read from NULL buffer.");
	if (doWrite(buffer, count) != static_cast<int64_t>(count)) {
		throw CIOFailureException("Write error, failed to write to file.");
	}
}

uint8_t CFileDataIO::ReadUInt8()
{
	return ReadNumber<uint8_t>(*this);
}

uint16_t CFileDataIO::ReadUInt16()
{
	return ReadNumber<uint16_t>(*this);
}

uint32_t CFileDataIO::ReadUInt32()
{
	return ReadNumber<uint32_t>(*this);
}

uint64_t CFileDataIO::ReadUInt64()
{
	return ReadNumber<uint64_t>(*this);
}

CUInt128 CFileDataIO::ReadUInt128()
{
	CUInt128 value;
	// Four numbers of 32 bits, chunk 0 first, each little-endian in itself.
	for (unsigned chunk = 0; chunk < 4; ++chunk) {
		value.Set32BitChunk(chunk, ReadUInt32());
	}
	return value;
}

CMD4Hash CFileDataIO::ReadHash()
{
	CMD4Hash value;
	Read(value.GetHash(), MD4HASH_LENGTH);
	return value;
}

float CFileDataIO::ReadFloat()
{
	return std::bit_cast<float>(ReadUInt32());
}

std::vector<uint8_t> CFileDataIO::ReadBsob()
{
	// The single length byte limits such a block to 255 bytes.
	return ReadBytes(ReadUInt8());
}

std::vector<uint8_t> CFileDataIO::ReadBytes(std::size_t count)
{
	constexpr std::size_t FIRST_STEP = 65536;
	std::vector<uint8_t> bytes;
	while (bytes.size() < count) {
		const std::size_t done = bytes.size();
		// The count may come from the file and be false, so memory grows only as bytes really
		// arrive. For 200000 the steps are 65536, 65536 and 68928; larger counts double what is
		// there each time. A missing byte ends it with the exception of Read.
		const std::size_t step = std::min(count - done, std::max(done, FIRST_STEP));
		bytes.resize(done + step);
		Read(bytes.data() + done, step);
	}
	return bytes;
}

CI2PAddress CFileDataIO::ReadAddress()
{
	CI2PAddress::Raw raw;
	Read(raw.data(), raw.size());
	return CI2PAddress::FromBinary(raw);
}

wxString CFileDataIO::ReadString(bool optUTF8, unsigned sizeLen, bool safeRead)
{
	VARK_REQUIRE(sizeLen == 2 || sizeLen == 4, CInvalidParamsEx, "Invalid SizeLen value in ReadString");
	uint64_t length = sizeLen == 2 ? ReadUInt16() : ReadUInt32();
	if (safeRead) {
		// Shortens a length that points past the end to what is left, where otherwise the read
		// would throw.
		length = std::min(length, GetLength() - GetPosition());
	}
	return ReadStringBody(optUTF8, length);
}

wxString CFileDataIO::ReadStringBody(bool optUTF8, std::size_t length)
{
	std::array<uint8_t, 256> shortText;
	// Texts of up to 256 bytes are read on the stack and need no allocation for their raw bytes.
	if (length > shortText.size()) {
		return DecodeText(ReadBytes(length), optUTF8);
	}
	Read(shortText.data(), length);
	return DecodeText({shortText.data(), length}, optUTF8);
}

void CFileDataIO::WriteUInt8(uint8_t value)
{
	WriteNumber(*this, value);
}

void CFileDataIO::WriteUInt16(uint16_t value)
{
	WriteNumber(*this, value);
}

void CFileDataIO::WriteUInt32(uint32_t value)
{
	WriteNumber(*this, value);
}

void CFileDataIO::WriteUInt64(uint64_t value)
{
	WriteNumber(*this, value);
}

void CFileDataIO::WriteUInt128(const CUInt128& value)
{
	std::array<uint8_t, 16> bytes;
	value.StoreCryptValue(bytes.data());
	Write(bytes.data(), bytes.size());
}

void CFileDataIO::WriteHash(const CMD4Hash& value)
{
	Write(value.GetHash(), MD4HASH_LENGTH);
}

void CFileDataIO::WriteFloat(float value)
{
	// Stores the bit pattern as a number, which ReadFloat turns back without rounding.
	WriteUInt32(std::bit_cast<uint32_t>(value));
}

void CFileDataIO::WriteBsob(std::span<const uint8_t> data)
{
	// Checked before anything is written, as a cut length byte would make the reader take the rest
	// for the next value.
	VARK_REQUIRE(data.size() <= 0xFF, CInvalidParamsEx, "Too many bytes for a length of one byte");
	WriteUInt8(static_cast<uint8_t>(data.size()));
	WriteBytes(data);
}

void CFileDataIO::WriteBytes(std::span<const uint8_t> data)
{
	// An empty span may have a null pointer, which Write refuses.
	if (!data.empty()) {
		Write(data.data(), data.size());
	}
}

void CFileDataIO::WriteAddress(const CI2PAddress& address)
{
	Write(address.GetRaw().data(), CI2PAddress::RAW_SIZE);
}

void CFileDataIO::WriteString(const wxString& text, StringEncoding encoding, unsigned sizeLen)
{
	WriteStringCore(EncodeText(text, encoding), sizeLen);
}

void CFileDataIO::WriteStringCore(const EncodedText& text, unsigned sizeLen)
{
	VARK_REQUIRE(sizeLen == 0 || sizeLen == 2 || sizeLen == 4, CInvalidParamsEx,
	    "Invalid length for string-length field.");
	std::size_t length = text.bytes.size();
	// The prefix must count the bytes that really follow, so a text too long for 2 bytes is
	// shortened first. With 4 bytes nothing is cut, and with 0 there is no prefix: the reader has
	// to know the length from elsewhere.
	if (sizeLen == 2) {
		length = LengthThatFits(text, MAX_SHORT_TEXT);
		WriteUInt16(static_cast<uint16_t>(length));
	} else if (sizeLen == 4) {
		WriteUInt32(static_cast<uint32_t>(length));
	}
	Write(text.bytes.data(), length);
}

CTag CFileDataIO::ReadTag(bool optUTF8)
{
	try {
		return CTag(*this, optUTF8);
	} catch (const CVarkException& error) {
		LOG_DEBUG(LogCategory::Tag, error.what()); // strangers can send any number of them
		// Passes the same exception on, so callers can still tell the end of the file from a
		// malformed tag.
		throw;
	}
}

TagList CFileDataIO::ReadTagList(bool optUTF8)
{
	return TagList(*this, optUTF8);
}

uint64_t CFileDataIO::ReadIntTagValue()
{
	// Type, name and value follow one another; the name is read merely to get to the value.
	const uint8_t type = ReadUInt8();
	(void)ReadString(false);
	// No value comes back for a type that isn't an integer, and the position is then somewhere
	// inside the tag.
	if (const auto value = ReadTagInt(*this, type)) {
		return *value;
	}
	throw CInvalidPacket("Wrong tag type reading int tag");
}

void CFileDataIO::WriteTag(const CTag& tag)
{
	try {
		tag.WriteTo(*this, EncodingUtf8);
	} catch (const CVarkException&) {
		AddLogLine("Exception in CDataIO:WriteTag", LOG_CONSOLE);
		throw;
	}
}

void CFileDataIO::WriteTagList(const TagList& tags)
{
	tags.WriteTo(*this);
}
