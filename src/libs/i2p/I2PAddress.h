#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include <wx/string.h>

#include "libs/common/Exceptions.h"

/// One I2P destination: it stands where an IP address and port would stand elsewhere.
/// Or, before it is looked up, only a name. A copy costs a pointer; the content never changes.
class CI2PAddress {
public:
	static constexpr std::size_t RAW_SIZE = 387;  ///< as in files and packets
	static constexpr std::size_t TEXT_SIZE = 516; ///< as the router writes it
	using Raw = std::array<uint8_t, RAW_SIZE>;

	class DataFormatException : public CInvalidPacket {
	public:
		explicit DataFormatException(const wxString& description)
		    : CInvalidPacket("CI2PAddress::DataFormatException : " + description)
		{
		}
	};

	static constexpr uint8_t VALID = 1; ///< a destination
	static constexpr uint8_t NAMED = 2; ///< a name and no destination

	static const CI2PAddress null;

	CI2PAddress() = default;

	/// A text of 516 characters is decoded, any other is kept as a name.
	/// Throws DataFormatException when the 516 characters are no destination that we can use.
	[[nodiscard]] static CI2PAddress FromString(const wxString& text);
	/// The destination that the router named; not valid when the text is none that we can use.
	[[nodiscard]] static CI2PAddress FromDestinationText(std::string_view text);
	/// Throws DataFormatException on a certificate other than the null certificate. A destination that
	/// begins with four zero bytes is kept but not valid.
	[[nodiscard]] static CI2PAddress FromBinary(std::span<const uint8_t, RAW_SIZE> bytes);

	[[nodiscard]] bool IsValid() const { return (m_flags & VALID) != 0; }
	[[nodiscard]] bool IsNamed() const { return (m_flags & NAMED) != 0; }
	[[nodiscard]] uint8_t GetFlags() const { return m_flags; }

	/// The first four bytes: a short key for maps, free to be forged.
	[[nodiscard]] uint32_t hashCode() const;
	/// The first two bytes, by which each log line names a peer or server.
	[[nodiscard]] wxString GetHashCodeText() const;
	/// The 516 characters of a valid destination, else the name.
	[[nodiscard]] wxString GetText() const;
	/// The 516 characters for the router; "" without a valid destination.
	[[nodiscard]] std::string GetDestinationText() const;
	/// All zero when there is no destination.
	[[nodiscard]] const Raw& GetRaw() const;

	[[nodiscard]] bool operator==(const CI2PAddress& other) const;
	[[nodiscard]] bool operator<(const CI2PAddress& other) const;

private:
	explicit CI2PAddress(std::shared_ptr<const Raw> raw);

	std::shared_ptr<const Raw> m_raw;
	std::shared_ptr<const wxString> m_name;
	uint8_t m_flags = 0;
};
