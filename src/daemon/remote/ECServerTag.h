#pragma once

#include "libs/ec/cpp/ECTag.h"

class CServer;

/// One server of the list.
class CEC_Server_Tag : public CECTag {
public:
	/// Named by its destination. Values that are empty or zero are left out.
	CEC_Server_Tag(const CServer& server, ECDetailLevel detail);
	/// Named by its number, with what the remote control doesn't know yet.
	CEC_Server_Tag(const CServer& server, CECValueMap& known);
};
