/*
 * Works out a peer's texts and credit ratio from his stored fields on each call, and keeps no
 * result.
 */
#include "gui/mirror/UpDownClient.h"

#include "data/CreditRatio.h"
#include "prefs/Preferences.h"

wxString CUpDownClient::GetClientVerString() const
{
	const wxString name = GetSoftStr();
	return versionText.empty() || name == "Unknown" ? name : name + " " + versionText;
}

float CUpDownClient::GetScoreRatio() const
{
	// While ECUseSecIdent is on, such a state gives 1, whatever was transferred.
	const bool isDoubtful = identState != IdentState::NotAvailable && identState != IdentState::Identified;
	return CPreferences::ECUseSecIdent && isDoubtful ? 1 : GetCreditRatio(downloadedTotal, uploadedTotal);
}

wxString CUpDownClient::GetIdentText() const
{
	return SecureIdentStateToStr(CPreferences::ECUseSecIdent, identState);
}
