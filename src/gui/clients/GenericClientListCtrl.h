#pragma once

#include <optional>
#include <unordered_set>
#include <vector>

#include "gui/clients/ClientRow.h"
#include "gui/list/ObjectList.h"
#include "gui/mirror/MirrorChanges.h"

class CMirror;

enum {
	IDM_SHOW_DETAILS = 6001,
	IDM_ADD_FRIEND = 6002,
	IDM_VIEW_FILES = 6004,
	IDM_FRIEND_SLOT = 6005,
	IDM_SWAP_SOURCE = 6006,
	IDM_CLIENT_SEND_MESSAGE = 6013,
};

/// The peers that have to do with some files, which the page chooses.
class CGenericClientListCtrl : public CObjectList<Source, std::optional<Source>> {
public:
	/// Shows the peers of these files and no others.
	void ShowSources(const std::vector<uint64_t>& files);
	/// Hand it each answer of the daemon.
	void UpdateSources(const MirrorChanges& changes);

protected:
	CGenericClientListCtrl(wxWindow* parent, wxWindowID id, const wxString& name,
	    std::vector<CListColumn<Source>> columns, CMirror& mirror);

	/// What he gives us, or gets from us. 0 is none.
	[[nodiscard]] virtual uint32_t GetFile(const CUpDownClient& client) const = 0;
	/// Whether it is being transferred, or somebody waits for it.
	[[nodiscard]] virtual bool IsActive(const CUpDownClient& client) const = 0;
	/// Whether he has a row for this file.
	[[nodiscard]] virtual bool IsListed(const CUpDownClient& client) const;
	/// Rows of those who have one of the files, but are asked for one that isn't shown.
	[[nodiscard]] virtual std::unordered_set<RowId> GetA4AFRows() const { return {}; }

	CMirror& m_mirror;
	std::unordered_set<uint64_t> m_files; ///< whose peers are shown

private:
	[[nodiscard]] std::optional<Source> FindSource(RowId row) const;
	[[nodiscard]] int GetGroup(const Source& source) const override { return -static_cast<int>(source.type); }
	[[nodiscard]] bool IsSortedLive() const override;
	void FillMenu(wxMenu& menu) override;

	void BindCommands();
	void ShowDetails(RowId row);
	void OnToggleFriends();
	void OnFriendSlot(bool hasSlot);
	void OnSwapSource();

	std::unordered_set<RowId> m_a4afRows;
};
