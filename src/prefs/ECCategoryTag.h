#pragma once

#include <cstdint>

#include "libs/ec/cpp/ECTag.h"
#include "prefs/Category.h"

class CPreferences;

/// One download category with its index.
class CEC_Category_Tag : public CECTag {
public:
	/// Downloads keep the index of their category in eight bits.
	static constexpr std::size_t MAX_CATEGORIES = 256;

	CEC_Category_Tag(uint32_t index, const CCategory& category, ECDetailLevel detail = EC_DETAIL_FULL);

	/// What a received tag tells.
	[[nodiscard]] static CCategory Read(const CECTag& received);
	/// Makes a new category from a received tag. False when it has another directory than it asked for.
	static bool Create(const CECTag& received, CPreferences& preferences);
	/// Changes the category that the received tag names, which must be there. False when it kept another
	/// directory than it asked for.
	static bool Apply(const CECTag& received, CPreferences& preferences);
};
