/*
 * Turns byte counts, speeds, plain counts and durations into short translated texts, by comparing
 * the amount with ever larger limits and using the first unit whose limit it stays under. The
 * functions share no state. Byte units step by 1024, plain counts by 1000. The unit is chosen
 * before rounding, so one byte less than a GB prints as "1024.00 MB".
 */
#include "data/SizeText.h"

#include <limits>

#include <wx/intl.h>

#include "libs/common/Format.h"

namespace {

constexpr uint64_t KILO = 1024;
constexpr uint64_t MEGA = KILO * KILO;
constexpr uint64_t GIGA = KILO * MEGA;
constexpr uint64_t TERA = KILO * GIGA;

/// How many units the amount has. Seven digits are enough here.
float InUnits(uint64_t amount, uint64_t unit)
{
	return static_cast<float>(static_cast<double>(amount) / static_cast<double>(unit));
}

} // namespace

wxString FormatByteCount(uint64_t bytes)
{
	if (bytes < KILO) {
		return CFormat("%u ") % bytes + wxPLURAL("byte", "bytes", static_cast<unsigned>(bytes));
	}
	// The whole division drops the rest: 2047 bytes give "1 kB".
	if (bytes < MEGA) {
		return CFormat("%u ") % (bytes / KILO) + _("kB");
	}
	if (bytes < GIGA) {
		return CFormat("%.2f ") % InUnits(bytes, MEGA) + _("MB");
	}
	// Dividing by 1024 first makes MEGA the right divisor for GB: 1610612736 becomes 1572864,
	// which prints as "1.500 GB".
	if (bytes < TERA) {
		return CFormat("%.3f ") % InUnits(bytes / KILO, MEGA) + _("GB");
	}
	return CFormat("%.3f ") % InUnits(bytes, TERA) + _("TB");
}

wxString GetUsualByteCount()
{
	// Falls in the GB branch and gives "827.842 GB".
	return FormatByteCount(888'888'888'888);
}

wxString FormatSpeed(uint32_t bytesPerSecond)
{
	if (bytesPerSecond < KILO) {
		return CFormat("%u ") % bytesPerSecond + wxPLURAL("byte/sec", "bytes/sec", bytesPerSecond);
	}
	if (bytesPerSecond < MEGA) {
		return CFormat("%.2f ") % (bytesPerSecond / 1024.0) + _("kB/s");
	}
	return CFormat("%.2f ") % (bytesPerSecond / 1048576.0) + _("MB/s");
}

wxString FormatShortNumber(uint64_t count)
{
	if (count < 1000) {
		return CFormat("%u") % count;
	}
	if (count < 1'000'000) {
		return CFormat("%.0f") % InUnits(count, 1000) + _("k");
	}
	if (count < 1'000'000'000) {
		return CFormat("%.2f") % InUnits(count, 1'000'000) + _("M");
	}
	if (count < 1'000'000'000'000) {
		return CFormat("%.2f") % InUnits(count / 1000, 1'000'000) + _("G");
	}
	return CFormat("%.2f") % (static_cast<float>(count) / 1e12F) + _("T");
}

wxString FormatDuration(uint32_t seconds, uint16_t milliseconds)
{
	constexpr uint32_t MINUTE = 60;
	constexpr uint32_t HOUR = 60 * MINUTE;
	constexpr uint32_t DAY = 24 * HOUR;

	if (seconds < MINUTE && milliseconds == 0) {
		return CFormat("%02u %s") % seconds % _("secs");
	}
	if (seconds < MINUTE) {
		return CFormat("%.3f %s") %
		       (static_cast<float>(seconds) + static_cast<float>(milliseconds) / 1000.0F) % _("secs");
	}
	if (seconds < HOUR) {
		return CFormat("%u:%02u %s") % (seconds / MINUTE) % (seconds % MINUTE) % _("mins");
	}
	// Minutes past the full hour, for both texts below: 90061 seconds give "1 Days 01:01 hours".
	const uint32_t minutes = seconds % HOUR / MINUTE;
	if (seconds < DAY) {
		return CFormat("%u:%02u %s") % (seconds / HOUR) % minutes % _("hours");
	}
	return CFormat("%u %s %02u:%02u %s") % (seconds / DAY) % _("Days") % (seconds % DAY / HOUR) % minutes %
	       _("hours");
}

uint32_t GetSizeUnitMultiplier(uint8_t unit)
{
	// Each unit adds ten bits, so 3 gives 1 << 30. A unit of 4 would shift by 40, more than 32
	// bits allow.
	return unit <= 3 ? uint32_t{1} << (10U * unit) : std::numeric_limits<uint32_t>::max();
}
