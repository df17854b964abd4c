/*
 * Builds the commands of the SAM bridge as bytes. Values of type wxString go through ToBytes,
 * directly or by way of ToLine, while destinations and payloads are bytes already and are appended
 * as they stand. RenderOptions prepares the text that CreateSession puts at the end of its line,
 * and MakeSessionId an id for it and for the streams.
 */
#include "libs/i2p/SamCommands.h"

#include <array>

#include <cryptopp/sha.h>

#include "libs/common/Bytes.h"
#include "libs/common/Hex.h"

namespace {

std::string ToBytes(const wxString& text)
{
	std::string bytes;
	bytes.reserve(text.length());
	for (const wxUniChar character : text) {
		// Whatever lies outside of blank to "~" becomes "_", the line feed too, so one value can't
		// make two lines.
		const bool harmless = character >= ' ' && character < 0x7F;
		bytes += harmless ? static_cast<char>(character.GetValue()) : '_';
	}
	return bytes;
}

std::string ToLine(const wxString& text)
{
	// The line feed comes after ToBytes, which would turn it into "_".
	return ToBytes(text) + '\n';
}

} // namespace

std::string sam_command::Hello()
{
	return "HELLO VERSION MIN=3.0 MAX=3.0\n";
}

std::string sam_command::GenerateDestination()
{
	return "DEST GENERATE\n";
}

std::string sam_command::CreateSession(
    Style style, const wxString& privateKey, const wxString& id, const wxString& options)
{
	const wxString start = style == Style::Stream ? "SESSION CREATE STYLE=STREAM DESTINATION="
	                                              : "SESSION CREATE STYLE=DATAGRAM DESTINATION=";
	return ToLine(start + privateKey + " ID=" + id + " i2cp.messageReliability=None " + options);
}

std::string sam_command::ConnectStream(const wxString& id, std::string_view destination)
{
	return ToBytes("STREAM CONNECT ID=" + id + " DESTINATION=").append(destination) + '\n';
}

std::string sam_command::AcceptStream(const wxString& id)
{
	return ToLine("STREAM ACCEPT ID=" + id);
}

std::string sam_command::ForwardStream(const wxString& id, uint16_t port)
{
	return ToLine("STREAM FORWARD ID=" + id + " PORT=" + std::to_string(port));
}

std::optional<std::string> sam_command::LookUpName(const wxString& name)
{
	constexpr const char* ALLOWED = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-.~=";
	if (name.find_first_not_of(ALLOWED) != wxString::npos) {
		return std::nullopt; // no router knows such a name
	}
	return ToLine("NAMING LOOKUP NAME=" + name);
}

std::string sam_command::SendDatagram(std::string_view destination, std::span<const uint8_t> payload)
{
	std::string bytes;
	// The fixed words take 33 bytes, which leaves 15 of the 48 for the digits of the size.
	bytes.reserve(destination.size() + payload.size() + 48);
	bytes.append("DATAGRAM SEND DESTINATION=").append(destination);
	bytes.append(" SIZE=").append(std::to_string(payload.size())).append("\n");
	// The payload may hold line feeds itself: only the size tells where it ends.
	bytes.append(payload.begin(), payload.end());
	return bytes;
}

std::string sam_command::PortDatagram(
    const wxString& id, std::string_view destination, std::span<const uint8_t> payload)
{
	std::string bytes = ToBytes("3.0 " + id + ' ').append(destination) + '\n';
	bytes.append(payload.begin(), payload.end());
	return bytes;
}

wxString sam_command::RenderOptions(const std::map<wxString, wxString>& options)
{
	wxString text;
	for (const auto& [key, value] : options) {
		wxString plain = value;
		// A quote inside would end the quoted text too early, so my "own" name becomes "my own
		// name".
		plain.Replace("\"", "");
		const bool isQuoted = plain.find_first_of(" \t\n") != wxString::npos;
		text += ' ' + key + '=' + (isQuoted ? '"' + plain + '"' : plain);
	}
	return text;
}

wxString sam_command::MakeSessionId(const wxString& privateKey)
{
	constexpr std::size_t SIZE = 16; // bytes
	const std::string key = privateKey.utf8_string();
	std::array<uint8_t, CryptoPP::SHA256::DIGESTSIZE> digest{};
	CryptoPP::SHA256().CalculateDigest(digest.data(), AsBytes(key).data(), key.size());
	// The same key gives the same id, and the digest doesn't give the key away.
	return "Orvex_" + ToHex(std::span(digest).first<SIZE>());
}
