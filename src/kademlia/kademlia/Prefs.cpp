/*
 * Loads our id from preferencesKad.dat when it is constructed, and only if that gives none does it
 * draw a random one and write it, so a good file is never rewritten.
 */
#include "kademlia/kademlia/Prefs.h"

#include "data/MemFile.h"
#include "libs/common/Bytes.h"
#include "libs/common/DamagedFile.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Log.h"
#include "libs/platform/File.h"
#include "libs/platform/ReplaceFile.h"

namespace Kademlia {

CPrefs::CPrefs(const wxString& configDir) : m_filename(configDir + "preferencesKad.dat")
{
	ReadFile();
	if (m_clientID == CUInt128()) {
		m_clientID = GetRandomUint128();
		WriteFile();
	}
}

void CPrefs::ReadFile()
{
	const auto report = [](const wxString& problem) {
		AddLogLine(LogCategory::KadPrefs, "IO error while reading prefs: " + problem, LOG_CRITICAL);
	};
	std::string content;
	const std::error_code error = platform::ReadWholeFile(m_filename.GetNative(), content);
	// A missing file is normal at the first start and isn't reported.
	if (error && error != std::errc::no_such_file_or_directory) {
		report(m_filename.GetPrintable() + " (" + ErrorText(error) + ")");
	}
	if (error) {
		return;
	}
	try {
		CMemFile file(AsBytes(content));
		(void)file.ReadUInt16(); // nothing that counts
		// A file that ends too early throws before the assignment, so m_clientID keeps its default
		// and the constructor draws a new id.
		m_clientID = file.ReadUInt128();
	} catch (const CSafeIOException& problem) {
		report(problem.what());
	}
}

void CPrefs::WriteFile() const
{
	// An existing file gave no id. If it can't be put aside, it isn't overwritten, and the new id
	// lasts only for this run.
	if (m_filename.FileExists() && !KeepDamagedFile(m_filename)) {
		return;
	}
	CMemFile content;
	content.WriteUInt16(0);
	content.WriteUInt128(m_clientID);
	content.WriteUInt8(0); // no tags
	if (const std::error_code error =
	        platform::ReplaceFile(m_filename.GetNative(), AsCharacters(content.GetData()))) {
		AddLogLine(LogCategory::KadPrefs,
		    "IO failure while saving kad-prefs: " + m_filename.GetPrintable() + " (" + ErrorText(error) + ")",
		    LOG_CRITICAL);
	}
}

} // namespace Kademlia
