#include "daemon/files/Disks.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <vector>

#include "libs/common/TextFile.h"
#include "libs/platform/Disk.h"

namespace {

bool IsEmptyFolder(const CPath& folder)
{
	std::error_code error;
	return std::filesystem::is_empty(folder.GetNative(), error) && !error;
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

CDisks::CDisks(const CPath& list) : m_list(list) {}

std::error_code CDisks::Prepare(const CPath& folder)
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
bool CDisks::IsAway(const CPath& folder)
{
	std::vector<CPath> places = WithParents(folder);
	{
		const std::scoped_lock lock(m_mutex);
		Read();
		std::erase_if(places, [this](const CPath& place) { return !m_mountPoints.contains(place); });
	}
	return std::ranges::any_of(places, [](const CPath& place) {
		return !platform::IsMountPoint(place.GetNative()) && IsEmptyFolder(place);
	});
}

void CDisks::Remember(const CPath& folder)
{
	std::vector<CPath> places = WithParents(folder);
	std::erase_if(places, [](const CPath& place) { return !platform::IsMountPoint(place.GetNative()); });
	const std::scoped_lock lock(m_mutex);
	const std::size_t before = m_mountPoints.size();
	m_mountPoints.insert(places.begin(), places.end());
	if (m_mountPoints.size() > before) {
		Save();
	}
}

void CDisks::Read()
{
	CTextFile file;
	if (!m_isRead && file.Open(m_list, CTextFile::read)) {
		for (const wxString& line : file.ReadLines(TextReadSkipEmpty)) {
			m_mountPoints.insert(CPath::FromUniv(line));
		}
	}
	m_isRead = true;
}

void CDisks::Save() const
{
	std::vector<wxString> lines;
	std::ranges::transform(m_mountPoints, std::back_inserter(lines), &CPath::ToUniv);
	CTextFile file;
	if (file.Open(m_list, CTextFile::write)) {
		file.WriteLines(lines); // tells when it fails
	}
}
