/*
 * Keeps a copy of the shared files sorted by id: it is fetched again when the change count
 * differs, as on the first call, and sorted only when out of order.
 */
#include "daemon/remote/SharedFilesById.h"

#include <algorithm>

#include "daemon/files/KnownFile.h"
#include "daemon/transfers/uploads/SharedFileList.h"

const std::vector<CKnownFile*>& CSharedFilesById::Get(const CSharedFileList& files)
{
	if (m_changes != files.CountChanges()) {
		m_changes = files.CountChanges();
		m_files = files.CopyFileList();
	}
	if (!std::ranges::is_sorted(m_files, {}, &CKnownFile::GetECID)) { // ids may change, too
		std::ranges::sort(m_files, {}, &CKnownFile::GetECID);
	}
	return m_files;
}
