#pragma once

class CPath;

/// Keeps what could not be read whole, under its name with ".damaged", before new content takes its place.
/// False when that fails: then it must not be replaced.
[[nodiscard]] bool KeepDamagedFile(const CPath& path);
