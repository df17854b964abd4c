#pragma once

class CPath;

/// True for a link into the system, or out of its folder to something hidden. Keys, messages and the names of
/// the user and his machine stand there, and an archive or a synchronised folder may bring such links. Also
/// true for another user's link to a file of ours, which he may be unable to read himself. Waits for the
/// disk.
[[nodiscard]] bool IsPrivateLink(const CPath& path);
