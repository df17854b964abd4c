#pragma once

#include <map>
#include <vector>

#include <wx/dialog.h>

#include "app/Observable.h"
#include "gui/mirror/MirrorChanges.h"
#include "gui/mirror/PartFile.h"

class CMirror;
template <typename T, typename Found>
class CObjectList;

enum {
	IDW_FILE_FULL_NAME = 10038,
	IDW_FILE_MET_NAME,
	IDW_FILE_HASH,
	IDW_FILE_SIZE,
	IDW_FILE_STATUS,
	IDW_FILE_LAST_SEEN_COMPLETE,
	IDW_FILE_FOUND_SOURCES,
	IDW_FILE_TRANSFERRING_SOURCES,
	IDW_FILE_PART_COUNT,
	IDW_FILE_AVAILABLE,
	IDW_FILE_DATARATE,
	IDW_FILE_ACTIVE_TIME,
	IDW_FILE_TRANSFERRED,
	IDW_FILE_COMPLETED_SIZE,
	IDW_FILE_LOST_CORRUPTION = 10053,
	IDW_FILE_GAINED_COMPRESSION,
	IDW_FILE_SAVED_ICH,
	IDW_FILE_NAMES_LIST,
	IDW_FILE_TAKEOVER,
	IDW_FILE_SHOW_COMMENTS,
	IDW_FILE_CLEANUP,
	IDW_FILE_NEW_NAME,
	IDW_FILE_NEXT,
	IDW_FILE_PREVIOUS,
	IDW_FILE_RENAME,
	IDW_FILE_OK,
};

/// Everything about one download, and about the next ones in the list without closing. It can be renamed
/// here, also to a name by which its sources know it.
class CFileDetailDialog : public wxDialog, private CObserver<MirrorChanges> {
public:
	/// @param downloads in the order of the list
	/// @param first which to begin with
	CFileDetailDialog(wxWindow* parent, CMirror& mirror, std::vector<uint64_t> downloads, uint64_t first);

private:
	using SourceName = CPartFile::SourceName;
	using CNamesList = CObjectList<SourceName, const SourceName*>;

	void MakeControls();
	void BindCommands();
	void ReceiveNotification(CObservable<MirrorChanges>* subject, const MirrorChanges& changes) override;

	/// Null when it has gone meanwhile.
	[[nodiscard]] const CPartFile* GetDownload() const;
	void ShowData();
	void ShowTransfer(const CPartFile& file);
	void UpdateNameList(const CPartFile& file);
	void AllowRenaming(const CPartFile& file);

	void Step(int by);
	void SetNewName(const wxString& name, bool isEdited);
	void OnTakeover();
	/// @return false when the user has to choose another name
	bool TakeName();

	CMirror& m_mirror;
	std::vector<uint64_t> m_downloads;
	uint64_t m_download;
	std::map<uint64_t, SourceName> m_names; ///< those that differ only in case are one
	bool m_nameEdited = false;              ///< the field doesn't show the present name, but one for it
	CNamesList* m_namesList = nullptr;      ///< the toolkit's
};
