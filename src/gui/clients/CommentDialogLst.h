#pragma once

#include <vector>

#include <wx/dialog.h>

#include "gui/mirror/PartFile.h"

class CMirror;
template <typename T, typename Found>
class CObjectList;

enum {
	IDW_COMMENTLIST_CLOSE = 10068,
	IDW_COMMENTLIST_LIST = 10070,
	IDW_COMMENTLIST_COUNT,
	IDW_COMMENTLIST_REFRESH,
};

/// What the sources of a download say of it.
class CCommentDialogLst : public wxDialog {
public:
	CCommentDialogLst(wxWindow* parent, const CMirror& mirror, uint64_t download);

private:
	using CCommentList = CObjectList<FileRatingEntry, const FileRatingEntry*>;

	void ShowAllColumns();
	void UpdateList();

	const CMirror& m_mirror;
	uint64_t m_download;
	std::vector<FileRatingEntry> m_comments; ///< without those that the user filters out
	CCommentList* m_list = nullptr;          ///< the toolkit's
};
