#pragma once

#include <wx/string.h>

#include "app/Observable.h"
#include "gui/mirror/MirrorChanges.h"

class CMirror;
class CVarkListCtrl;

/// Says in an empty list why it is empty. Nobody knows that before the daemon has told what it has.
class CEmptyText : private CObserver<MirrorChanges> {
public:
	/// @param list has it as a member
	CEmptyText(CVarkListCtrl& list, CMirror& mirror, const wxString& text);

private:
	void ReceiveNotification(CObservable<MirrorChanges>* subject, const MirrorChanges& changes) override;

	CVarkListCtrl& m_list;
	const CMirror& m_mirror;
	wxString m_text;
};
