#include "libs/ec/cpp/LoginDigest.h"

#include "libs/common/Format.h"
#include "libs/common/MD5Sum.h"

CMD4Hash GetLoginDigest(const wxString& password, uint64_t salt)
{
	const wxString saltDigest = MD5Sum(CFormat("%lX") % salt).GetHash();
	return CMD4Hash(MD5Sum(password.Lower() + saltDigest).GetRawHash().data());
}
