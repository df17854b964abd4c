#pragma once

#include <functional>

#include <wx/string.h>

#include "gui/list/CompareValues.h"
#include "gui/list/ListCell.h"

/// One column of a list of T.
template <typename T>
struct CListColumn {
	using Text = std::function<wxString(const T&)>;
	using Compare = std::function<int(const T&, const T&)>; ///< below 0, 0 or above 0
	using Draw = std::function<void(CListCell&, const T&)>;

	/// @param leastWidth at first, in pixels at the standard font
	/// @param nameInConfig short; empty: neither saved nor restored
	/// @param getText may be empty when there is something to draw
	/// @param drawCell when there is more to show than the text
	/// @param thirdClick what the third click in a row sorts by
	CListColumn(wxString heading, int leastWidth, wxString nameInConfig, Text getText, Compare order,
	    Draw drawCell = nullptr, Compare thirdClick = nullptr)
	    : title(std::move(heading)), width(leastWidth), shortName(std::move(nameInConfig)),
	      text(std::move(getText)), compare(std::move(order)), draw(std::move(drawCell)),
	      compareSecond(std::move(thirdClick))
	{
	}

	wxString title;
	int width;
	wxString shortName;
	Text text;
	Compare compare;
	Draw draw;
	Compare compareSecond;
};

/// Compares by a member, which is a value or a function: By(&CPartFile::name).
template <typename Member>
[[nodiscard]] auto By(Member member)
{
	return [member](const auto& a, const auto& b) {
		return CompareValues(std::invoke(member, a), std::invoke(member, b));
	};
}
