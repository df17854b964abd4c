/*
 * Keeps a set of folders in a map sorted by normalised path, and lists folders on the disk. GetKey
 * makes the path text by which folders are compared, while the CPath stored beside it is what Get
 * hands out. All keys below a folder begin with its GetPrefix and so stand side by side, which
 * lets HasBelow and GetNextBelow start at upper_bound and stop at the first key that differs. Only
 * AddTree, GetSubFolders and HasSubFolder read the disk, through ForEachFolder.
 */
#include "gui/settings/SharedFolders.h"

#include <algorithm>
#include <array>
#include <filesystem>

#include "libs/common/NaturalCompare.h"

namespace {

namespace fs = std::filesystem;

// Works on the text alone and resolves no links. "/data/./films//" becomes "/data/films/" and then
// "/data/films"; the root keeps its only slash.
std::string GetKey(const CPath& folder)
{
	std::string key = fs::path(folder.GetNative()).lexically_normal();
	while (key.size() > 1 && key.ends_with('/')) {
		key.pop_back();
	}
	return key;
}

/// What the keys of all folders below begin with.
std::string GetPrefix(const CPath& folder)
{
	// The closing slash keeps "/database" from counting as below "/data". The root already ends
	// with one, and "//" would match no key.
	const std::string key = GetKey(folder);
	return key.ends_with('/') ? key : key + '/';
}

CPath ToPath(const fs::path& native)
{
	return CPath::FromUniv(wxString::From8BitData(native.c_str()));
}

/// Without those that can't be read.
fs::directory_iterator Open(const fs::path& folder)
{
	// With an error code the constructor doesn't throw but yields the end iterator, so an
	// unreadable folder looks empty.
	std::error_code ignored;
	return {folder, fs::directory_options::skip_permission_denied, ignored};
}

/// Has the function look at each folder in this one until it returns false.
template <typename Look>
void ForEachFolder(const fs::path& folder, Look look)
{
	std::error_code error;
	// A failed increment also leads to the end iterator and ends the loop quietly. is_directory
	// follows links, so links to folders are looked at too.
	for (fs::directory_iterator entry = Open(folder); entry != fs::directory_iterator();
	     entry.increment(error)) {
		std::error_code ignored;
		if (entry->is_directory(ignored) && !look(*entry)) {
			return;
		}
	}
}

/// Other systems hide what was deleted on a disk, and what they note of it, only from their own users.
bool IsHidden(const fs::path& folder)
{
	constexpr std::array OF_OTHER_SYSTEMS{
	    "$RECYCLE.BIN", "RECYCLER", "System Volume Information", "#recycle", "@Recycle", "@eaDir"};
	const CPath name = ToPath(folder.filename());
	return name.GetRaw().StartsWith(".") || std::ranges::any_of(OF_OTHER_SYSTEMS, [&](const char* other) {
		return name.GetRaw().IsSameAs(other, false);
	});
}

} // namespace

CSharedFolders::CSharedFolders(const std::vector<CPath>& folders)
{
	for (const CPath& folder : folders) {
		Add(folder);
	}
}

std::vector<CPath> CSharedFolders::Get() const
{
	std::vector<CPath> folders;
	for (const auto& [key, folder] : m_folders) {
		folders.push_back(folder);
	}
	return folders;
}

bool CSharedFolders::operator==(const CSharedFolders& other) const
{
	// Only the keys count; different spellings of the same folders are equal.
	return std::ranges::equal(m_folders, other.m_folders, {}, &decltype(m_folders)::value_type::first,
	    &decltype(m_folders)::value_type::first);
}

bool CSharedFolders::Contains(const CPath& folder) const
{
	return m_folders.contains(GetKey(folder));
}

bool CSharedFolders::HasBelow(const CPath& folder) const
{
	const std::string prefix = GetPrefix(folder);
	// For the root, key and prefix are both "/". upper_bound steps over an equal key, so the root
	// isn't found below itself.
	const auto next = m_folders.upper_bound(prefix);
	return next != m_folders.end() && next->first.starts_with(prefix);
}

std::vector<CPath> CSharedFolders::GetNextBelow(const CPath& folder) const
{
	const std::string prefix = GetPrefix(folder);
	CSharedFolders found;
	for (auto next = m_folders.upper_bound(prefix);
	     next != m_folders.end() && next->first.starts_with(prefix); ++next) {
		// Cuts the key behind the first part below the folder: with the prefix "/a/", "/a/b/c"
		// gives "/a/b". "/a/b/d" gives the same and is dropped by Add.
		found.Add(ToPath(next->first.substr(0, next->first.find('/', prefix.size()))));
	}
	return found.Get();
}

void CSharedFolders::Add(const CPath& folder)
{
	// When the key is there already, the first spelling stays.
	m_folders.try_emplace(GetKey(folder), folder);
}

void CSharedFolders::Remove(const CPath& folder)
{
	m_folders.erase(GetKey(folder));
}

void CSharedFolders::AddTree(const CPath& folder, bool withHidden)
{
	constexpr std::array NO_FILES{"/dev", "/proc", "/sys"};
	const std::string key = GetKey(folder);
	if (std::ranges::find(NO_FILES, key) != NO_FILES.end()) {
		return;
	}
	// The folder named by the caller is added even if it is hidden or a link; the tests below
	// apply only to what is found inside.
	Add(folder);
	ForEachFolder(folder.GetNative(), [&](const fs::directory_entry& entry) {
		std::error_code ignored;
		if (!entry.is_symlink(ignored) && (withHidden || !IsHidden(entry.path()))) {
			AddTree(ToPath(entry.path()), withHidden);
		}
		return true;
	});
}

void CSharedFolders::RemoveTree(const CPath& folder)
{
	Remove(folder);
	const std::string prefix = GetPrefix(folder);
	std::erase_if(m_folders, [&](const auto& entry) { return entry.first.starts_with(prefix); });
}

// With {A, B} before and {B, C} now, a set {A, B, D} becomes {B, C, D}: D was in neither and
// stays.
void CSharedFolders::Follow(const CSharedFolders& before, const CSharedFolders& now)
{
	for (const auto& [key, folder] : before.m_folders) {
		if (!now.m_folders.contains(key)) {
			m_folders.erase(key);
		}
	}
	for (const auto& [key, folder] : now.m_folders) {
		if (!before.m_folders.contains(key)) {
			m_folders.try_emplace(key, folder);
		}
	}
}

std::vector<CPath> GetSubFolders(const CPath& folder)
{
	std::vector<CPath> folders;
	ForEachFolder(folder.GetNative(), [&](const fs::directory_entry& entry) {
		folders.push_back(ToPath(entry.path()));
		return true;
	});
	// The file system lists its entries in no particular order.
	std::ranges::sort(folders, [](const CPath& left, const CPath& right) {
		return NaturalCompareNoCase(left.GetPrintable(), right.GetPrintable()) < 0;
	});
	return folders;
}

bool HasSubFolder(const CPath& folder)
{
	bool isFound = false;
	ForEachFolder(folder.GetNative(), [&](const fs::directory_entry&) {
		isFound = true;
		return false;
	});
	return isFound;
}
