#pragma once

#include "daemon/remote/RemoteCore.h"
#include "libs/ec/cpp/ECTag.h"

/// Which networks are up, as one bit each, and our own destinations.
class CEC_ConnState_Tag : public CECTag {
public:
	explicit CEC_ConnState_Tag(const CRemoteCore::I2PState& i2p);
};
