/*
 * Declares a dialog that follows one peer through the mirror's notifications. It keeps his id and
 * no pointer to him, since he can vanish while the dialog is open, and looks him up for each
 * update.
 */
#pragma once

#include <wx/dialog.h>

#include "app/Observable.h"
#include "gui/mirror/MirrorChanges.h"

class CMirror;
class CUpDownClient;

enum {
	IDW_CLIENT_DETAILS_DIALOG = 9997,
	// The ids from here on count up by one, so a new one in between shifts all that follow.
	IDW_CLIENT_USERNAME = 10095,
	IDW_CLIENT_USERHASH,
	IDW_CLIENT_SOFTWARE,
	IDW_CLIENT_VERSION,
	IDW_CLIENT_TCP_DEST,
	IDW_CLIENT_UDP_DEST,
	IDW_CLIENT_SERVER_IP,
	IDW_CLIENT_SERVER_NAME,
	IDW_CLIENT_OBFUSCATION,
	IDW_CLIENT_KAD,
	IDW_CLIENT_CURRENT_REQUEST,
	IDW_CLIENT_AVG_UP_RATE,
	IDW_CLIENT_AVG_DOWN_RATE,
	IDW_CLIENT_UP_SESSION,
	IDW_CLIENT_DOWN_SESSION,
	IDW_CLIENT_UP_TOTAL,
	IDW_CLIENT_DOWN_TOTAL,
	IDW_CLIENT_SCORE_RATIO,
	IDW_CLIENT_SECURE_IDENT,
	IDW_CLIENT_QUEUE_RANK,
	IDW_CLIENT_QUEUE_SCORE,
	IDW_CLIENT_DETAILS_CLOSE,
};

/// Everything about one peer. It closes itself when the daemon has no more to do with him.
class CClientDetailDialog : public wxDialog, private CObserver<MirrorChanges> {
public:
	// The mirror is kept by reference and must outlive the dialog. The id may be that of a peer
	// who has gone.
	CClientDetailDialog(wxWindow* parent, CMirror& mirror, uint32_t client);

private:
	void MakeControls();
	void ReceiveNotification(CObservable<MirrorChanges>* subject, const MirrorChanges& changes) override;
	void ShowClient(const CUpDownClient& client);
	void ShowIdentity(const CUpDownClient& client);
	void ShowTransfers(const CUpDownClient& client);

	CMirror& m_mirror;
	uint32_t m_client;
};
