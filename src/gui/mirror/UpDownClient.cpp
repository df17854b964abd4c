#include "gui/mirror/UpDownClient.h"

#include <algorithm>
#include <cmath>

#include "prefs/Preferences.h"

wxString CUpDownClient::GetClientVerString() const
{
	const wxString name = GetSoftStr();
	return versionText.empty() || name == "Unknown" ? name : name + " " + versionText;
}

float CUpDownClient::GetScoreRatio() const
{
	constexpr uint64_t FIRST_BYTES = 1'000'000; // that are worth nothing yet
	constexpr double MEGABYTE = 1'048'576;
	constexpr double BEST = 10;
	const bool isDoubtful = identState != IdentState::NotAvailable && identState != IdentState::Identified;
	if ((CPreferences::ECUseSecIdent && isDoubtful) || downloadedTotal < FIRST_BYTES) {
		return 1;
	}
	const auto downloaded = static_cast<double>(downloadedTotal);
	const double byBalance = uploadedTotal == 0 ? BEST : 2 * downloaded / static_cast<double>(uploadedTotal);
	return static_cast<float>(
	    std::clamp(std::min(byBalance, std::sqrt(downloaded / MEGABYTE + 2)), 1.0, BEST));
}

wxString CUpDownClient::GetIdentText() const
{
	return SecureIdentStateToStr(CPreferences::ECUseSecIdent, identState);
}
