#pragma once

#include "libs/ec/cpp/ECTag.h"

class CFileSurroundings;
class CKnownFile;

/// One shared file.
class CEC_SharedFile_Tag : public CECTag {
public:
	/// @param known what the remote control has of it already, if that is to be left out
	CEC_SharedFile_Tag(const CKnownFile& file, const CFileSurroundings& surroundings, ECDetailLevel detail,
	    CECValueMap* known = nullptr);

protected:
	/// Without any values.
	CEC_SharedFile_Tag(ECTagName name, const CKnownFile& file);
	void AddFile(const CKnownFile& file, const CFileSurroundings& surroundings, ECDetailLevel detail,
	    CECValueMap* known);
};
