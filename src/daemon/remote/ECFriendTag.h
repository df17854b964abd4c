#pragma once

#include "libs/ec/cpp/ECTag.h"

class CFriend;

/// One friend, with what the remote control doesn't know yet.
class CEC_Friend_Tag : public CECTag {
public:
	/// @param client the remote-control id of the peer that he is; 0 when he isn't there
	CEC_Friend_Tag(const CFriend& entry, uint32_t client, CECValueMap& known);
};
