#pragma once

class wxString;

/// Below 0, 0 or above 0. What can't be compared, such as "not a number", counts as equal.
template <typename T>
[[nodiscard]] int CompareValues(const T& a, const T& b)
{
	return a < b ? -1 : (b < a ? 1 : 0);
}

/// Names are in order regardless of case.
template <>
[[nodiscard]] int CompareValues(const wxString& a, const wxString& b);
