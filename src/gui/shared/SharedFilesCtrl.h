/*
 * A list control for shared files whose menu sets priorities, edits comments and names, reads
 * collections and copies links.
 */
#pragma once

#include "gui/clients/EmptyText.h"
#include "gui/list/ObjectList.h"
#include "gui/mirror/KnownFile.h"

class CMirror;

/// The files that the daemon shares.
class CSharedFilesCtrl : public CObjectList<CKnownFile> {
public:
	CSharedFilesCtrl(wxWindow* parent, wxWindowID id, CMirror& mirror);

private:
	// The window hands over the ids of all known files; this keeps those that aren't shared out of
	// the list.
	[[nodiscard]] bool IsShown(const CKnownFile& file) const override { return file.IsShared(); }
	void FillMenu(wxMenu& menu) override;

	void BindCommands();
	void OnRename();
	void OnAddCollection();
	void OnCreateURI(int command);
	[[nodiscard]] wxString MakeLink(const CKnownFile& file, int command) const;

	CMirror& m_mirror;
	CEmptyText m_emptyText;
};
