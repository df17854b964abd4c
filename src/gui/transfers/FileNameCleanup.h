#pragma once

#include <wx/string.h>

/// A name as people would write it: "the.quick_fox.cd1.AVI" becomes "The Quick Fox CD1.avi".
[[nodiscard]] wxString TidyFileName(const wxString& name);
