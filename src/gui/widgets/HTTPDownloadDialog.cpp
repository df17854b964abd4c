/*
 * Builds a dialog with turning arrows, a gauge and a line of text, which UpdateGauge brings up to
 * date with each count of bytes. Cancelling only hides the dialog and calls the function given by
 * the owner.
 */
#include "gui/widgets/HTTPDownloadDialog.h"

#include <algorithm>

#include <wx/gauge.h>
#include <wx/intl.h>
#include <wx/stattext.h>

#include "data/SizeText.h"
#include "gui/layout/Layout.h"
#include "gui/widgets/AnimatedPicture.h"
#include "gui/widgets/BindCommand.h"
#include "gui/widgets/Pictures.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

enum : wxWindowID { IDW_ANIMATION = 10073, IDW_PROGRESS, IDW_SIZE };

/// The arrows that mean transfers go round.
std::vector<wxBitmapBundle> GetTurningArrows()
{
	constexpr int STEPS = 12;
	constexpr int SIZE = 40;
	std::vector<wxBitmapBundle> pictures;
	for (int i = 0; i < STEPS; ++i) {
		std::string svg = GetPictureFile("reload:orange");
		// The group goes behind the first tag and before the last one, so it turns all that the
		// picture contains. Each step adds 30 degrees around the point 8, 8, so the fourth picture
		// is turned by 90.
		svg.insert(
		    svg.find('>') + 1, "<g transform=\"rotate(" + std::to_string(i * 360 / STEPS) + " 8 8)\">");
		svg.insert(svg.rfind('<'), "</g>");
		pictures.push_back(DrawPicture(svg, SIZE));
	}
	return pictures;
}

} // namespace

CHTTPDownloadDialog::CHTTPDownloadDialog(wxWindow* parent, std::function<void()> onCancel)
    : wxDialog(parent, wxID_ANY, _("Downloading..."))
{
	using namespace layout;
	const auto makeAnimation = [](wxWindow* dialog) {
		return new CAnimatedPicture(dialog, IDW_ANIMATION, GetTurningArrows());
	};
	Fill(this)({
	    Buttons({Own(makeAnimation)}),
	    Text(_("Downloading, please wait ...")),
	    Gauge(IDW_PROGRESS),
	    Text(_("Unknown size"), IDW_SIZE),
	    Buttons({Button(wxID_CANCEL, _("Cancel")).Default()}),
	});
	m_progressbar = static_cast<wxGauge*>(FindWindow(IDW_PROGRESS));
	m_size = static_cast<wxStaticText*>(FindWindow(IDW_SIZE));
	// Closing the window or pressing Escape leads here too, since wxDialog turns both into a press
	// of Cancel.
	BindCommand(*this, wxEVT_BUTTON, wxID_CANCEL, [this, onCancel = std::move(onCancel)] {
		AddLogLine(_("HTTP download cancelled"));
		Hide();
		onCancel();
	});
}

void CHTTPDownloadDialog::UpdateGauge(uint64_t total, uint64_t received)
{
	m_size->SetLabel(CFormat("( %s / %s )") % FormatByteCount(received) %
	                 (total == 0 ? _("Unknown") : FormatByteCount(total)));
	if (total != 0) {
		// 512 of 2048 bytes give 25. The limit keeps the result at 100 if more arrives than was
		// announced, and with an unknown total the gauge stays where it was.
		m_progressbar->SetValue(static_cast<int>(std::min(received, total) * 100 / total));
	}
	Layout();
}
