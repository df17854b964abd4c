// The download categories and their groups in the configuration file.

#include <algorithm>

#include <wx/confbase.h>
#include <wx/intl.h>

#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/RandomPool.h"
#include "prefs/CfgItems.h"
#include "prefs/DiskQuestion.h"
#include "prefs/Preferences.h"

namespace {

// The number is the place in m_CatList, so Group(3) is "/Cat#3". Category 0 has no group: the
// loops over groups start at 1.
wxString Group(std::size_t index)
{
	return CFormat("/Cat#%i") % index;
}

uint32_t ParseHex(const wxString& text)
{
	unsigned long number = 0;
	return text.ToULong(&number, 16) ? static_cast<uint32_t>(number) : 0;
}

/// Older versions don't know this entry. When they remove a category it stays where it is, and another one
/// takes that place. So the title stands behind the id.
/// @return 0 when the category has none yet
uint32_t ReadId(const wxConfigBase& config, const wxString& group, const wxString& title)
{
	wxString owner;
	// "1a2b Old films" is split at the first space into the id 1a2b and the title "Old films".
	// Without a space the owner stays empty.
	const wxString id = config.Read(group + "/Id", wxString()).BeforeFirst(' ', &owner);
	return owner == title ? ParseHex(id) : 0;
}

void WriteId(wxConfigBase& config, const wxString& group, const CCategory& category)
{
	config.Write(group + "/Id", (CFormat("%x %s") % category.id % category.title).GetString());
}

uint32_t MakeId()
{
	// 0 stands for no id, so a drawn 0 becomes 1.
	return std::max(GetRandomUint32(), 1U);
}

/// One that is missing keeps the name that is stored: it may lie on a disk that comes back.
CPath ReadDirectory(const wxString& stored)
{
	const CPath plain = CPath::FromUniv(stored);
	const CPath directory = ReadCfgDirectory(stored);
	// The names differ only when ReadCfgDirectory chose the printable form. That one is taken if
	// it exists, or if askDisk answers true for a disk that hangs.
	const bool isPlain = directory.GetRaw() == plain.GetRaw();
	return isPlain || askDisk(directory, [directory] { return directory.DirExists(); }) ? directory : plain;
}

CCategory ReadCategory(const wxConfigBase& config, const wxString& group)
{
	const wxString title = config.Read(group + "/Title", wxString());
	// A missing entry gives an empty text or 0. The priority keeps only its low eight bits, so 258
	// in the file becomes 2.
	return {
	    .id = ReadId(config, group, title),
	    .incomingDir = ReadDirectory(config.Read(group + "/Incoming", wxString())),
	    .title = title,
	    .comment = config.Read(group + "/Comment", wxString()),
	    .color = ParseHex(config.Read(group + "/Color", "0")),
	    .priority = static_cast<uint8_t>(ReadCfgInt(config, group + "/Priority", 0)),
	};
}

void WriteCategory(wxConfigBase& config, const wxString& group, const CCategory& category)
{
	// Id and title go together: with a new title and an old id entry, ReadId would give 0 and
	// LoadCats would draw another id.
	WriteId(config, group, category);
	config.Write(group + "/Title", category.title);
	config.Write(group + "/Incoming", CPath::ToUniv(category.incomingDir));
	config.Write(group + "/Comment", category.comment);
	config.Write(group + "/Color", (CFormat("%x") % category.color).GetString());
	WriteCfgInt(config, group + "/Priority", category.priority);
}

bool IsThereOrMade(const CPath& directory)
{
	// A relative path is refused before the disk is asked. The lambda holds a copy, because the
	// question may outlast the wait.
	return directory.IsAbsolute() && askDisk(directory, [directory] { return makeFolder(directory); });
}

} // namespace

CCategory& CPreferences::GetCategory(std::size_t index)
{
	return m_CatList[index < m_CatList.size() ? index : 0];
}

const CCategory& CPreferences::GetCategory(std::size_t index) const
{
	return m_CatList[index < m_CatList.size() ? index : 0];
}

// The index goes first because titles may repeat: with "Films" at 2 and 4, index 4 gives 4.
// Otherwise the first match behind category 0 counts, and 0 means none.
std::size_t CPreferences::FindCategory(std::size_t index, const wxString& title) const
{
	if (index < m_CatList.size() && m_CatList[index].title == title) {
		return index;
	}
	const auto found = std::find_if(m_CatList.begin() + 1, m_CatList.end(),
	    [&title](const CCategory& category) { return category.title == title; });
	return found == m_CatList.end() ? 0 : static_cast<std::size_t>(found - m_CatList.begin());
}

std::size_t CPreferences::FindStoredCategory(uint32_t id, std::size_t number) const
{
	// What was stored without an id has just the number to go by. An id still fits after a removal
	// has moved the numbers, and one that is gone gives 0.
	if (id == 0) {
		return number < m_CatList.size() ? number : 0;
	}
	const auto found = std::ranges::find(m_CatList, id, &CCategory::id);
	return found == m_CatList.end() ? 0 : static_cast<std::size_t>(found - m_CatList.begin());
}

std::size_t CPreferences::AddCat(CCategory category)
{
	m_CatList.push_back(std::move(category));
	return m_CatList.size() - 1;
}

bool CPreferences::CreateCategory(const CCategory& wanted)
{
	CCategory category;
	category.id = MakeId();
	// UpdateCategory falls back to this folder when it refuses the wanted one. The category exists
	// then all the same, though the result is false.
	category.incomingDir = IncomingDir;
	return UpdateCategory(AddCat(std::move(category)), wanted);
}

bool CPreferences::UpdateCategory(std::size_t index, const CCategory& wanted)
{
	if (index >= m_CatList.size()) {
		return false;
	}
	// A directory that is not new may lie on a disk that is not connected: it must not be made elsewhere.
	const bool accepted = IsCopy() || wanted.incomingDir.GetRaw() == m_CatList[index].incomingDir.GetRaw() ||
	                      IsThereOrMade(wanted.incomingDir);
	// A copy, since the entry it may come from is overwritten below.
	const CPath directory = accepted ? wanted.incomingDir : m_CatList[index].incomingDir;
	// A category read from a received tag carries no id, so the old one is put back after the
	// assignment.
	const uint32_t id = m_CatList[index].id;
	m_CatList[index] = wanted;
	m_CatList[index].id = id;
	m_CatList[index].incomingDir = directory;
	++m_categoriesNumber;
	if (index == 0) { // of downloads without a category
		++m_settingsNumber;
		if (!directory.IsSameDir(IncomingDir)) {
			// Read before the new value is saved. If the file names /disk/In while /home/In stands
			// in, categories with either folder move to the new one.
			const CPath chosen = ReadDirectory(wxConfigBase::Get()->Read("/Pelda/IncomingDir", wxString()));
			for (CCategory& category : m_CatList) { // whoever chose no folder has the general one
				const CPath& old = category.incomingDir;
				if (old.IsSameDir(IncomingDir) || old.IsSameDir(chosen)) { // another may stand in for it
					category.incomingDir = directory;
				}
			}
		}
		// Set after the loop, which still compares with the old folder.
		IncomingDir = directory;
		SaveAllItems(*wxConfigBase::Get());
	}
	SaveCats();
	return accepted;
}

void CPreferences::RemoveCat(std::size_t index)
{
	if (index > 0 && index < m_CatList.size()) {
		m_CatList.erase(m_CatList.begin() + static_cast<std::ptrdiff_t>(index));
		++m_categoriesNumber;
		AllcatType = m_CatList.size() == 1 ? AllCategoryFilter{} : AllcatType;
		SaveCats();
	}
}

void CPreferences::LoadCats()
{
	m_CatList.assign(1, CCategory());
	wxConfigBase& config = *wxConfigBase::Get();
	bool isAnyNew = false;
	// A count that is far off must not keep us busy.
	const auto groups = static_cast<int32_t>(config.GetNumberOfGroups());
	const int32_t count = std::min(ReadCfgInt(config, "/General/Count", 0), groups);
	for (int32_t i = 1; i <= count; ++i) {
		const wxString group = Group(static_cast<std::size_t>(i));
		CCategory category = ReadCategory(config, group);
		if (category.title.empty() || !category.incomingDir.IsOk()) {
			AddLogLine(_("Invalid category found, skipping"));
			// The next groups move up in the list: when /Cat#2 is skipped, /Cat#3 gets index 2,
			// and SaveCats later writes it as /Cat#2.
			continue;
		}
		if (category.id == 0 && !IsCopy()) {
			category.id = MakeId();
			WriteId(config, group, category);
			isAnyNew = true;
		}
		// The work gets copies: it may run on another thread after the category was moved into the
		// list.
		workOnDisk(category.incomingDir, [folder = category.incomingDir, title = category.title] {
			if (!folder.DirExists()) {
				AddLogLine(
				    CFormat(
				        _("The directory of the category '%s' is missing, its files go to the general one "
				          "until it is back: %s")) %
				        title % folder.GetPrintable(),
				    LOG_CRITICAL);
			}
		});
		AddCat(std::move(category));
	}
	if (isAnyNew) {
		config.Flush(); // before downloads are stored with them
	}
}

// Works on the groups in the file, up to the first missing number, and not on the list. A category
// that lands in IncomingDir follows even before that folder exists.
void CPreferences::FollowMoveOfCats(wxConfigBase& config, const CPath& from, const CPath& to)
{
	for (std::size_t i = 1; config.HasGroup(Group(i)); ++i) {
		const wxString key = Group(i) + "/Incoming";
		const CPath directory = ReadDirectory(config.Read(key, wxString()));
		config.Write(key, CPath::ToUniv(FollowMovedDirectory(directory, from, to, IncomingDir)));
	}
}

void CPreferences::SaveCats() const
{
	// An empty list was never loaded; saving it would delete the stored groups.
	if (m_CatList.empty()) {
		return;
	}
	wxConfigBase& config = *wxConfigBase::Get();
	WriteCfgInt(config, "/Pelda/AllcatType", static_cast<int32_t>(AllcatType));
	if (!IsCopy()) {
		WriteCfgInt(config, "/General/Count", static_cast<int32_t>(m_CatList.size() - 1));
		for (std::size_t i = 1; i < m_CatList.size(); ++i) {
			WriteCategory(config, Group(i), m_CatList[i]);
		}
		// Removes what is left of a longer list: when four entries become three, /Cat#3 goes and
		// the missing /Cat#4 ends the loop.
		for (std::size_t i = m_CatList.size(); config.DeleteGroup(Group(i)); ++i) {
		}
	}
	config.Flush();
}
