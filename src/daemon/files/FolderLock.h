#pragma once

class CPath;

/// Keeps the folder's downloads for this daemon, until its process ends. False while another daemon works on
/// them: each would overwrite and delete what the other one writes. Any thread.
[[nodiscard]] bool TakeDownloadFolder(const CPath& folder);
