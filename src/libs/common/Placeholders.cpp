#include "libs/common/Placeholders.h"

#include <algorithm>

wxString FillIn(const wxString& text, const Placeholders& values)
{
	wxString result;
	for (std::size_t at = 0; at < text.size();) {
		const auto match = std::ranges::find_if(values,
		    [&](const auto& value) { return text.compare(at, value.first.size(), value.first) == 0; });
		if (match == values.end()) {
			result += text[at++];
		} else {
			result += match->second;
			at += match->first.size();
		}
	}
	return result;
}
