#include "libs/ec/cpp/LoginDigest.h"

#include "libs/common/Format.h"
#include "libs/common/MD5Sum.h"

namespace {

CMD4Hash GetDigest(const wxString& password, const wxString& question)
{
	const wxString questionDigest = MD5Sum(question).GetHash();
	return CMD4Hash(MD5Sum(password.Lower() + questionDigest).GetRawHash().data());
}

} // namespace

CMD4Hash GetLoginDigest(const wxString& password, uint64_t salt)
{
	return GetDigest(password, CFormat("%lX") % salt);
}

CMD4Hash GetDaemonDigest(const wxString& password, uint64_t challenge)
{
	return GetDigest(password, CFormat("daemon %lX") % challenge);
}
