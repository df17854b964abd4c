#pragma once

#include <concepts>
#include <functional>
#include <type_traits>

#include <wx/string.h>

#include "gui/list/CompareValues.h"
#include "gui/list/ListCell.h"
#include "gui/list/VarkListCtrl.h"

/// Compares by a member, which is a value or a function: By(&CPartFile::name).
template <typename Member>
struct By {
	explicit By(Member compared) : member(compared) {}

	template <typename T>
	int operator()(const T& a, const T& b) const
	{
		return CompareValues(std::invoke(member, a), std::invoke(member, b));
	}

	Member member;
};

/// One column of a list of T.
template <typename T>
struct CListColumn {
	using Text = std::function<wxString(const T&)>;
	using Compare = std::function<int(const T&, const T&)>; ///< below 0, 0 or above 0
	using Draw = std::function<void(CListCell&, const T&)>;
	using Rank = std::function<uint64_t(const T&, std::size_t depth)>;

	/// @param nameInConfig short; empty: neither saved nor restored
	/// @param getText may be empty when there is something to draw
	/// @param order a Compare; long lists are sorted quicker with By
	/// @param drawCell when there is more to show than the text
	/// @param thirdClick what the third click in a row sorts by
	template <typename Order = Compare>
	CListColumn(wxString heading, ColumnRoom firstRoom, wxString nameInConfig, Text getText, Order order,
	    Draw drawCell = nullptr, Compare thirdClick = nullptr)
	    : title(std::move(heading)), room(std::move(firstRoom)), shortName(std::move(nameInConfig)),
	      text(std::move(getText)), compare(order), draw(std::move(drawCell)),
	      compareSecond(std::move(thirdClick))
	{
		if constexpr (requires { order.member; }) {
			rank = [order](const T& object, std::size_t depth) {
				return GetRank(std::invoke(order.member, object), depth);
			};
			using Value = std::remove_cvref_t<std::invoke_result_t<decltype(order.member), const T&>>;
			isName = std::same_as<Value, wxString>;
			isRankWhole = std::unsigned_integral<Value> || isName;
		}
	}

	wxString title;
	ColumnRoom room;
	wxString shortName;
	Text text;
	Compare compare;
	Rank rank;                ///< of what is compared; may be empty
	bool isRankWhole = false; ///< what has the same ranks in all depths is equal
	bool isName = false;      ///< its texts lose their middle when they don't fit, and not their end
	Draw draw;
	Compare compareSecond;
};
