/*
 * Keeps the order and the widths of a list's columns, and turns them into text and back. Each
 * change of the order goes through OrderBy, which puts one key to the front and so keeps each
 * column there only once. Reading starts from the layout that is passed in and replaces just what
 * it understands; columns are found by name, so they may have moved since.
 */
#include "gui/list/ListLayout.h"

#include <algorithm>
#include <numeric>
#include <optional>

#include <wx/arrstr.h>
#include <wx/tokenzr.h>

namespace {

constexpr int WIDEST = 10'000;
constexpr int NARROWEST = 7; ///< that anybody can have wanted
constexpr unsigned long OLD_DESCENDING = 0x1000;
constexpr unsigned long OLD_SECOND = 0x2000;

std::vector<wxString> Split(const wxString& text)
{
	std::vector<wxString> tokens;
	// Empty tokens between commas count, because in older widths the position tells the column.
	for (wxStringTokenizer tokenizer(text, ",", wxTOKEN_RET_EMPTY); tokenizer.HasMoreTokens();) {
		tokens.push_back(tokenizer.GetNextToken());
	}
	return tokens;
}

std::optional<std::size_t> FindColumn(const std::vector<wxString>& names, const wxString& name)
{
	const auto found = std::find(names.begin(), names.end(), name);
	// An empty name finds nothing, although columns without a name have just that one.
	return name.empty() || found == names.end() ? std::optional<std::size_t>()
	                                            : static_cast<std::size_t>(found - names.begin());
}

void TakeWidth(const wxString& text, int& width)
{
	long number = 0;
	// 1 to 6 are ignored, while 0 and negative numbers pass: they hide the column.
	if (text.ToLong(&number) && (number <= 0 || number >= NARROWEST)) {
		width = static_cast<int>(std::clamp<long>(number, -WIDEST, WIDEST));
	}
}

} // namespace

std::vector<SortKey> OrderAfterClick(std::vector<SortKey> order, std::size_t column, bool hasSecond)
{
	if (order.empty()) {
		order.emplace_back(); // what a new list is sorted by
	}
	const auto old =
	    std::find_if(order.begin(), order.end(), [&](const SortKey& key) { return key.column == column; });
	// A copy, since OrderBy erases the old key. A column that wasn't in front comes back with the
	// direction it had.
	SortKey next = old == order.end() ? SortKey{column} : *old;
	if (old == order.begin()) { // clicked again
		// Clicks on the first column lead from ascending to descending, then through both again by
		// the second comparison, and back to the start. Without a second one, just the direction
		// changes.
		if (next.isDescending) {
			next.isSecond = hasSecond && !next.isSecond;
		}
		next.isDescending = !next.isDescending;
	}
	return OrderBy(std::move(order), next);
}

std::vector<SortKey> OrderBy(std::vector<SortKey> order, const SortKey& key)
{
	std::erase_if(order, [&](const SortKey& other) { return other.column == key.column; });
	order.insert(order.begin(), key);
	return order;
}

std::vector<int> FitWidths(std::vector<int> least, const std::vector<int>& most, int room)
{
	const auto sum = [](const std::vector<int>& widths) {
		return std::accumulate(widths.begin(), widths.end(), 0);
	};
	const int wanted = sum(most) - sum(least);
	// Needs no most below its least, or the limits of clamp would be reversed.
	const int given = std::clamp(room - sum(least), 0, wanted);
	for (std::size_t i = 0; given > 0 && i < least.size(); ++i) {
		// Least 50 and 100, most 100 and 250, room 250: 100 of the 200 wanted are given, which
		// makes 75 and 175. Rounding down never exceeds the room. As given is above 0 here, so is
		// wanted.
		least[i] += (most[i] - least[i]) * given / wanted;
	}
	return least;
}

StoredLayout StoreLayout(
    const ListLayout& layout, const std::vector<int>& firstWidths, const std::vector<wxString>& names)
{
	wxArrayString keys;
	for (const SortKey& key : layout.order) {
		if (!names[key.column].empty()) {
			keys.push_back(wxString::Format("%s:%d:%d", names[key.column], key.isDescending, key.isSecond));
		}
	}
	wxArrayString widths;
	for (std::size_t i = 0; i < names.size(); ++i) {
		if (!names[i].empty() && layout.widths[i] != firstWidths[i]) {
			widths.push_back(wxString::Format("%s:%d", names[i], layout.widths[i]));
		}
	}
	// Nothing is escaped, so a short name must contain neither comma nor colon.
	return {wxJoin(keys, ',', 0), wxJoin(widths, ',', 0)};
}

void TakeStoredLayout(const StoredLayout& stored, const std::vector<wxString>& names, ListLayout& layout)
{
	std::vector<wxString> keys = Split(stored.order);
	// "N:0:0,Z:1:0" puts Z in front, then N before it. Columns that aren't mentioned stay behind
	// them.
	std::reverse(keys.begin(), keys.end()); // so that the first one comes last, and to the front
	for (const wxString& key : keys) {
		if (const auto column = FindColumn(names, key.BeforeFirst(':'))) {
			const bool isDescending = key.AfterFirst(':').BeforeLast(':') == "1";
			const bool isSecond = key.AfterLast(':') == "1";
			layout.order = OrderBy(std::move(layout.order), {*column, isDescending, isSecond});
		}
	}
	for (const wxString& width : Split(stored.widths)) {
		if (const auto column = FindColumn(names, width.BeforeFirst(':'))) {
			TakeWidth(width.AfterFirst(':'), layout.widths[*column]);
		}
	}
}

bool HasAllWidths(const StoredLayout& stored, const std::vector<wxString>& names)
{
	// The comma in front makes whole names match: "Z" isn't found in "AZ:80".
	return std::ranges::all_of(names, [widths = "," + stored.widths](const wxString& name) {
		return name.empty() || widths.Contains("," + name + ":");
	});
}

void TakeOlderLayout(const StoredLayout& stored, const wxString& oldColumns,
    const std::vector<wxString>& names, ListLayout& layout)
{
	if (stored.widths.Contains(":")) {
		return; // not as old
	}
	const std::vector<wxString> oldNames = Split(oldColumns);
	// From the old position by way of the name to the column of today; none if either is unknown.
	const auto findOld = [&](std::size_t position) {
		return position < oldNames.size() ? FindColumn(names, oldNames[position]) : std::nullopt;
	};
	for (const wxString& key : Split(stored.order)) {
		unsigned long position = 0;
		unsigned long order = 0;
		// "0 4096" is the first old column, descending. Newer keys such as "N:0:0" fail here,
		// which matters when no widths were stored to tell the form. Other bits make a key
		// unreadable.
		if (!key.BeforeFirst(' ').ToULong(&position) || !key.AfterFirst(' ').ToULong(&order) ||
		    (order & ~(OLD_DESCENDING | OLD_SECOND)) != 0) {
			continue;
		}
		if (const auto column = findOld(position)) {
			// Not reversed as in TakeStoredLayout: the last key of the text ends up in front.
			layout.order = OrderBy(
			    std::move(layout.order), {*column, (order & OLD_DESCENDING) != 0, (order & OLD_SECOND) != 0});
		}
	}
	const std::vector<wxString> widths = Split(stored.widths);
	for (std::size_t i = 0; i < widths.size(); ++i) {
		if (const auto column = findOld(i)) {
			TakeWidth(widths[i], layout.widths[*column]);
		}
	}
}
