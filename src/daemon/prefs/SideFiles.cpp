// What the preferences keep beside the configuration file: the user hash, the shared directories and the
// addresses of server lists.

#include <algorithm>
#include <iterator>

#include <wx/intl.h>

#include "daemon/prefs/CfgItems.h"
#include "daemon/prefs/Preferences.h"
#include "data/CFile.h"
#include "libs/common/Bytes.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"
#include "libs/common/RandomPool.h"
#include "libs/common/TextFile.h"
#include "libs/platform/ReplaceFile.h"

namespace {

// Fills the first byte of preferences.dat. ReadUserHash skips that byte without comparing it.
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
	// Both places are overwritten whatever they held, so marking a hash that was read from the
	// file a second time does no harm.
	hash[5] = 14;
	hash[14] = 111;
}

/// Empty when there is no file or when it can't be used; in that case it stays under another name.
CMD4Hash ReadUserHash(const CPath& path)
{
	if (!path.FileExists()) {
		return {};
	}
	try {
		// Lives only inside the try block, so it is destroyed before the file is renamed below.
		CFile file;
		if (!file.Open(path)) {
			// Thrown so that a file which can't be opened takes the same way as one that is too
			// short: a log line, then the rename.
			throw CIOFailureException("Cannot open " + path.GetPrintable());
		}
		(void)file.ReadUInt8(); // version
		return file.ReadHash();
	} catch (const CSafeIOException& error) {
		AddLogLine(
		    LogCategory::General, CFormat("Error while reading userhash: %s") % error.what(), LOG_CRITICAL);
	}
	CPath::RenameFile(path, path.AppendExt("damaged"), true);
	return {};
}

} // namespace

CPreferences::CPreferences(const wxString& configDir) : m_configDir(configDir)
{
	UserHash = ReadUserHash(CPath(m_configDir + "preferences.dat"));
	// Must be asked before a random hash is put in. It also decides whether the constructor writes
	// anything at the end.
	const bool isNewUser = UserHash.IsEmpty();
	if (isNewUser) {
		UserHash = RandomHash();
	}
	// Applies to hashes from the file too, so one that lacks the marks gets them in memory and
	// keeps them at the next save.
	MarkUserHash(UserHash);
	LoadCats();
	ReloadSharedFolders();
	CTextFile addresses;
	addresses.Open(m_configDir + "addresses.dat", CTextFile::read);
	m_addresses = addresses.ReadLines(TextReadAll);
	if (isNewUser) {
		SaveUserHash();
		SavePreferences();
	}
}

void CPreferences::ReloadSharedFolders()
{
	const CPath path(m_configDir + "shareddir.dat");
	CTextFile file;
	// Only a file that exists but can't be opened keeps the old list. When there is none, the list
	// is emptied.
	if (!file.Open(path, CTextFile::read) && path.FileExists()) {
		return; // the file may hold more than we know: neither is lost
	}
	m_sharedFolders.clear();
	m_areFoldersNew = false;
	for (const wxString& line : file.ReadLines(TextReadAll)) {
		const CPath folder = ReadCfgDirectory(line);
		if (folder.DirExists()) {
			m_sharedFolders.push_back(folder);
		} else {
			// Makes the next Save write the shorter list. Of three lines with one folder gone, two
			// are kept and two are written.
			m_areFoldersNew = true;
			AddLogLine(CFormat("Dropping non-existing shared directory: %s") % folder.GetPrintable());
		}
	}
}

void CPreferences::Save() const
{
	SaveUserHash();
	SavePreferences();
	// Without this test each save would rewrite shareddir.dat, even when the list is what the file
	// already holds.
	if (m_areFoldersNew) {
		SaveSharedFolders();
	}
}

void CPreferences::SaveUserHash() const
{
	// The layout that ReadUserHash expects: one version byte, then the 16 bytes of the hash, 17 in
	// all.
	std::string content(1, static_cast<char>(USER_HASH_VERSION));
	content += AsCharacters({UserHash.GetHash(), MD4HASH_LENGTH});
	const std::string path = ToNativePath(m_configDir + "preferences.dat");
	if (const std::error_code error = platform::ReplaceFile(path, content, platform::ACCESS_PRIVATE)) {
		// A failure is only logged. The hash in memory stays in use, and the next Save tries
		// again.
		AddLogLine(
		    LogCategory::General, "IO failure while saving user-hash: " + ErrorText(error), LOG_CRITICAL);
	}
}

void CPreferences::SaveSharedFolders() const
{
	std::vector<wxString> lines;
	std::ranges::transform(m_sharedFolders, std::back_inserter(lines), &CPath::ToUniv);
	CTextFile file;
	file.Open(m_configDir + "shareddir.dat", CTextFile::write);
	if (!file.WriteLines(lines)) {
		AddLogLine(_("Cannot save the list of shared directories"), LOG_CRITICAL);
	}
}
