#pragma once

#include "libs/ec/cpp/ECTag.h"

struct RemoteServices;

/// Which networks are up, as one bit each, the server that we are connected to, and our own destinations.
class CEC_ConnState_Tag : public CECTag {
public:
	/// @param detail of the server; only its number for an incremental update
	CEC_ConnState_Tag(const RemoteServices& services, ECDetailLevel detail);
};
