#pragma once

class CPath;

/// True for a link to a hidden file, to one in a hidden folder, or to one of the system. Keys, messages and
/// the names of the user and his machine stand there, and an archive or a synchronised folder may bring such
/// links. Waits for the disk.
[[nodiscard]] bool IsPrivateLink(const CPath& path);
