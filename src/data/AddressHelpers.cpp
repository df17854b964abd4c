#include "data/AddressHelpers.h"

namespace {

struct ReservedRange {
	uint32_t network; ///< the first number of the address is the highest byte here
	unsigned prefixBits;
	bool isLan;
};

constexpr uint32_t Network(uint32_t a, uint32_t b, uint32_t c)
{
	return a << 24U | b << 16U | c << 8U;
}

constexpr ReservedRange RESERVED_RANGES[] = {
    {Network(0, 0, 0), 8, false},
    {Network(10, 0, 0), 8, true},
    {Network(39, 0, 0), 8, false},
    {Network(127, 0, 0), 8, false},
    {Network(128, 0, 0), 16, false},
    {Network(169, 254, 0), 16, false},
    {Network(172, 16, 0), 12, true},
    {Network(191, 255, 0), 16, false},
    {Network(192, 0, 0), 24, false},
    {Network(192, 0, 2), 24, false},
    {Network(192, 88, 99), 24, false},
    {Network(192, 168, 0), 16, true},
    {Network(198, 18, 0), 15, false},
    {Network(223, 255, 255), 24, false},
    {Network(224, 0, 0), 4, false},
    {Network(240, 0, 0), 4, false},
};

} // namespace

std::optional<uint32_t> StringIPtoUint32(const wxString& text)
{
	uint32_t address = 0;
	uint32_t number = 0;
	unsigned digits = 0;
	unsigned dots = 0;
	for (const wxUniChar character : text.Strip(wxString::both) + ".") {
		if (character >= '0' && character <= '9') {
			number = number * 10 + (character.GetValue() - '0');
			++digits;
		} else if (character == '.' && digits > 0 && dots < 4) {
			address |= number << (8 * dots);
			++dots;
			number = 0;
			digits = 0;
		} else {
			return std::nullopt;
		}
		if (number > 0xFF) {
			return std::nullopt;
		}
	}
	return dots == 4 ? std::optional(address) : std::nullopt;
}

bool IsGoodIP(uint32_t ip, bool filterLanIPs)
{
	const uint32_t address = __builtin_bswap32(ip);
	for (const ReservedRange& range : RESERVED_RANGES) {
		const bool isInside = (address ^ range.network) >> (32 - range.prefixBits) == 0;
		if (isInside && (filterLanIPs || !range.isLan)) {
			return false;
		}
	}
	return true;
}
