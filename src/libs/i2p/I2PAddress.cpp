#include "libs/i2p/I2PAddress.h"

#include <algorithm>

#include "libs/common/ByteOrder.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

constexpr std::string_view ALPHABET = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-~";
constexpr uint8_t NOT_IN_ALPHABET = 0xFF;

constexpr std::array<uint8_t, 256> VALUES = [] {
	std::array<uint8_t, 256> values{};
	values.fill(NOT_IN_ALPHABET);
	for (std::size_t value = 0; value < ALPHABET.size(); ++value) {
		values[static_cast<uint8_t>(ALPHABET[value])] = static_cast<uint8_t>(value);
	}
	return values;
}();

constexpr CI2PAddress::Raw NO_BYTES{};

/// Padding is skipped wherever it stands; bytes that the text doesn't reach stay zero.
std::shared_ptr<const CI2PAddress::Raw> DecodeBase64(std::string_view text)
{
	const auto decoded = std::make_shared<CI2PAddress::Raw>();
	CI2PAddress::Raw& raw = *decoded;
	uint32_t bits = 0;
	unsigned bitCount = 0;
	std::size_t size = 0;
	for (const char character : text) {
		if (character == '=') {
			continue;
		}
		const uint8_t value = VALUES[static_cast<uint8_t>(character)];
		if (value == NOT_IN_ALPHABET) {
			throw CI2PAddress::DataFormatException("bad base64 character");
		}
		bits = bits << 6 | value;
		bitCount += 6;
		if (bitCount >= 8) {
			bitCount -= 8;
			raw[size++] = static_cast<uint8_t>(bits >> bitCount);
		}
	}
	if (bitCount > 0 && size < raw.size()) {
		raw[size] = static_cast<uint8_t>(bits << (8 - bitCount));
	}
	return decoded;
}

std::string EncodeBase64(const CI2PAddress::Raw& raw)
{
	static_assert(CI2PAddress::RAW_SIZE % 3 == 0 && CI2PAddress::RAW_SIZE / 3 * 4 == CI2PAddress::TEXT_SIZE);
	std::string text(CI2PAddress::TEXT_SIZE, '\0');
	for (std::size_t in = 0, out = 0; in < raw.size(); in += 3, out += 4) {
		const uint32_t group = uint32_t{raw[in]} << 16 | uint32_t{raw[in + 1]} << 8 | raw[in + 2];
		text[out] = ALPHABET[group >> 18];
		text[out + 1] = ALPHABET[group >> 12 & 63];
		text[out + 2] = ALPHABET[group >> 6 & 63];
		text[out + 3] = ALPHABET[group & 63];
	}
	return text;
}

uint32_t FirstFourBytes(const CI2PAddress::Raw& raw)
{
	return LoadLittleEndian<uint32_t>(raw.data());
}

/// Only the null certificate is accepted: anything else makes a destination longer than our records.
void CheckCertificate(const CI2PAddress::Raw& raw)
{
	const uint8_t type = raw[384];
	const uint64_t length = LoadBigEndian(std::span(raw).last(2));
	if (type != 0 || length != 0) {
		throw CI2PAddress::DataFormatException(
		    CFormat("Invalid address : hashCode=%u certType=%u certLength=%u") % FirstFourBytes(raw) % type %
		    length);
	}
}

} // namespace

constinit const CI2PAddress CI2PAddress::null;

CI2PAddress::CI2PAddress(std::shared_ptr<const Raw> raw) : m_raw(std::move(raw))
{
	CheckCertificate(*m_raw);
	if (hashCode() != 0) {
		m_flags = VALID;
	}
}

CI2PAddress CI2PAddress::FromString(const wxString& text)
{
	LOG_DEBUG(LogCategory::I2PAddress, "from string  <-- " + text);
	if (text.length() == TEXT_SIZE) {
		return CI2PAddress(DecodeBase64(std::string_view(text.ToAscii('?'), TEXT_SIZE)));
	}
	CI2PAddress address;
	if (!text.empty()) {
		address.m_name = std::make_shared<const wxString>(text);
		address.m_flags = NAMED;
	}
	return address;
}

CI2PAddress CI2PAddress::FromDestinationText(std::string_view text)
{
	if (text.size() != TEXT_SIZE) {
		LOG_DEBUG(LogCategory::I2PAddress, CFormat("Invalid address : %u characters") % text.size());
		return null;
	}
	try {
		return CI2PAddress(DecodeBase64(text));
	} catch (const DataFormatException& error) {
		LOG_DEBUG(LogCategory::I2PAddress, error.what());
		return null;
	}
}

CI2PAddress CI2PAddress::FromBinary(std::span<const uint8_t, RAW_SIZE> bytes)
{
	auto raw = std::make_shared<Raw>();
	std::ranges::copy(bytes, raw->begin());
	LOG_DEBUG(LogCategory::I2PAddress, CFormat("read : dest=%x") % FirstFourBytes(*raw));
	return CI2PAddress(std::move(raw));
}

uint32_t CI2PAddress::hashCode() const
{
	return FirstFourBytes(GetRaw());
}

wxString CI2PAddress::GetHashCodeText() const
{
	return CFormat("%x") % (hashCode() & 0xFFFF);
}

wxString CI2PAddress::GetText() const
{
	if (IsValid()) {
		return wxString::FromAscii(GetDestinationText().c_str());
	}
	return m_name ? *m_name : wxString();
}

std::string CI2PAddress::GetDestinationText() const
{
	return IsValid() ? EncodeBase64(*m_raw) : std::string();
}

const CI2PAddress::Raw& CI2PAddress::GetRaw() const
{
	return m_raw ? *m_raw : NO_BYTES;
}

bool CI2PAddress::operator==(const CI2PAddress& other) const
{
	if (m_flags != other.m_flags) {
		return false;
	}
	if (IsValid()) {
		return m_raw == other.m_raw || *m_raw == *other.m_raw;
	}
	return !IsNamed() || *m_name == *other.m_name;
}

bool CI2PAddress::operator<(const CI2PAddress& other) const
{
	if (m_flags != other.m_flags) {
		return m_flags < other.m_flags;
	}
	if (IsNamed()) {
		return *m_name < *other.m_name;
	}
	if (!IsValid() || m_raw == other.m_raw) {
		return false;
	}
	return hashCode() != other.hashCode() ? hashCode() < other.hashCode() : *m_raw < *other.m_raw;
}
