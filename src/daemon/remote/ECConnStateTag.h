#pragma once

#include "libs/ec/cpp/ECTag.h"

struct RemoteServices;

/// Which networks are up, as one bit each, and our own destinations.
class CEC_ConnState_Tag : public CECTag {
public:
	explicit CEC_ConnState_Tag(const RemoteServices& services);
};
