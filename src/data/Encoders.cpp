/*
 * Turns bytes into Base16, Base32 and Base64 text and back. The Base32 and Base64 encoders cut
 * their input into groups of 5 or 6 bits and look each up in an alphabet. The decoders find the
 * character's place in the same alphabet and hand it to a BitCollector, which joins the groups
 * into bytes again. Text that can't be decoded gives an empty vector, the same as empty text, so a
 * caller can't tell the two apart.
 */
#include "data/Encoders.h"

#include <string>
#include <string_view>

#include "libs/common/Hex.h"

namespace {

constexpr std::string_view BASE32_ALPHABET = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";
constexpr std::string_view BASE64_ALPHABET =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::size_t BASE64_LINE_LENGTH = 72;

wxUint32 UpperCase(wxUint32 character)
{
	return character >= 'a' && character <= 'z' ? character - 'a' + 'A' : character;
}

uint8_t Base16Value(wxUint32 character)
{
	const unsigned value = HexDigitValue(character);
	if (value < 16) {
		return static_cast<uint8_t>(value);
	}
	// In ASCII these are the characters ":" to "@", which count as 9.
	return character > '9' && character < 'A' ? 9 : 0xFF;
}

/// The character's place in the alphabet, or npos.
std::size_t ValueIn(std::string_view alphabet, wxUint32 character)
{
	// Without the test, the cast would cut a wide character down to one byte, and U+0141 would
	// pass for "A".
	return character < 0x80 ? alphabet.find(static_cast<char>(character)) : alphabet.npos;
}

/// Collects bits, the highest first, and hands them out as whole bytes.
class BitCollector {
public:
	void Add(std::size_t value, unsigned bits)
	{
		// Bits already handed out stay above m_count until they are shifted out; the cast to a
		// byte cuts them off. At most 7 bits wait between calls, so one byte per call is enough
		// for groups of up to 8. Base32 "ME" is 12 and 4: 12 * 32 + 4 = 388 with 10 bits, and 388
		// >> 2 is 97, the byte "a".
		m_bits = (m_bits << bits) | static_cast<uint32_t>(value);
		m_count += bits;
		if (m_count >= 8) {
			m_count -= 8;
			m_bytes.push_back(static_cast<uint8_t>(m_bits >> m_count));
		}
	}
	[[nodiscard]] std::vector<uint8_t> Take() { return std::move(m_bytes); }

private:
	std::vector<uint8_t> m_bytes;
	uint32_t m_bits = 0;
	unsigned m_count = 0;
};

} // namespace

wxString EncodeBase16(std::span<const uint8_t> data)
{
	return ToHex(data);
}

std::vector<uint8_t> DecodeBase16(const wxString& text)
{
	// The loop takes two characters in each pass and would run past the end of an odd text.
	if (text.length() % 2 != 0) {
		return {};
	}
	std::vector<uint8_t> data;
	data.reserve(text.length() / 2);
	for (auto character = text.begin(); character != text.end(); ++character) {
		const auto high = static_cast<uint8_t>(Base16Value((*character).GetValue()) << 4U);
		++character;
		data.push_back(high | Base16Value((*character).GetValue()));
	}
	return data;
}

wxString EncodeBase32(std::span<const uint8_t> data)
{
	std::string text;
	text.reserve((data.size() * 8 + 4) / 5);
	uint32_t bits = 0;
	unsigned count = 0;
	for (const uint8_t byte : data) {
		bits = (bits << 8U) | byte;
		count += 8;
		while (count >= 5) {
			count -= 5;
			text += BASE32_ALPHABET[(bits >> count) & 0x1FU];
		}
	}
	// The last 1 to 4 bits are filled up with zeros on the right. The byte 0xFF gives 11111 and
	// 111, which becomes 11100, so the text is "74".
	if (count > 0) {
		text += BASE32_ALPHABET[(bits << (5 - count)) & 0x1FU];
	}
	return wxString::FromAscii(text.data(), text.size());
}

std::vector<uint8_t> DecodeBase32(const wxString& text)
{
	BitCollector data;
	for (const wxUniChar character : text) {
		const std::size_t value = ValueIn(BASE32_ALPHABET, UpperCase(character.GetValue()));
		if (value == BASE32_ALPHABET.npos) {
			return {};
		}
		data.Add(value, 5);
	}
	return data.Take();
}

wxString EncodeBase64(std::span<const uint8_t> data)
{
	std::string text;
	// 54 bytes fill one line of 72 characters, hence one line feed for each 54.
	text.reserve((data.size() + 2) / 3 * 4 + data.size() / 54);
	std::size_t lineLength = 0;
	for (std::size_t i = 0; i < data.size(); i += 3) {
		const std::size_t left = data.size() - i;
		const uint32_t group = (static_cast<uint32_t>(data[i]) << 16U) |
		                       (left > 1 ? static_cast<uint32_t>(data[i + 1]) << 8U : 0U) |
		                       (left > 2 ? data[i + 2] : 0U);
		text += BASE64_ALPHABET[group >> 18U];
		text += BASE64_ALPHABET[(group >> 12U) & 0x3FU];
		text += left > 1 ? BASE64_ALPHABET[(group >> 6U) & 0x3FU] : '=';
		text += left > 2 ? BASE64_ALPHABET[group & 0x3FU] : '=';
		lineLength += 4;
		if (lineLength == BASE64_LINE_LENGTH) {
			text += '\n';
			lineLength = 0;
		}
	}
	return wxString::FromAscii(text.data(), text.size());
}

std::vector<uint8_t> DecodeBase64(const wxString& text)
{
	BitCollector data;
	std::size_t characters = 0;
	bool skipsLine = false;
	for (const wxUniChar character : text) {
		// This comes before the test for "=", so that such a sign in a skipped line doesn't end
		// the data.
		if (skipsLine) {
			skipsLine = character != '\n';
			continue;
		}
		if (character == '=') {
			break;
		}
		skipsLine = character == '-';
		const std::size_t value = ValueIn(BASE64_ALPHABET, character.GetValue());
		if (value != BASE64_ALPHABET.npos) {
			data.Add(value, 6);
			++characters;
		}
	}
	// One character over carries just 6 bits, too few for a byte. Two stand for one byte and three
	// for two.
	return characters % 4 == 1 ? std::vector<uint8_t>() : data.Take();
}
