#pragma once

#include "libs/ec/cpp/ECTag.h"

class BitVector;
class CKnownFile;
class CUpDownClient;

/// One peer: who he is, what he gets from us and what we get from him.
class CEC_UpDownClient_Tag : public CECTag {
public:
	/// @param known what the remote control has of him already, if that is to be left out
	CEC_UpDownClient_Tag(const CUpDownClient& client, ECDetailLevel detail, CECValueMap* known = nullptr);

private:
	void AddIdentity(const CUpDownClient& client, CECValueMap* known);
	void AddTransfer(const CUpDownClient& client, CECValueMap* known);
	void AddStanding(const CUpDownClient& client, CECValueMap* known);
	void AddFiles(const CUpDownClient& client, CECValueMap* known);
	void AddFile(ECTagName name, const CKnownFile* file, ECTagName partsName, const BitVector& parts,
	    CECValueMap* known);
	void AddDetails(const CUpDownClient& client, CECValueMap* known);
};
