#include "daemon/files/PrivateLink.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <system_error>

#include "libs/common/Path.h"
#include "libs/platform/Access.h"

namespace fs = std::filesystem;

bool IsPrivateLink(const CPath& path, int opened)
{
	const fs::path link = path.GetNative();
	if (platform::IsTrapForUs(link, opened)) {
		return true;
	}
	std::error_code error;
	if (!fs::is_symlink(link, error)) {
		return false;
	}
	const fs::path place = fs::canonical(link, error);
	if (error) { // it leads nowhere
		return false;
	}
	constexpr std::array OF_THE_SYSTEM{"/etc", "/proc", "/sys"};
	const auto isBelow = [&](const fs::path& folder) {
		return std::ranges::mismatch(folder, place).in1 == folder.end();
	};
	if (std::ranges::any_of(OF_THE_SYSTEM, isBelow)) {
		return true;
	}
	// The user shares the folder, hidden or not. Some programs keep its content in a hidden one below it.
	const fs::path folder = fs::canonical(link.parent_path(), error);
	const auto [own, rest] = std::ranges::mismatch(place, folder);
	const auto isHidden = [](const fs::path& name) { return name.native().starts_with('.'); };
	return rest != folder.end() && std::any_of(own, place.end(), isHidden);
}
