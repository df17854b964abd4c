#pragma once

#include "libs/ec/cpp/ECTag.h"

class CSearchFile;

/// One file that a search has found.
class CEC_SearchFile_Tag : public CECTag {
public:
	/// @param known what the remote control has of it already, if that is to be left out
	CEC_SearchFile_Tag(const CSearchFile& file, ECDetailLevel detail, CECValueMap* known = nullptr);
};
