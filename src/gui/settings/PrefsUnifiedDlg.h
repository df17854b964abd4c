#pragma once

#include <set>
#include <vector>

#include <wx/dialog.h>

class CMirror;
class wxListCtrl;
class wxSimplebook;
struct PrefsPage;

/// The preferences of the window and of the daemon: one page for each subject. It stays hidden between two
/// uses.
class PrefsUnifiedDlg : public wxDialog {
public:
	PrefsUnifiedDlg(wxWindow* parent, CMirror& mirror);

	/// Shows itself as soon as the daemon has told its settings.
	void Open();

private:
	/// What follows when the daemon has taken the settings.
	struct Consequences {
		std::set<int> changed{};          ///< ids of controls
		std::vector<wxString> messages{}; ///< for the user, one after the other
	};

	wxWindow* MakePageList(wxWindow* parent);
	wxWindow* MakePages(wxWindow* parent);
	wxWindow* MakePage(const PrefsPage& page);
	void BindCommands();
	void ShowFilled();
	void OfferConfigPlaces();

	void OnOk();
	void OnCancel();
	/// Has the window show at once what the control says now.
	void OnLiveSetting(int id);

	/// Stores what the user has changed.
	Consequences TakeSettings();
	/// Returns the ids of the controls that the user has changed.
	std::set<int> TransferChanges();
	/// @param notTaken by the daemon
	void FollowUp(Consequences consequences, const std::vector<const void*>& notTaken);
	/// What the controls are called whose settings these are, one a line.
	[[nodiscard]] wxString GetNames(const std::vector<const void*>& settings) const;

	CMirror& m_mirror;
	bool m_isPerUser = true; ///< the configuration is not beside the program
	// The toolkit's.
	wxListCtrl* m_pageList = nullptr;
	wxSimplebook* m_pages = nullptr;
};
