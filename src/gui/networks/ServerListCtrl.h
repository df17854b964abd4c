#pragma once

#include "gui/clients/EmptyText.h"
#include "gui/list/ObjectList.h"
#include "gui/mirror/Server.h"

class CMirror;

/// The servers that the daemon knows. The one that it is connected to stands out.
class CServerListCtrl : public CObjectList<CServer> {
public:
	CServerListCtrl(wxWindow* parent, wxWindowID id, CMirror& mirror);

private:
	void FillMenu(wxMenu& menu) override;
	void DrawName(CListCell& cell, const CServer& server) const;
	[[nodiscard]] std::vector<CListColumn<CServer>> GetColumns() const;
	[[nodiscard]] bool IsCurrent(const CServer& server) const;

	void BindCommands();
	void OnConnect(RowId row);
	void OnRemove(const std::vector<RowId>& rows, const wxString& question);
	void RemoveServer(RowId row);
	void OnCopyLinks() const;
	void OnRemoveSelected();

	CMirror& m_mirror;
	CEmptyText m_emptyText;
};
