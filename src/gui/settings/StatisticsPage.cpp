// The page "Statistics".

#include <wx/choice.h>
#include <wx/colordlg.h>

#include "gui/layout/Layout.h"
#include "gui/mirror/WindowSettings.h"
#include "gui/settings/PageTools.h"
#include "gui/settings/Pages.h"
#include "gui/settings/Setting.h"
#include "gui/settings/SettingIds.h"
#include "gui/widgets/BindCommand.h"
#include "gui/widgets/Colours.h"
#include "libs/common/Format.h"
#include "prefs/Preferences.h"

using namespace layout;
using P = CPreferences;

namespace {

/// The colours of the graphs. A choice has one entry for each, and the button beside it shows that colour.
class CStatColorsSetting : public CSettingBase {
public:
	// One control stands for the whole array, which a CSetting with its single value can't
	// express. The address of the array tells others which setting this is.
	CStatColorsSetting() : CSettingBase(&WindowSettings::StatColors) {}
	[[nodiscard]] wxObject* Clone() const override { return new CStatColorsSetting(*this); }

	// The user works on a copy. If the dialog is cancelled, the array keeps its colours, and the
	// next transfer to the window overwrites the copy. An entry must be selected already, since
	// ShowColor asks for the chosen colour.
	bool TransferToWindow() override
	{
		m_colors = WindowSettings::StatColors;
		ShowColor();
		return true;
	}
	bool TransferFromWindow() override
	{
		// Writes the whole array back, whichever entry is selected at the moment.
		WindowSettings::StatColors = m_colors;
		return true;
	}

	void ShowColor()
	{
		const wxColour color(GetColor());
		// The button is found by its place, so it has to be created directly after the choice with
		// the same parent. A control put between the two in the layout would be coloured instead.
		wxWindow& button = *GetWindow()->GetNextSibling();
		button.SetBackgroundColour(color);
		button.SetForegroundColour(ReadableOn(color, *wxBLACK));
	}
	void ChangeColor()
	{
		// The colour is not valid when the user cancels the colour dialog, and then nothing
		// changes.
		if (const wxColour color = wxGetColourFromUser(GetWindow(), wxColour(GetColor())); color.IsOk()) {
			// GetColor returns a reference, so this writes into the copy; the array follows on the
			// transfer from the window. GetRGB packs red into the lowest byte, pure red being
			// 0x0000FF, and the constructor of wxColour unpacks it the same way.
			GetColor() = color.GetRGB();
			ShowColor();
		}
	}

private:
	/// The chosen one.
	uint32_t& GetColor()
	{
		// The position in the choice is the index in the array: "Grid", the second entry, is
		// m_colors[1]. The names on the page must therefore keep the order of the colours. Without
		// a selection the index would be -1 and at would throw.
		const int entry = static_cast<wxChoice*>(GetWindow())->GetSelection();
		return m_colors.at(static_cast<std::size_t>(entry));
	}

	decltype(WindowSettings::StatColors) m_colors{}; ///< as the user wants them
};

} // namespace

// The labels above the sliders are made empty, because LetLabelFollow supplies their texts from
// the slider values. That and the lookup of the colour choice need the controls, so Fill comes
// first.
void PreferencesStatisticsTab(wxWindow* page, CMirror& /*mirror*/)
{
	Fill(page)({
	    Group(_("Graphs"))({
	        Text("", IDW_GRAPH_INTERVAL_LABEL),
	        Slider(IDW_GRAPH_INTERVAL, 0, 120).Shows(CSetting(P::StatGraphsInterval)),
	        Text("", IDW_AVERAGE_LABEL),
	        Slider(IDW_AVERAGE, 5, 100).Shows(CSetting(P::StatsAverageMinutes)),
	        Text("", IDW_GRAPH_SCALE_LABEL),
	        Slider(IDW_GRAPH_SCALE, 2, 200).Shows(CSetting(P::VariousStatisticsMaxValue)),
	        Text(_("Select Statistics Colors")),
	        Side({Choice(IDW_COLOUR_CHOICE,
	                  {_("Background"), _("Grid"), _("Download current"), _("Download running average"),
	                      _("Download session average"), _("Upload current"), _("Upload running average"),
	                      _("Upload session average"), _("Active connections"), _("Active downloads"),
	                      _("Active uploads"), _("Systray Icon Speedbar"), _("Kad-nodes current"),
	                      _("Kad-nodes running"), _("Kad-nodes session")})
	                  .Shows(CStatColorsSetting())
	                  .Grow(),
	            Button(IDW_COLOUR, _("Select"))}),
	    }),
	    Group(_("Statistics Tree"))({
	        Text("", IDW_TREE_INTERVAL_LABEL),
	        Slider(IDW_TREE_INTERVAL, 5, 100).Shows(CSetting(P::statsInterval)),
	        Text(_("Number of Client Versions shown (0=unlimited)")),
	        Number(IDW_CLIENT_VERSIONS, 0, 255).Shows(CSetting(P::MaxClientVersions)),
	    }),
	    Group(_("Line Capacities"))({
	        {Text(_("Download")),
	            Number(IDW_DOWNLOAD_CAPACITY, 3, 19375).Shows(CSetting(P::DownloadCapacity)),
	            Text(_("kB/s"))},
	        {Text(_("Upload")), Number(IDW_UPLOAD_CAPACITY, 3, 19375).Shows(CSetting(P::UploadCapacity)),
	            Text(_("kB/s"))},
	        Text(_("Note: These values are only used for statistics.")),
	    }),
	});
	// Serves both delay sliders. wxPLURAL picks the form for the number, and the number is then
	// put in: 1 gives "Update delay: 1 second", 5 gives "Update delay: 5 seconds".
	const auto describeDelay = [](int seconds) -> wxString {
		return CFormat(wxPLURAL("Update delay: %d second", "Update delay: %d seconds", seconds)) % seconds;
	};
	LetLabelFollow(page, IDW_GRAPH_INTERVAL_LABEL, IDW_GRAPH_INTERVAL, describeDelay);
	LetLabelFollow(page, IDW_TREE_INTERVAL_LABEL, IDW_TREE_INTERVAL, describeDelay);
	LetLabelFollow(page, IDW_AVERAGE_LABEL, IDW_AVERAGE, [](int minutes) {
		return CFormat(wxPLURAL(
		           "Time for average graph: %d minute", "Time for average graph: %d minutes", minutes)) %
		       minutes;
	});
	LetLabelFollow(page, IDW_GRAPH_SCALE_LABEL, IDW_GRAPH_SCALE,
	    [](int scale) { return CFormat(_("Connections Graph Scale: %d")) % scale; });
	auto& choice = *static_cast<wxChoice*>(page->FindWindow(IDW_COLOUR_CHOICE));
	// A new wxChoice has nothing selected. The first entry has to be chosen before the first
	// transfer to the window, which asks for its colour.
	choice.SetSelection(0);
	// The control keeps a clone of the validator given to Shows, so the one that does the work
	// must be fetched from it. It belongs to the control, and the handlers below may refer to it
	// as long as the control exists.
	auto& colors = dynamic_cast<CStatColorsSetting&>(*choice.GetValidator());
	BindCommand(*page, wxEVT_CHOICE, IDW_COLOUR_CHOICE, [&colors] { colors.ShowColor(); });
	BindCommand(*page, wxEVT_BUTTON, IDW_COLOUR, [&colors] { colors.ChangeColor(); });
}
