#pragma once

#include "data/ObfuscationOptions.h"
#include "prefs/Preferences.h"

/// What the user wants of hidden connections.
[[nodiscard]] inline ObfuscationOptions GetOwnObfuscation()
{
	const bool isSupported = CPreferences::IsClientCryptLayerSupported;
	const bool isRequested = isSupported && CPreferences::IsCryptLayerRequested;
	return {.isSupported = isSupported,
	    .isRequested = isRequested,
	    .isRequired = isRequested && CPreferences::IsClientCryptLayerRequired};
}
