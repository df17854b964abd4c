#pragma once

#include <vector>

#include <wx/headerctrl.h>

#include "gui/list/ListLayout.h"

/// The titles above a list. They say by which column the rows are sorted.
class CListHeading : public wxHeaderCtrl {
public:
	CListHeading(wxWindow* parent, const std::vector<wxString>& titles);

	void SetWidthOf(std::size_t column, int width); ///< 0 or below hides it
	void ShowOrder(const std::vector<SortKey>& order);

	[[nodiscard]] bool AcceptsFocus() const override { return false; } ///< a click leaves it to the rows

protected:
	[[nodiscard]] const wxHeaderColumn& GetColumn(unsigned int column) const override;
	[[nodiscard]] wxSize DoGetBestSize() const override;

private:
	std::vector<wxHeaderColumnSimple> m_columns;
};
