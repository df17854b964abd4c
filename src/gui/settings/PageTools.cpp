#include "gui/settings/PageTools.h"

#include <utility>

#include <wx/checkbox.h>
#include <wx/dirdlg.h>
#include <wx/filedlg.h>
#include <wx/slider.h>
#include <wx/textctrl.h>

#include "gui/widgets/BindCommand.h"
#include "gui/widgets/ScreenReader.h"
#include "libs/common/Format.h"

namespace {

/// @param choose gets the text of the field; what it returns takes its place unless it is empty
void Browse(
    wxWindow* page, wxWindowID button, wxWindowID field, std::function<wxString(const wxString&)> choose)
{
	BindCommand(*page, wxEVT_BUTTON, button, [=] {
		auto& text = *static_cast<wxTextCtrl*>(page->FindWindow(field));
		if (const wxString chosen = choose(text.GetValue()); !chosen.empty()) {
			text.SetValue(chosen);
		}
	});
}

/// As a word of a command.
wxString Quote(wxString path)
{
	if (path.find_first_of(" \t\"'\\") == wxString::npos) {
		return path;
	}
	path.Replace("\\", "\\\\");
	path.Replace("\"", "\\\"");
	return "\"" + path + "\"";
}

} // namespace

void BrowseForProgram(wxWindow* page, wxWindowID button, wxWindowID field, const wxString& title)
{
	Browse(page, button, field, [=](const wxString&) {
		return Quote(wxFileSelector(title, "", "", "", wxFileSelectorDefaultWildcardStr, 0, page));
	});
}

void BrowseForFolder(wxWindow* page, wxWindowID button, wxWindowID field, const wxString& files)
{
	Browse(page, button, field, [=](const wxString& folder) {
		return wxDirSelector(CFormat(_("Choose a folder for %s")) % files, folder, wxDD_DEFAULT_STYLE,
		    wxDefaultPosition, page);
	});
}

layout::CPiece WithoutEffect(layout::CPiece control)
{
	return std::move(control).Off().Tip(_("This has no effect."));
}

layout::CPiece OnlyInFile(layout::CPiece control)
{
	return std::move(control).Off().Tip(
	    _("This is set in the daemon's own configuration file, \"orvex.conf\"."));
}

void SetTicked(wxWindow* page, wxWindowID checkBox)
{
	static_cast<wxCheckBox*>(page->FindWindow(checkBox))->SetValue(true);
}

void LetLabelFollow(
    wxWindow* page, wxWindowID label, wxWindowID slider, std::function<wxString(int)> describe)
{
	const auto& control = *static_cast<wxSlider*>(page->FindWindow(slider));
	wxWindow& text = *page->FindWindow(label);
	text.SetLabel(describe(control.GetValue())); // for its height
	text.Bind(wxEVT_UPDATE_UI,
	    [&control, describe = std::move(describe), last = wxString()](wxUpdateUIEvent& event) mutable {
		    const wxString now = describe(control.GetValue());
		    event.SetText(now);
		    if (std::exchange(last, now) != now) {
			    TellScreenReader(control, now);
		    }
	    });
}
