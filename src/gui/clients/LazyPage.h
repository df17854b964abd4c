#pragma once

#include <unordered_set>

#include <wx/panel.h>

#include "app/Observable.h"
#include "gui/mirror/MirrorChanges.h"

class CMirror;

/// A page with lists of files and clients. While it is hidden it does nothing: what has changed meanwhile, it
/// hears when it is shown again.
class CLazyPage : public wxPanel, private CObserver<MirrorChanges> {
protected:
	CLazyPage(wxWindow* parent, CMirror& mirror);

	/// Tells only of files, clients, friends, categories and settings.
	virtual void ShowChanges(const MirrorChanges& changes) = 0;

	CMirror& m_mirror;

private:
	void ReceiveNotification(CObservable<MirrorChanges>* subject, const MirrorChanges& changes) override;

	// While it was hidden.
	std::unordered_set<uint64_t> m_missedFiles;
	std::unordered_set<uint64_t> m_missedClients;
	bool m_hasMissedCategories = false;
	bool m_hasMissedSettings = false;
};
