#pragma once

#include <vector>

#include <wx/string.h>

/// Opens a page of the web in the browser that the user has chosen, or after a question in his everyday one.
/// Other addresses than http and https do nothing.
void LaunchUrl(const wxString& url);

/// Where the web is searched for a text.
[[nodiscard]] wxString GenWebSearchUrl(const wxString& text);

/// The program and its arguments. The address is a single one, or part of one, whatever stands in it.
/// @param command of the user, with "%s" for the address; without it, the address comes last
[[nodiscard]] std::vector<wxString> GetBrowserCommand(const wxString& command, const wxString& url);
