/*
 * Chooses the text of an empty list anew at each notification of the mirror: a loading notice
 * until HasToldAll, then the given text.
 */
#include "gui/clients/EmptyText.h"

#include "gui/list/VarkListCtrl.h"
#include "gui/mirror/Mirror.h"

CEmptyText::CEmptyText(CVarkListCtrl& list, CMirror& mirror, const wxString& text)
    : m_list(list), m_mirror(mirror), m_text(text)
{
	ReceiveNotification(&mirror, {});
	mirror.AddObserver(this);
}

void CEmptyText::ReceiveNotification(
    CObservable<MirrorChanges>* /*subject*/, const MirrorChanges& /*changes*/)
{
	m_list.SetEmptyText(m_mirror.HasToldAll() ? m_text : _("Loading ..."));
}
