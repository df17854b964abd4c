#pragma once

#include <wx/dialog.h>

class CMirror;

enum {
	IDW_FRIEND_DESTINATION = 10076,
	IDW_FRIEND_NAME,
	IDW_FRIEND_HASH,
	IDW_FRIEND_COMMIT,
	IDW_FRIEND_CANCEL,
	IDW_FRIEND_COPY_OWN,
};

/// The user names a new friend by his destination.
class CAddFriend : public wxDialog {
public:
	CAddFriend(wxWindow* parent, CMirror& mirror);

private:
	void OnAdd();
	/// Without white space around it.
	[[nodiscard]] wxString GetText(int field) const;
	void Refuse(const wxString& reason);

	CMirror& m_mirror;
};
