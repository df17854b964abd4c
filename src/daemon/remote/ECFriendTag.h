#pragma once

#include "libs/ec/cpp/ECTag.h"

class CFriend;

/// One friend, with what the remote control doesn't know yet.
class CEC_Friend_Tag : public CECTag {
public:
	CEC_Friend_Tag(const CFriend& entry, CECValueMap& known);
};
