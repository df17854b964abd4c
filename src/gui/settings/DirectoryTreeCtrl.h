#pragma once

#include "gui/settings/Setting.h"
#include "gui/settings/SharedFolders.h"
#include "gui/widgets/VarkTreeCtrl.h"
#include "prefs/Preferences.h"
#include "prefs/PrefsTable.h"

/// The folders of this machine, of which the user marks those to be shared: a double click marks one, a right
/// click one with all that is below it. Of a daemon on another machine it only lists the shared ones.
class CDirectoryTreeCtrl : public CVarkTreeCtrl {
public:
	CDirectoryTreeCtrl(wxWindow* parent, wxWindowID id, bool isLocal);

	/// Reads the disk, the first time that it is called: call it when the tree is to be seen.
	void Init();

	void SetSharedDirectories(CSharedFolders folders);
	[[nodiscard]] const CSharedFolders& GetSharedDirectories() const { return m_shared; }

protected:
	/// Not that of all folders.
	[[nodiscard]] wxSize DoGetBestSize() const override { return {300, 200}; }
	[[nodiscard]] wxString GetSpokenText(const wxTreeItemId& item) const override;

private:
	void OpenHome();
	void AddFolder(const wxTreeItemId& parent, const CPath& folder, const wxString& name);
	void ReadFolders(const wxTreeItemId& item);
	void OnItemActivated(const wxTreeItemId& item);
	void OnItemRightClick(const wxTreeItemId& item);
	void LeaveOutRefused();
	void ListAll();
	/// Bold are shared folders; another picture have those with shared ones below them.
	void Mark(const wxTreeItemId& item);
	void MarkBelow(const wxTreeItemId& item);

	CSharedFolders m_shared;
	const bool m_isLocal;
	wxTreeItemId m_root; ///< hidden
};

/// The shared folders, shown by a CDirectoryTreeCtrl.
class CSharedFoldersSetting : public CSettingBase {
public:
	explicit CSharedFoldersSetting(CPreferences& preferences)
	    : CSettingBase(&SHARED_FOLDERS_SETTING), m_preferences(preferences)
	{
	}

	[[nodiscard]] wxObject* Clone() const override { return new CSharedFoldersSetting(*this); }
	bool TransferToWindow() override;
	bool TransferFromWindow() override;

private:
	CPreferences& m_preferences;
	CSharedFolders m_shown;
};
