#pragma once

#include <wx/string.h>

/// Without a separator at the end.
[[nodiscard]] const wxString& GetExecutableDir();

/// Where settings and records are kept, with a separator at the end: beside the program when a marker file
/// is there, else in the user's home directory. It doesn't change while the program runs.
[[nodiscard]] const wxString& GetConfigDir();

[[nodiscard]] bool IsConfigDirBesideExecutable();
/// Whether a daemon would find settings there.
[[nodiscard]] bool HasConfigBesideExecutable();
/// Both take effect at the next start, and tell whether the marker file is now there or gone.
bool CreateConfigDirMarker();
bool RemoveConfigDirMarker();
