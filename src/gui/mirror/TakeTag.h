#pragma once

#include "libs/common/Log.h"
#include "libs/ec/cpp/ECTag.h"

/// Stores a destination, if it is told. One that we can't use costs nothing else of its object.
inline void TakeDest(const CECTag& tag, ECTagName name, CI2PAddress& dest)
{
	try {
		tag.AssignIfExist(name, dest);
	} catch (const CVarkException& error) {
		dest = {};
		LOG_DEBUG(LogCategory::ExternalConnect, error.what());
	}
}

/// Stores a value of an enumeration, if it is told.
template <typename Code>
void TakeCode(const CECTag& tag, ECTagName name, Code& code)
{
	if (const CECTag* const told = tag.GetTagByName(name)) {
		code = static_cast<Code>(told->GetInt());
	}
}
