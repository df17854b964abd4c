#pragma once

#include "gui/clients/GenericClientListCtrl.h"

/// Where the selected downloads come from.
class CSourceListCtrl : public CGenericClientListCtrl {
public:
	CSourceListCtrl(wxWindow* parent, wxWindowID id, CMirror& mirror);

private:
	[[nodiscard]] uint32_t GetFile(const CUpDownClient& client) const override;
	[[nodiscard]] bool IsActive(const CUpDownClient& client) const override;
	[[nodiscard]] std::unordered_set<RowId> GetA4AFRows() const override;
};

/// Who gets the shared files from us.
class CSharedFilePeersListCtrl : public CGenericClientListCtrl {
public:
	// These stand for files: whatever is wanted of us, and whatever is being uploaded.
	static constexpr uint64_t ALL_FILES = ~uint64_t{0};
	static constexpr uint64_t ACTIVE_UPLOADS = ALL_FILES - 1;

	CSharedFilePeersListCtrl(wxWindow* parent, wxWindowID id, CMirror& mirror);

private:
	[[nodiscard]] uint32_t GetFile(const CUpDownClient& client) const override;
	[[nodiscard]] bool IsActive(const CUpDownClient& client) const override;
	[[nodiscard]] bool IsListed(const CUpDownClient& client) const override;
};
