#pragma once

#include <map>

#include <wx/panel.h>

#include "app/Observable.h"
#include "gui/mirror/MirrorChanges.h"
#include "libs/i2p/I2PAddress.h"

class CChatSelector;
class CFriendListCtrl;
class CMirror;
class CVarkTextCtrl;

/// Friends, and the chats with them.
class CChatWnd : public wxPanel, private CObserver<MirrorChanges> {
public:
	CChatWnd(wxWindow* parent, CMirror& mirror);

private:
	void MakeControls();
	void BindCommands();
	void ReceiveNotification(CObservable<MirrorChanges>* subject, const MirrorChanges& changes) override;

	void StartSessions();
	void OnSend();
	void OnTabRightClick(wxMouseEvent& event);
	void CheckNewButtonsState();

	CMirror& m_mirror;
	std::map<uint64_t, CI2PAddress> m_friends; ///< by id: a friend who is gone has no destination any more
	// The toolkit's.
	CFriendListCtrl* m_friendList = nullptr;
	CChatSelector* m_chatSelector = nullptr;
	CVarkTextCtrl* m_message = nullptr;
};
