/*
 * A repeating timer steps through the bitmaps and wraps round; the list mustn't be empty, since
 * the constructor shows its first one.
 */
#include "gui/widgets/AnimatedPicture.h"

CAnimatedPicture::CAnimatedPicture(
    wxWindow* parent, wxWindowID id, std::vector<wxBitmapBundle> pictures, int delay)
    : wxStaticBitmap(parent, id, pictures.front()), m_pictures(std::move(pictures))
{
	Bind(wxEVT_TIMER, [this](wxTimerEvent&) {
		m_shown = (m_shown + 1) % m_pictures.size();
		SetBitmap(m_pictures[m_shown]);
	});
	m_timer.Start(delay);
}
