/*
 * Hands changes of the mirrored data to the page at once while it is shown and gathers them while
 * it is hidden. The next show event sends what was gathered as one batch and leaves the store
 * empty for the next time.
 */
#include "gui/clients/LazyPage.h"

#include <utility>

#include "gui/mirror/Mirror.h"

namespace {

/// Leaves the set empty.
MirrorChanges::Ids TakeAll(std::unordered_set<uint64_t>& ids)
{
	const std::unordered_set<uint64_t> taken = std::exchange(ids, {});
	return {taken.begin(), taken.end()};
}

} // namespace

CLazyPage::CLazyPage(wxWindow* parent, CMirror& mirror) : wxPanel(parent), m_mirror(mirror)
{
	Bind(wxEVT_SHOW, [this](wxShowEvent& event) {
		event.Skip();
		if (event.IsShown()) {
			// It comes even when nothing was missed, with empty lists and both flags false, so
			// ShowChanges has to cope with that.
			ShowChanges({.files = TakeAll(m_missedFiles),
			    .clients = TakeAll(m_missedClients),
			    .categories = std::exchange(m_hasMissedCategories, false),
			    .settings = std::exchange(m_hasMissedSettings, false)});
		}
	});
	mirror.AddObserver(this);
}

void CLazyPage::ReceiveNotification(CObservable<MirrorChanges>* /*subject*/, const MirrorChanges& changes)
{
	// Changes of other kinds alone end here and neither reach the page nor are kept for it.
	if (changes.files.empty() && changes.clients.empty() && changes.friends.empty() && !changes.categories &&
	    !changes.settings) {
		return;
	}
	if (IsShown()) {
		ShowChanges(changes);
		return;
	}
	// Friends only have other pictures, which are drawn anew when the page is shown.
	m_missedFiles.insert(changes.files.begin(), changes.files.end());
	m_missedClients.insert(changes.clients.begin(), changes.clients.end());
	m_hasMissedCategories |= changes.categories;
	m_hasMissedSettings |= changes.settings;
}
