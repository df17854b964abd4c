/*
 * Visits the shared files in the order of their hashes, 500 a turn. Between turns it keeps just
 * the last hash, so files may come and go meanwhile.
 */
#include "daemon/transfers/uploads/SharedFileWalk.h"

#include <vector>

#include "daemon/files/KnownFile.h"
#include "daemon/transfers/uploads/SharedFileIndex.h"

void CSharedFileWalk::Begin()
{
	Stop();
	m_last.Clear();
	GoOn();
}

void CSharedFileWalk::GoOn()
{
	constexpr std::size_t FILES_AT_ONCE = 500;
	constexpr std::chrono::milliseconds PAUSE{1};
	const std::vector<CKnownFile*> next = m_files.GetFilesAfter(m_last, FILES_AT_ONCE);
	for (CKnownFile* const file : next) {
		// Noted before the visit, which may take the file out of the index.
		m_last = file->GetFileHash();
		m_visit(*file);
	}
	if (next.size() == FILES_AT_ONCE) {
		m_next.CallAfter(PAUSE);
	} else {
		m_onEnd();
	}
}
