#include "daemon/files/Disks.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <vector>

#include <wx/intl.h>

#include "libs/common/ErrorText.h"
#include "libs/common/TextFile.h"
#include "libs/platform/Disk.h"

namespace {

/// Some desktops remove the place of a disk with it.
bool IsGoneOrEmpty(const CPath& folder)
{
	std::error_code error;
	const bool isEmpty = std::filesystem::is_empty(folder.GetNative(), error);
	return error ? error == std::errc::no_such_file_or_directory : isEmpty;
}

/// The folder itself, and all above it but "/".
std::vector<CPath> WithParents(const CPath& folder)
{
	std::vector<CPath> all;
	CPath next = folder.JoinPaths(CPath("x")).GetPath(); // without a separator at the end
	while (next.IsOk() && next.GetRaw() != "/") {
		all.push_back(next);
		next = next.GetPath();
	}
	return all;
}

} // namespace

wxString GetObstacleText(const std::error_code& error)
{
	return error == std::errc::no_such_device
	           ? _("its disk is away; connect it, or choose another folder in the preferences")
	           : ErrorText(error);
}

CDisks::CDisks(const wxString& configDir) : m_list(configDir + "mountpoints.dat") {}

std::error_code CDisks::Prepare(const CPath& folder) const
{
	if (IsAway(folder)) {
		return std::make_error_code(std::errc::no_such_device);
	}
	std::error_code error;
	std::filesystem::create_directory(folder.GetNative(), error);
	if (!error) {
		Remember(folder);
	}
	return error;
}

/// A disk was mounted there, and now there is nothing. Once the user has put something into the folder, it is
/// one like any other.
bool CDisks::IsAway(const CPath& folder) const
{
	const std::set<CPath> mountPoints = ReadMountPoints();
	return std::ranges::any_of(WithParents(folder), [&](const CPath& place) {
		return mountPoints.contains(place) &&
		       IsGoneOrEmpty(place) && // some systems mount a disk when somebody looks for it
		       !platform::IsMountPoint(place.GetNative());
	});
}

void CDisks::Remember(const CPath& folder) const
{
	std::vector<CPath> places = WithParents(folder);
	std::erase_if(places, [](const CPath& place) { return !platform::IsMountPoint(place.GetNative()); });
	const std::scoped_lock lock(s_mutex);
	std::set<CPath> mountPoints = ReadMountPoints();
	const std::size_t before = mountPoints.size();
	mountPoints.insert(places.begin(), places.end());
	if (mountPoints.size() == before) {
		return;
	}
	std::vector<wxString> lines;
	std::ranges::transform(mountPoints, std::back_inserter(lines), &CPath::ToUniv);
	CTextFile file;
	if (file.Open(m_list, CTextFile::write)) {
		file.WriteLines(lines); // tells when it fails
	}
}

std::set<CPath> CDisks::ReadMountPoints() const
{
	std::set<CPath> mountPoints;
	CTextFile file;
	if (file.Open(m_list, CTextFile::read)) {
		for (const wxString& line : file.ReadLines(TextReadSkipEmpty)) {
			mountPoints.insert(CPath::FromUniv(line));
		}
	}
	return mountPoints;
}
