#include "libs/platform/Access.h"

#include <sys/stat.h>
#include <unistd.h>

#include "libs/platform/SystemCall.h"

namespace platform {

std::error_code MakePrivateDirectory(const std::string& path)
{
	if (mkdir(path.c_str(), 0700) == 0) {
		return {};
	}
	const std::error_code error = LastError();
	struct stat status {};
	const bool exists = stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
	return exists ? std::error_code() : error;
}

std::error_code MakePrivate(const std::string& path)
{
	struct stat status {};
	const std::error_code error = ErrorOf(stat(path.c_str(), &status));
	return error ? error : ErrorOf(chmod(path.c_str(), status.st_mode & 0700));
}

bool IsTrapForUs(const std::string& link)
{
	struct stat itself {};
	struct stat target {};
	return lstat(link.c_str(), &itself) == 0 && stat(link.c_str(), &target) == 0 && itself.st_uid != 0 &&
	       itself.st_uid != geteuid() && target.st_uid == geteuid();
}

} // namespace platform
