/*
 * Reads typed, named values from a stream and writes them back. The reading constructor takes the
 * header, lets the type code decide how ReadValue gets the bytes, and then folds that code into
 * the smaller set used in memory. WriteTo goes the other way and picks the shortest integer or
 * string code that fits the value. The type and the alternative held in the variant must agree,
 * because the getters check the first and then take the second.
 */
#include "data/Tag.h"

#include <limits>

#include "data/DataToText.h"
#include "data/StringCoding.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

constexpr uint8_t COMPACT = 0x80;       ///< set in the type code when the name is a single byte
constexpr std::size_t MAX_STR_TAG = 16; ///< texts up to here carry their length in the type code

/// Readers expect a number in every tag and don't interpret it. It is always the same: a count would tell
/// others how much this program has written to anybody else.
constexpr uint32_t SEQUENCE = 1;

struct TagHeader {
	uint8_t type = TAGTYPE_INVALID;
	uint8_t name = 0;
	uint32_t sequence = 0;
};

// Accepts both forms of a name: one byte when the top bit is set, as in 0x83 for type 0x03, else a
// 2-byte length and that many bytes. A name of any other length than 1 is still consumed, so that
// the sequence number is found behind it, and becomes 0.
TagHeader ReadHeader(CFileDataIO& file)
{
	TagHeader header;
	const uint8_t first = file.ReadUInt8();
	header.type = first & static_cast<uint8_t>(~COMPACT);
	if ((first & COMPACT) != 0) {
		header.name = file.ReadUInt8();
	} else {
		const std::vector<uint8_t> name = file.ReadBytes(file.ReadUInt16());
		header.name = name.size() == 1 ? name[0] : 0;
	}
	header.sequence = file.ReadUInt32();
	return header;
}

// Writes only the compact form, which is enough because a name in memory is a single byte.
void WriteHeader(CFileDataIO& file, const TagHeader& header)
{
	file.WriteUInt8(header.type | COMPACT);
	file.WriteUInt8(header.name);
	file.WriteUInt32(header.sequence);
}

bool IsShortString(unsigned type)
{
	return type >= TAGTYPE_STR1 && type <= TAGTYPE_STR16;
}

/// A tag in memory knows one kind of string and, when it was read, two kinds of integer.
TagType TypeInMemory(uint8_t type)
{
	// Nothing is lost by this, since the value is held in 64 bits anyway and WriteTo picks the
	// width anew.
	if (type == TAGTYPE_UINT8 || type == TAGTYPE_UINT16) {
		return TAGTYPE_UINT32;
	}
	return IsShortString(type) ? TAGTYPE_STRING : static_cast<TagType>(type);
}

// The tests go upwards, so the first that fits is the smallest: 255 gives UINT8, 256 gives UINT16
// and 65536 gives UINT32.
TagType SmallestIntType(uint64_t value)
{
	return value <= std::numeric_limits<uint8_t>::max()    ? TAGTYPE_UINT8
	       : value <= std::numeric_limits<uint16_t>::max() ? TAGTYPE_UINT16
	       : value <= std::numeric_limits<uint32_t>::max() ? TAGTYPE_UINT32
	                                                       : TAGTYPE_UINT64;
}

TagType IntTypeOfSize(unsigned bitSize)
{
	VARK_REQUIRE(bitSize == 8 || bitSize == 16 || bitSize == 32 || bitSize == 64, CInvalidParamsEx,
	    "Invalid bitsize on int tag");
	return bitSize == 8    ? TAGTYPE_UINT8
	       : bitSize == 16 ? TAGTYPE_UINT16
	       : bitSize == 32 ? TAGTYPE_UINT32
	                       : TAGTYPE_UINT64;
}

// Each half of a couple is a complete tag with its own header. Its integer may have any width; its
// name and sequence number are ignored.
uint64_t ReadHalfOfCouple(CFileDataIO& file)
{
	const TagHeader header = ReadHeader(file);
	if (const auto value = ReadTagInt(file, header.type)) {
		return *value;
	}
	throw CInvalidPacket("Integer tag expected, but found " + TagTypeToString(header.type));
}

std::vector<uint8_t> ReadBlob(CFileDataIO& file)
{
	const uint32_t length = file.ReadUInt32();
	// The length comes from the stream and can claim up to 4 GB, so it is compared with what
	// remains before the bytes are read. The difference is unsigned and relies on the position not
	// lying beyond the end.
	if (length > file.GetLength() - file.GetPosition()) {
		throw CInvalidPacket("Malformed tag");
	}
	return file.ReadBytes(length);
}

} // namespace

// Initialised at compile time, so the initialisers of other static objects can already use it. Its
// type is TAGTYPE_INVALID, so its typed getters throw.
constinit const CTag EmptyTag;

wxString TagTypeToString(unsigned code)
{
	if (code >= TAGTYPE_STR1 && code < TAGTYPE_ADDRESS) {
		return CFormat("TAGTYPE_STR%u") % (code - TAGTYPE_STR1 + 1);
	}
	switch (code) {
	case TAGTYPE_INVALID:
		return "TAGTYPE_INVALID";
	case TAGTYPE_HASH:
		return "TAGTYPE_HASH";
	case TAGTYPE_STRING:
		return "TAGTYPE_STRING";
	case TAGTYPE_UINT32:
		return "TAGTYPE_UINT32";
	case TAGTYPE_FLOAT32:
		return "TAGTYPE_FLOAT32";
	case TAGTYPE_BOOL:
		return "TAGTYPE_BOOL";
	case TAGTYPE_BOOLARRAY:
		return "TAGTYPE_BOOLARRAY";
	case TAGTYPE_BLOB:
		return "TAGTYPE_BLOB";
	case TAGTYPE_UINT16:
		return "TAGTYPE_UINT16";
	case TAGTYPE_UINT8:
		return "TAGTYPE_UINT8";
	case TAGTYPE_BSOB:
		return "TAGTYPE_BSOB";
	case TAGTYPE_ADDRESS:
		return "TAGTYPE_ADDRESS";
	case TAGTYPE_UINT64UINT64:
		return "TAGTYPE_UINT64UINT64";
	case TAGTYPE_UINT64:
		return "TAGTYPE_UINT64";
	default:
		return "TAGTYPE_Unknown";
	}
}

std::optional<uint64_t> ReadTagInt(CFileDataIO& file, uint8_t type)
{
	switch (type) {
	case TAGTYPE_UINT8:
		return file.ReadUInt8();
	case TAGTYPE_UINT16:
		return file.ReadUInt16();
	case TAGTYPE_UINT32:
		return file.ReadUInt32();
	case TAGTYPE_UINT64:
		return file.ReadUInt64();
	default:
		// Nothing has been read in this case, so ReadValue can go on to the other types with the
		// stream still at the value.
		return std::nullopt;
	}
}

CTag::CTag(CFileDataIO& file, bool optUTF8)
{
	const TagHeader header = ReadHeader(file);
	// Needs the code as it stood in the stream, because that holds the length of a short string.
	// Only afterwards may the type be folded, and IsStr below depends on the folded one.
	m_value = ReadValue(file, header.type, optUTF8);
	m_type = TypeInMemory(header.type);
	m_name = header.name;
	if (IsStr()) {
		// This is the encoding that TagList passes back to WriteTo. Plain ASCII needs no mark; any
		// other text gets one, however it arrived.
		m_encoding = GetStr().IsAscii() ? EncodingUtf8 : EncodingUtf8Bom;
	}
	LOG_DEBUG(LogCategory::Tag, CFormat("Received #%d, type %s , name %s : %s ") % header.sequence %
	                                TagTypeToString(m_type) % TagIdToString(m_name) % DescribeValue());
}

CTag::Value CTag::ReadValue(CFileDataIO& file, uint8_t type, bool optUTF8)
{
	if (const auto value = ReadTagInt(file, type)) {
		return *value;
	}
	if (IsShortString(type)) {
		// Code 0x15 means 0x15 - 0x11 + 1 = 5 bytes.
		return file.ReadStringBody(optUTF8, type - TAGTYPE_STR1 + 1U);
	}
	switch (type) {
	case TAGTYPE_HASH:
		return file.ReadHash();
	case TAGTYPE_STRING:
		return file.ReadString(optUTF8);
	case TAGTYPE_FLOAT32:
		return file.ReadFloat();
	case TAGTYPE_BOOL:
		LOG_DEBUG(LogCategory::Tag, "Reading BOOL tag");
		// The value is kept as a number, but the type stays TAGTYPE_BOOL, so IsInt is false and
		// GetInt throws.
		return uint64_t{file.ReadUInt8()};
	case TAGTYPE_BOOLARRAY:
		// The bits are read only to get past them, rounded up to whole bytes: 17 bits take 3.
		LOG_DEBUG(LogCategory::Tag, "Reading BOOL Array tag");
		(void)file.ReadBytes((file.ReadUInt16() + 7U) / 8);
		return {};
	case TAGTYPE_BLOB:
		return ReadBlob(file);
	case TAGTYPE_ADDRESS:
		return file.ReadAddress();
	case TAGTYPE_UINT64UINT64: {
		// Needs its own statement: the order in which function arguments are evaluated is not
		// fixed, and two reads in one call could swap the halves.
		const uint64_t first = ReadHalfOfCouple(file);
		return Couple(first, ReadHalfOfCouple(file));
	}
	default:
		// The length of an unknown value can't be known, so the start of the next tag can't be
		// found either.
		throw CInvalidPacket(CFormat("Unknown tag type encounted 0x%x, cannot proceed!") % type);
	}
}

bool CTag::WriteTo(CFileDataIO& file, StringEncoding encoding) const
{
	// Checked before the first byte goes out, so a caller can leave the tag out of its count.
	if (!HasWrittenForm()) {
		LOG_DEBUG(LogCategory::Tag, CFormat("WriteTo; Unknown tag: type=0x%02X") % unsigned{m_type});
		return false;
	}
	TagHeader header{m_type, m_name, SEQUENCE};
	LOG_DEBUG(LogCategory::Tag, CFormat("Sent     #%d, type %s , name %s : %s") % header.sequence %
	                                TagTypeToString(m_type) % TagIdToString(m_name) % DescribeValue());
	if (IsStr()) {
		const EncodedText text = EncodeText(GetStr(), encoding);
		// The size counts encoded bytes, the mark included. An empty text has no short code, as
		// these start at 1 byte, and goes out as TAGTYPE_STRING with a length of 0.
		const bool isShort = !text.bytes.empty() && text.bytes.size() <= MAX_STR_TAG;
		if (isShort) {
			header.type = static_cast<uint8_t>(TAGTYPE_STR1 - 1 + text.bytes.size());
		}
		WriteHeader(file, header);
		file.WriteStringCore(text, isShort ? 0 : 2);
		return true;
	}
	if (IsInt()) {
		// A 300 held as TAGTYPE_UINT64 goes out as TAGTYPE_UINT16. The tag itself keeps its type.
		header.type = SmallestIntType(GetInt());
	}
	WriteHeader(file, header);
	WriteValue(file, header.type);
	return true;
}

// Expects the type that was put in the header, not m_type. The integer casts lose nothing, because
// SmallestIntType chose a width that holds the value.
void CTag::WriteValue(CFileDataIO& file, uint8_t type) const
{
	switch (type) {
	case TAGTYPE_UINT8:
		return file.WriteUInt8(static_cast<uint8_t>(GetInt()));
	case TAGTYPE_UINT16:
		return file.WriteUInt16(static_cast<uint16_t>(GetInt()));
	case TAGTYPE_UINT32:
		return file.WriteUInt32(static_cast<uint32_t>(GetInt()));
	case TAGTYPE_UINT64:
		return file.WriteUInt64(GetInt());
	case TAGTYPE_HASH:
		return file.WriteHash(GetHash());
	case TAGTYPE_FLOAT32:
		return file.WriteFloat(GetFloat());
	case TAGTYPE_ADDRESS:
		return file.WriteAddress(GetAddress());
	case TAGTYPE_BLOB:
		file.WriteUInt32(static_cast<uint32_t>(GetBlob().size()));
		return file.WriteBytes(GetBlob());
	default: // a couple
		// Each half gets a header of its own, as ReadHalfOfCouple expects, and its own smallest
		// width. The encoding doesn't matter for integers.
		CTagInt64(m_name, GetCouple().first).WriteTo(file, EncodingUtf8);
		CTagInt64(m_name, GetCouple().second).WriteTo(file, EncodingUtf8);
	}
}

bool CTag::HasWrittenForm() const
{
	return m_type != TAGTYPE_INVALID && m_type != TAGTYPE_BOOL && m_type != TAGTYPE_BOOLARRAY;
}

bool CTag::IsInt() const
{
	return m_type == TAGTYPE_UINT8 || m_type == TAGTYPE_UINT16 || m_type == TAGTYPE_UINT32 ||
	       m_type == TAGTYPE_UINT64;
}

template <typename Kind>
const Kind& CTag::Get(bool isRightType, const char* expected) const
{
	// The type is checked and not just the variant, because a BOOL tag holds a uint64_t too.
	if (!isRightType) {
		throw CInvalidPacket(CFormat("%s tag expected, but found %s") % expected % DescribeValue());
	}
	return std::get<Kind>(m_value);
}

uint64_t CTag::GetInt() const
{
	return Get<uint64_t>(IsInt(), "Integer");
}

const wxString& CTag::GetStr() const
{
	return Get<wxString>(m_type == TAGTYPE_STRING, "String");
}

float CTag::GetFloat() const
{
	return Get<float>(m_type == TAGTYPE_FLOAT32, "Float");
}

CTag::Couple CTag::GetCouple() const
{
	return Get<Couple>(m_type == TAGTYPE_UINT64UINT64, "Uint64Uint64");
}

const CMD4Hash& CTag::GetHash() const
{
	return Get<CMD4Hash>(m_type == TAGTYPE_HASH, "Hash");
}

const CTag::Blob& CTag::GetBlob() const
{
	return Get<Blob>(m_type == TAGTYPE_BLOB, "Blob");
}

const CI2PAddress& CTag::GetAddress() const
{
	return Get<CI2PAddress>(m_type == TAGTYPE_ADDRESS, "Addr");
}

wxString CTag::DescribeValue() const
{
	return TagIdToString(m_name) + "=" + DescribeContent();
}

// Get calls this for its error text, so each case may only use the getter that matches its type. A
// wrong one would throw from Get again and recurse without end.
wxString CTag::DescribeContent() const
{
	switch (m_type) {
	case TAGTYPE_ADDRESS:
		return CFormat("\"%s\"") % GetAddress().GetHashCodeText();
	case TAGTYPE_STRING:
		return CFormat("\"%s\"") % GetStr();
	case TAGTYPE_UINT64:
		return CFormat("(Int64)%u") % GetInt();
	case TAGTYPE_UINT32:
		return CFormat("(Int32)%u") % GetInt();
	case TAGTYPE_UINT16:
		return CFormat("(Int16)%u") % GetInt();
	case TAGTYPE_UINT8:
		return CFormat("(Int8)%u") % GetInt();
	case TAGTYPE_FLOAT32:
		return CFormat("(Float32)%f") % GetFloat();
	case TAGTYPE_BLOB:
		return CFormat("(Blob)%u") % GetBlob().size();
	case TAGTYPE_UINT64UINT64:
		return CFormat("(couple)(%u,%u)") % GetCouple().first % GetCouple().second;
	default:
		return CFormat("Type=%u") % unsigned{m_type};
	}
}

CTagIntSized::CTagIntSized(uint8_t name, uint64_t value, unsigned bitSize)
    : CTag(name, IntTypeOfSize(bitSize), value)
{
	// A shift by 64 is undefined, so that size is tested first. With 8 bits, 255 passes and 256 >>
	// 8 = 1 does not.
	wxASSERT_MSG(bitSize == 64 || value >> bitSize == 0, "the value needs more bits");
}
