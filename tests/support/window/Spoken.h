#pragma once

#include <string>

class wxWindow;

// What the desktop's screen readers would say.

/// Of the part of this window that has the focus.
std::string GetSpokenAtFocus(wxWindow& window);
/// Of all that this part is in, from the inside out, a line each: they say it when the focus comes from
/// elsewhere.
std::string GetSpokenAroundFocus(wxWindow& window);
/// The text that the toolkit has given to this window as its label; they say it in place of its own title.
std::string GetLabelFor(const wxWindow& window);
/// Adds each text that this label tells as news, wherever the focus is.
void HearNews(const wxWindow& label, std::string& heard);
/// The fields, choices and picture buttons below the window of which they would say nothing, by class and id;
/// and whatever has another one's text as its label.
std::string FindUnspoken(const wxWindow& window);
