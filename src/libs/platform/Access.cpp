#include "libs/platform/Access.h"

#include <algorithm>
#include <array>
#include <climits>
#include <fcntl.h>
#include <filesystem>
#include <linux/openat2.h>
#include <list>
#include <string_view>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "libs/platform/Descriptor.h"
#include "libs/platform/SystemCall.h"

namespace fs = std::filesystem;

namespace platform {

namespace {

/// A container may have a root of its own. That of the machine then has the number that stands for all users
/// whom the container doesn't know.
bool IsRoot(uid_t user)
{
	struct stat status {};
	return user == 0 || (stat("/proc/sys", &status) == 0 && status.st_uid == user);
}

/// Goes there step by step, as the kernel does: nobody can exchange a link between two looks at it.
/// @param isLedByAnother becomes true when another user, who isn't root, has made one of the links
Descriptor Follow(const fs::path& path, bool& isLedByAnother)
{
	constexpr int MAX_LINKS = 40;
	const open_how withoutLinks{.flags = O_PATH | O_CLOEXEC, .mode = 0, .resolve = RESOLVE_NO_SYMLINKS};
	Descriptor place(
	    static_cast<int>(syscall(SYS_openat2, AT_FDCWD, path.c_str(), &withoutLinks, sizeof(withoutLinks))));
	if (place.IsOpen()) { // as nearly always, and there may be hundreds of thousands of files
		return place;
	}
	int links = 0;
	std::list<fs::path> way(path.begin(), path.end());
	for (; !way.empty(); way.pop_front()) {
		if (way.front().empty()) { // behind a slash at the end
			continue;
		}
		Descriptor next(openat(place.Get(), way.front().c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
		struct stat status {};
		if (fstat(next.Get(), &status) == -1) {
			return {};
		}
		if (!S_ISLNK(status.st_mode)) {
			place = std::move(next);
			continue;
		}
		std::array<char, PATH_MAX> target{};
		const ssize_t length = readlinkat(next.Get(), "", target.data(), target.size());
		if (length == -1 || ++links > MAX_LINKS) {
			return {};
		}
		isLedByAnother = isLedByAnother || (status.st_uid != geteuid() && !IsRoot(status.st_uid));
		const fs::path rest(std::string_view(target.data(), static_cast<std::size_t>(length)));
		way.insert(std::next(way.begin()), rest.begin(), rest.end());
	}
	return place;
}

/// Many users have a group of their own, with nobody else in it.
bool IsForUsAlone(const std::string& path)
{
	struct stat status {};
	const bool isOurs = stat(path.c_str(), &status) == 0 && status.st_uid == geteuid();
	const mode_t others = status.st_gid == getegid() ? S_IRWXO : S_IRWXG | S_IRWXO;
	return isOurs && (status.st_mode & others) == 0;
}

/// By its own mode, or that of a folder above it.
bool IsKeptFromOthers(const fs::path& place)
{
	fs::path part;
	return std::any_of(
	    place.begin(), place.end(), [&](const auto& name) { return IsForUsAlone(part /= name); });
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

fs::path PlaceOf(int opened)
{
	std::error_code error;
	return fs::read_symlink("/proc/self/fd/" + std::to_string(opened), error);
}

bool IsTrapForUs(const std::string& path, int opened)
{
	std::error_code error;
	bool isLedByAnother = false;
	const Descriptor end = Follow(fs::absolute(path, error), isLedByAnother);
	return (opened != -1 && PlaceOf(end.Get()) != PlaceOf(opened)) ||
	       (isLedByAnother && IsKeptFromOthers(PlaceOf(end.Get())));
}

} // namespace platform
