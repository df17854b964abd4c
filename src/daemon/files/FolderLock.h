#pragma once

class CPath;

/// Keeps the folder's downloads for this daemon, until its process ends. False while another daemon works on
/// them: each would overwrite and delete what the other one writes. Main thread only.
[[nodiscard]] bool TakeDownloadFolder(const CPath& folder);
