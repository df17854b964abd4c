#pragma once

#include "gui/list/ObjectList.h"
#include "gui/mirror/Friend.h"

class CMirror;

/// The user's friends, those in blue who are online. They stand in the order in which they came.
class CFriendListCtrl : public CObjectList<CFriend> {
public:
	CFriendListCtrl(wxWindow* parent, wxWindowID id, CMirror& mirror);

private:
	[[nodiscard]] wxColour GetTextColour(const CFriend& entry) const override;
	void FillMenu(wxMenu& menu) override;

	void BindCommands();
	void OnShowDetails();
	void OnRemoveFriend();
	void OnSetFriendslot(bool hasSlot);
	[[nodiscard]] bool HasFriendSlot(const CFriend& entry) const;

	CMirror& m_mirror;
};
