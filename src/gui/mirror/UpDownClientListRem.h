#pragma once

#include "gui/mirror/RemoteContainer.h"
#include "gui/mirror/UpDownClient.h"

/// The peers that the daemon deals with.
class CUpDownClientListRem : public CRemoteContainer<CUpDownClient> {
public:
	/// @return how many peers are new
	std::size_t ProcessUpdate(const CECTag& clients, MirrorChanges& changes);
};
