#pragma once

#include <cstddef>

#include <wx/string.h>

/// The newest whole lines of a log that fit into so many bytes, or the message that says why there are none.
[[nodiscard]] wxString ReadLogTail(const wxString& path, std::size_t maxBytes);
