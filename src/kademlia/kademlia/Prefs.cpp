#include "kademlia/kademlia/Prefs.h"

#include "data/CFile.h"
#include "data/MemFile.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Log.h"

namespace Kademlia {

CPrefs::CPrefs(const wxString& configDir) : m_filename(configDir + "preferencesKad.dat")
{
	if (!ReadFile()) {
		m_clientID = GetRandomUint128();
		WriteFile();
	}
}

bool CPrefs::ReadFile()
{
	try {
		CFile file;
		if (m_filename.FileExists() && file.Open(m_filename)) {
			(void)file.ReadUInt16(); // nothing that counts
			m_clientID = file.ReadUInt128();
		}
	} catch (const CSafeIOException& error) {
		AddLogLine(LogCategory::KadPrefs, "IO error while reading prefs: " + error.what(), LOG_CRITICAL);
	}
	return m_clientID != CUInt128();
}

void CPrefs::WriteFile() const
{
	CMemFile content;
	content.WriteUInt16(0);
	content.WriteUInt128(m_clientID);
	content.WriteUInt8(0); // no tags
	try {
		CFile file(m_filename, CFile::ModeSafeWrite);
		if (file.IsOpened()) {
			file.WriteBytes(content.GetData());
			(void)file.Close(); // logs why it fails
		}
	} catch (const CSafeIOException& error) {
		AddLogLine(LogCategory::KadPrefs, "IO failure while saving kad-prefs: " + error.what(), LOG_CRITICAL);
	}
}

} // namespace Kademlia
