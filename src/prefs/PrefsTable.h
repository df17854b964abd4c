#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "libs/ec/cpp/ECTag.h"

class CPreferences;

/// What stands for lists, which no variable holds.
inline constexpr char SHARED_FOLDERS_SETTING = 0;
inline constexpr char LOG_CATEGORIES_SETTING = 0;

/// How one setting gets into the tag of its group, and out of one that was received.
struct PrefsSetting {
	const void* setting; ///< the variable that it is kept in, or what stands for it
	std::function<void(CECTag& group, const CPreferences&)> add;
	/// @param presence a switch is on when its tag is there, whatever it holds
	std::function<void(const CECTag& group, bool presence, CPreferences&)> apply;
};

/// Settings that a remote control asks for together. They travel in one tag.
struct PrefsGroup {
	uint32_t selection; ///< the bit that asks for it
	ECTagName tag;
	std::vector<PrefsSetting> settings;
};

/// All groups but the categories, in the order in which they are sent.
[[nodiscard]] const std::vector<PrefsGroup>& GetPrefsTable();
