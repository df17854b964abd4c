#pragma once

class CPath;

/// True for a link into the system, or out of its folder to something hidden. Keys, messages and the names of
/// the user and his machine stand there, and an archive or a synchronised folder may bring such links. Also
/// true where another user's link, perhaps in the place of a folder, leads to what only we may read. Waits
/// for the disk.
/// @param opened the descriptor of what was opened by this path: others may exchange a link in between
[[nodiscard]] bool IsPrivateLink(const CPath& path, int opened = -1);
