#pragma once

#include "prefs/Preferences.h"

/// What the user wants of hidden connections. Each setting counts only with the one before it.
struct OwnObfuscation {
	bool isSupported = CPreferences::IsClientCryptLayerSupported;
	bool isRequested = isSupported && CPreferences::IsCryptLayerRequested;
	bool isRequired = isRequested && CPreferences::IsClientCryptLayerRequired;
};
