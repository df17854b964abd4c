#pragma once

#include <optional>

#include <wx/colour.h>
#include <wx/dialog.h>

class CMirror;
struct CCategory;

enum {
	IDW_CAT_TITLE = 10235,
	IDW_CAT_COMMENT,
	IDW_CAT_INCOMING,
	IDW_CAT_PRIORITY = 10239,
	IDW_CAT_COLOUR_PREVIEW,
	IDW_CAT_COLOUR_SELECT,
};

/// Makes or changes a category of downloads. The folder is on the daemon's machine, so there is nothing to
/// browse.
class CCatDialog : public wxDialog {
public:
	/// @param category nothing for a new one
	CCatDialog(wxWindow* parent, CMirror& mirror, std::optional<unsigned> category = std::nullopt);

private:
	void OnOk();
	/// False when it is gone: then this is the dialog of a new one.
	[[nodiscard]] bool FindAgain();
	[[nodiscard]] wxString FindFault(const CCategory& category) const;
	void OnSelectColour();
	void ShowColour();

	CMirror& m_mirror;
	std::optional<unsigned> m_category;
	wxString m_knownTitle; ///< that the category had when the dialog opened
	wxColour m_colour;
};
