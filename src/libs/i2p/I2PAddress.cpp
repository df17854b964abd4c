/*
 * Builds destinations from text or bytes and compares them. Text passes through DecodeBase64 and
 * bytes are copied, but both end in the private constructor, which checks the certificate and then
 * decides on VALID. From then on copies share the content and nobody writes to it. The flags tell
 * which pointer may be followed, and the comparisons rely on that: VALID implies m_raw, NAMED
 * implies m_name.
 */
#include "libs/i2p/I2PAddress.h"

#include <algorithm>

#include "libs/common/ByteOrder.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/i2p/Base64.h"

namespace {

constexpr CI2PAddress::Raw NO_BYTES{};

std::shared_ptr<const CI2PAddress::Raw> DecodeBase64(std::string_view text)
{
	// 516 characters of 6 bits are exactly 387 bytes. The array starts zeroed, so bytes that a
	// padded text doesn't reach are zero.
	const auto raw = std::make_shared<CI2PAddress::Raw>();
	if (!i2p_base64::Decode(text, *raw)) {
		throw CI2PAddress::DataFormatException("bad base64 character");
	}
	return raw;
}

uint32_t FirstFourBytes(const CI2PAddress::Raw& raw)
{
	return LoadLittleEndian<uint32_t>(raw.data());
}

/// Only the null certificate is accepted: anything else makes a destination longer than our records.
void CheckCertificate(const CI2PAddress::Raw& raw)
{
	// The last three bytes are the certificate: its type at 384, then its length, high byte first.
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
	// Zero is also the hash code of an address without bytes, so such a destination gets no flag
	// and compares equal to null.
	if (hashCode() != 0) {
		m_flags = VALID;
	}
}

CI2PAddress CI2PAddress::FromString(const wxString& text)
{
	LOG_DEBUG(LogCategory::I2PAddress, "from string  <-- " + text);
	if (text.length() == TEXT_SIZE) {
		// Each character outside ASCII becomes one "?", which has no value in base 64, so decoding
		// fails instead of shifting the rest.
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
	CI2PAddress address(std::move(raw));
	LOG_DEBUG(LogCategory::I2PAddress, "read : dest=" + address.GetHashCodeText());
	return address;
}

uint32_t CI2PAddress::hashCode() const
{
	return FirstFourBytes(GetRaw());
}

wxString CI2PAddress::GetHashCodeText() const
{
	// Bytes 01 02 03 04 load as 0x04030201, which leaves 0x0201 and gives "201": the second byte
	// comes first, without leading zeros.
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
	return IsValid() ? i2p_base64::Encode(*m_raw) : std::string();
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
	// The whole arrays are compared only when the first four bytes tie, which keeps this order in
	// step with operator==.
	return hashCode() != other.hashCode() ? hashCode() < other.hashCode() : *m_raw < *other.m_raw;
}
