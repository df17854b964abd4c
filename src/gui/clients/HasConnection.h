#pragma once

class CMirror;
class wxWindow;

/// False, and the user is told, while there is no connection to the daemon. Whoever takes what the user has
/// typed asks first, and leaves it where it stands.
[[nodiscard]] bool HasConnection(wxWindow* parent, const CMirror& mirror);
