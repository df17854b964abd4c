// What the preferences keep beside the configuration file: the user hash, the shared directories and the
// addresses of server lists.

#include <algorithm>
#include <iterator>
#include <memory>

#include <wx/confbase.h>
#include <wx/intl.h>

#include "data/CFile.h"
#include "libs/common/Bytes.h"
#include "libs/common/DamagedFile.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/RandomPool.h"
#include "libs/common/TextFile.h"
#include "libs/platform/ReplaceFile.h"
#include "prefs/CfgItems.h"
#include "prefs/DiskQuestion.h"
#include "prefs/Preferences.h"

namespace {

constexpr uint8_t USER_HASH_VERSION = 0x14;

CMD4Hash RandomHash()
{
	CMD4Hash hash;
	FillRandom({hash.GetHash(), MD4HASH_LENGTH});
	return hash;
}

/// Every user hash carries these two bytes.
void MarkUserHash(CMD4Hash& hash)
{
	hash[5] = 14;
	hash[14] = 111;
}

/// Empty when there is no file. Throws CSafeIOException when it can't be used.
CMD4Hash ReadUserHash(const CPath& path)
{
	if (!path.FileExists()) {
		return {};
	}
	CFile file;
	if (!file.Open(path)) {
		throw CIOFailureException("Cannot open " + path.GetPrintable());
	}
	(void)file.ReadUInt8(); // version
	const CMD4Hash hash = file.ReadHash();
	if (hash.IsEmpty()) { // as after a power failure
		throw CIOFailureException("Only zeros in " + path.GetPrintable());
	}
	return hash;
}

/// Empty when there is none that can be used.
CMD4Hash LoadUserHash(const CPath& path)
try {
	return ReadUserHash(path);
} catch (const CSafeIOException& error) {
	AddLogLine(
	    LogCategory::General, CFormat("Error while reading userhash: %s") % error.what(), LOG_CRITICAL);
	return {};
}

bool HoldsUserHash(const CPath& path, const CMD4Hash& hash)
try {
	return ReadUserHash(path) == hash;
} catch (const CSafeIOException&) {
	return false;
}

/// Whether another user hash may take the place of what is there.
bool MayReplaceUserHash(const CPath& path)
try {
	(void)ReadUserHash(path);
	return true;
} catch (const CSafeIOException&) {
	return KeepDamagedFile(path);
}

/// Blanks at the ends of a line belong to a name, or somebody has typed them. Letters are the bytes of a name
/// that is no UTF-8, or he has typed these, too.
bool IsAmbiguous(const wxString& line)
{
	const CPath stored = CPath::FromUniv(line);
	return wxString(line).Trim().Trim(false) != line || stored.GetPrintable() != stored.GetRaw();
}

/// The folder that such a line names. Its disk is asked.
CPath FindSharedFolder(const wxString& line)
{
	for (const wxString& text : {line, wxString(line).Trim().Trim(false)}) {
		for (const CPath& folder : {CPath::FromUniv(text), CPath(CPath::FromUniv(text).GetPrintable())}) {
			if (folder.DirExists()) {
				return folder;
			}
		}
	}
	return CPath::FromUniv(line); // is stored again as it stands there
}

/// The folders that the lines of the list name. There may be thousands, so the disks are asked once for all.
std::vector<CPath> FindSharedFolders(const std::vector<wxString>& lines)
{
	std::vector<CPath> stored;
	std::ranges::transform(lines, std::back_inserter(stored), &CPath::FromUniv);
	const auto ambiguous = std::ranges::find_if(lines, IsAmbiguous);
	if (ambiguous == lines.end()) {
		return stored;
	}
	const auto found = std::make_shared<std::vector<CPath>>(stored);
	const auto look = [lines, found] {
		for (std::size_t i = 0; i < lines.size(); ++i) {
			if (IsAmbiguous(lines[i])) {
				(*found)[i] = FindSharedFolder(lines[i]);
			}
		}
		return false;
	};
	const bool isLate = askDisk(CPath::FromUniv(*ambiguous), look);
	return isLate ? stored : *found;
}

} // namespace

CPreferences::CPreferences(const wxString& configDir) : m_configDir(configDir)
{
	UserHash = LoadUserHash(CPath(m_configDir + "preferences.dat"));
	const bool isNewUser = UserHash.IsEmpty();
	if (isNewUser) {
		UserHash = RandomHash();
	}
	MarkUserHash(UserHash);
	LoadCats();
	ReloadSharedFolders();
	CTextFile addresses;
	addresses.Open(m_configDir + "addresses.dat", CTextFile::read);
	m_addresses = addresses.ReadLines(TextReadAll);
	if (isNewUser) {
		Save();
	}
}

void CPreferences::ReloadSharedFolders()
{
	if (m_areFoldersNew) {
		return; // the file holds what the user had before
	}
	const CPath path(m_configDir + "shareddir.dat");
	CTextFile file;
	if (!file.Open(path, CTextFile::read) && path.FileExists()) {
		return; // the file may hold more than we know: neither is lost
	}
	const std::vector<CPath> before = std::exchange(
	    m_sharedFolders, FindSharedFolders(file.ReadLines(TextReadSkipEmpty + TextReadSkipComments)));
	m_settingsNumber += m_sharedFolders == before ? 0 : 1;
}

void CPreferences::FollowMoveOfSharedFolders(const wxString& configDir, const CPath& from, const CPath& to)
{
	const CPath path(configDir + "shareddir.dat");
	CTextFile file;
	if (!file.Open(path, CTextFile::read)) {
		return;
	}
	const std::vector<wxString> before = file.ReadLines(TextReadSkipEmpty + TextReadSkipComments);
	std::vector<wxString> lines;
	for (const CPath& folder : FindSharedFolders(before)) {
		lines.push_back(CPath::ToUniv(FollowMovedDirectory(folder, from, to)));
	}
	if (lines != before) {
		file.Open(path, CTextFile::write);
		(void)file.WriteLines(lines); // tells when it fails
	}
}

bool CPreferences::Save()
{
	++m_settingsNumber;
	m_isHashNew = !IsCopy() && !HoldsUserHash(CPath(m_configDir + "preferences.dat"), UserHash);
	SavePreferences();
	return SaveTheRest();
}

bool CPreferences::SaveTheRest()
{
	if (m_isHashNew) {
		SaveUserHash();
	}
	if (m_areFoldersNew) {
		SaveSharedFolders();
	}
	m_hasFailed = m_isHashNew || m_areFoldersNew;
	return wxConfigBase::Get()->Flush() && !m_hasFailed;
}

void CPreferences::SaveUserHash()
{
	const CPath path(m_configDir + "preferences.dat");
	if (!MayReplaceUserHash(path)) {
		return;
	}
	std::string content(1, static_cast<char>(USER_HASH_VERSION));
	content += AsCharacters({UserHash.GetHash(), MD4HASH_LENGTH});
	const std::error_code error = platform::ReplaceFile(path.GetNative(), content);
	m_isHashNew = static_cast<bool>(error);
	if (error && !m_hasFailed) {
		AddLogLine(
		    "IO failure while saving user-hash: " + path.GetPrintable() + " (" + ErrorText(error) + ")",
		    LOG_CRITICAL_CONSOLE);
	}
}

void CPreferences::SaveSharedFolders()
{
	std::vector<wxString> lines;
	std::ranges::transform(m_sharedFolders, std::back_inserter(lines), &CPath::ToUniv);
	CTextFile file;
	file.Open(m_configDir + "shareddir.dat", CTextFile::write);
	m_areFoldersNew = !file.WriteLines(lines);
	if (m_areFoldersNew && !m_hasFailed) {
		AddLogLine(_("Cannot save the list of shared directories"), LOG_CRITICAL_CONSOLE);
	}
}
