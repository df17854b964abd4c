#include "data/CreditRatio.h"

#include <algorithm>
#include <cmath>

float GetCreditRatio(uint64_t downloaded, uint64_t uploaded)
{
	constexpr uint64_t FIRST_BYTES = 1'000'000; // that are worth nothing yet
	constexpr double MEGABYTE = 1'048'576;
	constexpr double BEST = 10;
	if (downloaded < FIRST_BYTES) {
		return 1;
	}
	const auto received = static_cast<double>(downloaded);
	const double byBalance = uploaded == 0 ? BEST : 2 * received / static_cast<double>(uploaded);
	const double byAmount = std::sqrt(received / MEGABYTE + 2);
	return static_cast<float>(std::clamp(std::min(byBalance, byAmount), 1.0, BEST));
}
