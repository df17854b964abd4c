#pragma once

#include <cstdint>
#include <optional>
#include <utility>
#include <variant>
#include <vector>

#include <wx/string.h>

#include "data/MD4Hash.h"
#include "data/SafeFile.h"
#include "libs/i2p/I2PAddress.h"

/// What stands before a tag in files and packets: the kind of its value.
enum TagType : uint8_t {
	TAGTYPE_INVALID = 0x00,
	TAGTYPE_HASH = 0x01,
	TAGTYPE_STRING = 0x02,
	TAGTYPE_UINT32 = 0x03,
	TAGTYPE_FLOAT32 = 0x04,
	TAGTYPE_BOOL = 0x05,
	TAGTYPE_BOOLARRAY = 0x06,
	TAGTYPE_BLOB = 0x07,
	TAGTYPE_UINT16 = 0x08,
	TAGTYPE_UINT8 = 0x09,
	TAGTYPE_BSOB = 0x0A,
	TAGTYPE_STR1 = 0x11, ///< to 0x20: a string of 1 to 16 bytes, in a stream only
	TAGTYPE_STR16 = 0x20,
	TAGTYPE_ADDRESS = 0x27,
	TAGTYPE_UINT64UINT64 = 0x28,
	TAGTYPE_UINT64 = 0x29,
};

/// The code's name, for log lines.
[[nodiscard]] wxString TagTypeToString(unsigned code);
/// The value of an integer tag whose type code was just read; nothing when it is no integer.
[[nodiscard]] std::optional<uint64_t> ReadTagInt(CFileDataIO& file, uint8_t type);

/// A typed value with a one-byte name: the extensible part of records and packets.
/// A getter of the wrong type throws CInvalidPacket, since most tags come from outside.
class CTag {
public:
	using Couple = std::pair<uint64_t, uint64_t>;
	using Blob = std::vector<uint8_t>;

	CTag() = default;
	explicit CTag(uint8_t name) : m_name(name) {}
	/// Reads the next tag of the stream.
	/// @param optUTF8 a string without a mark is tried as UTF-8 before ISO-8859-1
	CTag(CFileDataIO& file, bool optUTF8);

	/// False for a tag that has no written form; nothing is written then.
	bool WriteTo(CFileDataIO& file, StringEncoding encoding) const;

	[[nodiscard]] bool IsValid() const { return m_type != TAGTYPE_INVALID; }
	[[nodiscard]] bool IsInt() const;
	[[nodiscard]] bool IsStr() const { return m_type == TAGTYPE_STRING; }
	[[nodiscard]] TagType GetType() const { return m_type; }
	[[nodiscard]] uint8_t GetNameId() const { return m_name; }
	[[nodiscard]] StringEncoding GetEncoding() const { return m_encoding; }

	[[nodiscard]] uint64_t GetInt() const;
	[[nodiscard]] const wxString& GetStr() const;
	[[nodiscard]] float GetFloat() const;
	[[nodiscard]] Couple GetCouple() const;
	[[nodiscard]] const CMD4Hash& GetHash() const;
	[[nodiscard]] const Blob& GetBlob() const;
	[[nodiscard]] const CI2PAddress& GetAddress() const;

	[[nodiscard]] wxString DescribeValue() const;
	void Clear() { *this = CTag(m_name); }

protected:
	using Value =
	    std::variant<std::monostate, uint64_t, float, Couple, wxString, CMD4Hash, Blob, CI2PAddress>;
	CTag(uint8_t name, TagType type, Value value, StringEncoding encoding = EncodingNone)
	    : m_value(std::move(value)), m_type(type), m_name(name), m_encoding(encoding)
	{
	}

private:
	template <typename Kind>
	[[nodiscard]] const Kind& Get(bool isRightType, const char* expected) const;
	[[nodiscard]] static Value ReadValue(CFileDataIO& file, uint8_t type, bool optUTF8);
	void WriteValue(CFileDataIO& file, uint8_t type) const;
	[[nodiscard]] bool HasWrittenForm() const;
	[[nodiscard]] wxString DescribeContent() const;

	Value m_value;
	TagType m_type = TAGTYPE_INVALID;
	uint8_t m_name = 0;
	StringEncoding m_encoding = EncodingNone;
};

/// What a look-up returns when no tag matches. Only to be read.
extern const CTag EmptyTag;

struct CTagInt64 : CTag {
	CTagInt64(uint8_t name, uint64_t value) : CTag(name, TAGTYPE_UINT64, value) {}
};
struct CTagIntSized : CTag {
	/// @param bitSize 8, 16, 32 or 64; what is written depends on the value alone
	CTagIntSized(uint8_t name, uint64_t value, unsigned bitSize);
};
struct CTagCouple : CTag {
	CTagCouple(uint8_t name, uint64_t first, uint64_t second)
	    : CTag(name, TAGTYPE_UINT64UINT64, Couple(first, second))
	{
	}
};
struct CTagString : CTag {
	CTagString(uint8_t name, const wxString& value, StringEncoding encoding = EncodingUtf8)
	    : CTag(name, TAGTYPE_STRING, value, encoding)
	{
	}
};
struct CTagHash : CTag {
	CTagHash(uint8_t name, const CMD4Hash& value) : CTag(name, TAGTYPE_HASH, value) {}
};
struct CTagFloat : CTag {
	CTagFloat(uint8_t name, float value) : CTag(name, TAGTYPE_FLOAT32, value) {}
};
struct CTagBlob : CTag {
	CTagBlob(uint8_t name, Blob value) : CTag(name, TAGTYPE_BLOB, std::move(value)) {}
};
struct CTagAddress : CTag {
	CTagAddress(uint8_t name, const CI2PAddress& value) : CTag(name, TAGTYPE_ADDRESS, value) {}
};
