#include "libs/ec/cpp/ECTag.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "libs/common/ByteOrder.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/TextEncoding.h"

namespace {

CECBytes TextBytes(std::string_view utf8)
{
	utf8 = utf8.substr(0, utf8.find('\0'));
	CECBytes bytes(static_cast<uint32_t>(utf8.size() + 1));
	std::ranges::copy(utf8, bytes.Data());
	return bytes;
}

} // namespace

CECTag::CECTag(uint16_t name, IntegerTag, uint64_t value) : m_name(name)
{
	if (value > 0xFFFFFFFF) {
		m_dataType = EC_TAGTYPE_UINT64;
	} else if (value > 0xFFFF) {
		m_dataType = EC_TAGTYPE_UINT32;
	} else if (value > 0xFF) {
		m_dataType = EC_TAGTYPE_UINT16;
	} else {
		m_dataType = EC_TAGTYPE_UINT8;
	}
	m_data = CECBytes(1U << (m_dataType - EC_TAGTYPE_UINT8));
	StoreBigEndian({m_data.Data(), m_data.Size()}, value);
}

CECTag::CECTag(uint16_t name, double value, int digits) : m_name(name), m_dataType(EC_TAGTYPE_DOUBLE)
{
	std::array<char, 64> text{};
	const auto end = std::to_chars(
	    text.data(), text.data() + text.size(), value, std::chars_format::general, std::clamp(digits, 1, 17));
	m_data = TextBytes({text.data(), end.ptr});
}

CECTag::CECTag(uint16_t name, const wxString& text) : CECTag(name, text.utf8_string()) {}

CECTag::CECTag(uint16_t name, const std::string& utf8)
    : m_data(TextBytes(utf8)), m_name(name), m_dataType(EC_TAGTYPE_STRING)
{
}

CECTag::CECTag(uint16_t name, const CMD4Hash& hash)
    : CECTag(name, EC_TAGTYPE_HASH16, {hash.GetHash(), MD4HASH_LENGTH})
{
}

CECTag::CECTag(uint16_t name, const CI2PAddress& destination)
    : CECTag(name, EC_TAGTYPE_I2PADDRESS, destination.GetRaw())
{
}

CECTag::CECTag(uint16_t name, const ECIPv4Endpoint& endpoint)
    : m_data(6), m_name(name), m_dataType(EC_TAGTYPE_IPV4)
{
	std::ranges::copy(endpoint.address, m_data.Data());
	StoreBigEndian({m_data.Data() + 4, 2}, endpoint.port);
}

CECTag CECTag::Received(
    uint16_t name, uint8_t type, std::span<const uint8_t> value, std::vector<CECTag> children)
{
	CECTag tag(name, value);
	tag.m_dataType = type;
	tag.m_received = true;
	tag.m_tagList = std::move(children);
	return tag;
}

bool CECTag::operator==(const CECTag& other) const
{
	return m_name == other.m_name && m_dataType == other.m_dataType && m_data == other.m_data &&
	       m_tagList == other.m_tagList;
}

/// Whether a getter may read the value, with the complaint when it may not.
bool CECTag::Holds(ECTagType type, std::size_t size) const
{
	if (m_dataType == type && m_data.Size() >= size) {
		return true;
	}
	if (m_received) {
		LOG_DEBUG(LogCategory::ExternalConnect,
		    CFormat("Received tag 0x%04x has type %u and %u bytes where type %u was expected") % m_name %
		        m_dataType % m_data.Size() % static_cast<unsigned>(type));
	} else {
		wxASSERT(m_dataType == EC_TAGTYPE_UNKNOWN);
	}
	return false;
}

std::span<const uint8_t> CECTag::GetTagData() const
{
	static_cast<void>(Holds(EC_TAGTYPE_CUSTOM, 0));
	return m_data;
}

uint64_t CECTag::GetInt() const
{
	const bool integer = m_dataType >= EC_TAGTYPE_UINT8 && m_dataType <= EC_TAGTYPE_UINT64;
	const auto type = integer ? static_cast<ECTagType>(m_dataType) : EC_TAGTYPE_UINT8;
	const std::size_t width = std::size_t{1} << (type - EC_TAGTYPE_UINT8);
	return Holds(type, width) ? LoadBigEndian({m_data.Data(), width}) : 0;
}

void CECTag::CheckWidth(std::size_t width) const
{
	if (m_dataType > EC_TAGTYPE_UINT8 && m_dataType <= EC_TAGTYPE_UINT64 &&
	    width < std::size_t{1} << (m_dataType - EC_TAGTYPE_UINT8)) {
		LOG_DEBUG(LogCategory::ExternalConnect,
		    CFormat("The number in tag 0x%04x is cut to %u bytes") % m_name % width);
	}
}

double CECTag::GetDoubleData() const
{
	if (!Holds(EC_TAGTYPE_DOUBLE, 1)) {
		return 0;
	}
	const char* text = reinterpret_cast<const char*>(m_data.Data());
	const char* const end = text + m_data.Size();
	text = std::ranges::find_if_not(text, end, [](char c) { return c == ' ' || (c >= '\t' && c <= '\r'); });
	if (text != end && *text == '+') {
		++text;
	}
	double value = 0;
	const auto result = std::from_chars(text, end, value);
	return result.ec == std::errc{} && std::isfinite(value) ? value : 0;
}

std::string CECTag::GetStringDataSTL() const
{
	if (!Holds(EC_TAGTYPE_STRING, 1)) {
		return {};
	}
	const std::span<const uint8_t> bytes = m_data;
	return {bytes.begin(), std::ranges::find(bytes, 0)};
}

wxString CECTag::GetStringData() const
{
	return StrictTextOf(GetStringDataSTL());
}

CMD4Hash CECTag::GetMD4Data() const
{
	return Holds(EC_TAGTYPE_HASH16, MD4HASH_LENGTH) ? CMD4Hash(m_data.Data()) : CMD4Hash();
}

CI2PAddress CECTag::GetAddressData() const
{
	if (!Holds(EC_TAGTYPE_I2PADDRESS, CI2PAddress::RAW_SIZE)) {
		return {};
	}
	return CI2PAddress::FromBinary(
	    std::span<const uint8_t, CI2PAddress::RAW_SIZE>(m_data.Data(), CI2PAddress::RAW_SIZE));
}

ECIPv4Endpoint CECTag::GetIPv4Data() const
{
	ECIPv4Endpoint endpoint;
	if (Holds(EC_TAGTYPE_IPV4, 6)) {
		std::copy_n(m_data.Data(), endpoint.address.size(), endpoint.address.begin());
		endpoint.port = static_cast<uint16_t>(LoadBigEndian({m_data.Data() + 4, 2}));
	}
	return endpoint;
}

void CECTag::SetStringData(const wxString& text)
{
	if (m_dataType == EC_TAGTYPE_STRING) {
		m_data = TextBytes(text.utf8_string());
	}
}

bool CECTag::AddTag(CECTag&& tag, CECValueMap* valuemap)
{
	if (valuemap != nullptr && !valuemap->Update(tag)) {
		return false;
	}
	m_tagList.push_back(std::move(tag));
	tag = CECEmptyTag(0);
	return true;
}

const CECTag* CECTag::GetTagByName(uint16_t name) const
{
	const auto tag = std::ranges::find(m_tagList, name, &CECTag::m_name);
	return tag == m_tagList.end() ? nullptr : &*tag;
}

CECTag* CECTag::GetTagByName(uint16_t name)
{
	return const_cast<CECTag*>(std::as_const(*this).GetTagByName(name));
}

const CECTag& CECTag::GetTagByNameSafe(uint16_t name) const
{
	static const CECTag null;
	const CECTag* tag = GetTagByName(name);
	return tag == nullptr ? null : *tag;
}

std::size_t CECTag::GetTagLen() const
{
	std::size_t length = m_data.Size();
	for (const CECTag& child : m_tagList) {
		length += child.GetTagLen() + GetHeaderLen(!child.m_tagList.empty());
	}
	return length;
}
