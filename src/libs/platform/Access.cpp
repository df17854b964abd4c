#include "libs/platform/Access.h"

#include <algorithm>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

#include "libs/platform/SystemCall.h"

namespace platform {

namespace {

bool IsLinkOfAnother(const std::string& path)
{
	struct stat status {};
	return lstat(path.c_str(), &status) == 0 && S_ISLNK(status.st_mode) && status.st_uid != 0 &&
	       status.st_uid != geteuid();
}

/// Many users have a group of their own, with nobody else in it.
bool IsForUsAlone(const std::string& path)
{
	struct stat status {};
	const bool isOurs = stat(path.c_str(), &status) == 0 && status.st_uid == geteuid();
	const mode_t others = status.st_gid == getegid() ? S_IRWXO : S_IRWXG | S_IRWXO;
	return isOurs && (status.st_mode & others) == 0;
}

/// Looks at each folder that leads there, and at the place itself.
bool IsAnyOnTheWay(const std::filesystem::path& place, bool (*isIt)(const std::string& path))
{
	std::filesystem::path part;
	return std::any_of(place.begin(), place.end(), [&](const auto& name) { return isIt(part /= name); });
}

} // namespace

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

bool IsTrapForUs(const std::string& path)
{
	std::error_code error;
	return IsAnyOnTheWay(path, IsLinkOfAnother) &&
	       IsAnyOnTheWay(std::filesystem::canonical(path, error), IsForUsAlone);
}

} // namespace platform
