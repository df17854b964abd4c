#pragma once

#include <wx/string.h>

class CECTag;

/// The text of a node of the statistics tree: its label in the user's language, filled with its values.
/// Labels come from the daemon, and partly from strangers, so they are cut when they are long, and never
/// reach a printing function.
[[nodiscard]] wxString GetDisplayString(const CECTag& node);
