#pragma once

#include "daemon/remote/ECSharedFileTag.h"

class CPartFile;

/// One download, with all that is told of a shared file.
class CEC_PartFile_Tag : public CEC_SharedFile_Tag {
public:
	/// @param known what the remote control has of it already, if that is to be left out
	CEC_PartFile_Tag(const CPartFile& file, const CFileSurroundings& surroundings, ECDetailLevel detail,
	    CECValueMap* known = nullptr);

private:
	void AddProgress(const CPartFile& file, const CFileSurroundings& surroundings, CECValueMap* known);
	void AddComments(const CPartFile& file, CECValueMap* known);
	void AddOtherSources(const CPartFile& file, CECValueMap* known);
};
