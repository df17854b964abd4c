/*
 * Two lists of clients that tell their common base class which file a client belongs to and
 * whether it is active. One goes by the download side of a client, the other by its upload side.
 */
#include "gui/clients/SourceListCtrl.h"

#include "gui/clients/ClientColumns.h"
#include "gui/mirror/Mirror.h"

CSourceListCtrl::CSourceListCtrl(wxWindow* parent, wxWindowID id, CMirror& mirror)
    : CGenericClientListCtrl(parent, id, "Sources", GetSourceColumns(mirror), mirror)
{
	SetEmptyText(_("Sources of the selected downloads appear here."));
}

uint32_t CSourceListCtrl::GetFile(const CUpDownClient& client) const
{
	return client.requestFile;
}

bool CSourceListCtrl::IsActive(const CUpDownClient& client) const
{
	return client.downloadState == DS_DOWNLOADING || client.downloadState == DS_ONQUEUE;
}

// Makes a row out of client and file for what the downloads in m_files have in a4afSources. A
// client that is listed anyway gets none, while one that stands with two of the files gets two
// rows.
std::unordered_set<RowId> CSourceListCtrl::GetA4AFRows() const
{
	std::unordered_set<RowId> rows;
	for (const uint64_t id : m_files) {
		const CPartFile* file = m_mirror.knownfiles.FindDownload(id);
		if (file == nullptr) {
			continue;
		}
		for (const uint32_t source : file->a4afSources) {
			const CUpDownClient* client = m_mirror.clientlist.Find(source);
			if (client != nullptr && !IsListed(*client)) {
				rows.insert(MakeClientRow(source, file->id));
			}
		}
	}
	return rows;
}

CSharedFilePeersListCtrl::CSharedFilePeersListCtrl(wxWindow* parent, wxWindowID id, CMirror& mirror)
    : CGenericClientListCtrl(parent, id, "Peers", GetPeerColumns(mirror), mirror)
{
}

uint32_t CSharedFilePeersListCtrl::GetFile(const CUpDownClient& client) const
{
	return client.uploadFile;
}

bool CSharedFilePeersListCtrl::IsActive(const CUpDownClient& client) const
{
	return client.uploadState == US_UPLOADING || client.uploadState == US_ONUPLOADQUEUE;
}

// GetFile gives 32 bits, so no client's file can equal ALL_FILES or ACTIVE_UPLOADS, which are at
// the top of 64 bits. They have to be asked for here.
bool CSharedFilePeersListCtrl::IsListed(const CUpDownClient& client) const
{
	return CGenericClientListCtrl::IsListed(client) ||
	       (client.uploadFile != 0 && m_files.contains(ALL_FILES)) ||
	       (client.uploadState == US_UPLOADING && m_files.contains(ACTIVE_UPLOADS));
}
