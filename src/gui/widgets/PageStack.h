#pragma once

#include <wx/simplebook.h>

/// Shows one of its pages. The focus stays where it is, with newer toolkits too: in the list that chooses the
/// page, so that the arrow keys go on to the next one.
class CPageStack : public wxSimplebook {
public:
	using wxSimplebook::wxSimplebook;

protected:
	void DoShowPage(wxWindow* page, bool show) override { page->Show(show); }
};
