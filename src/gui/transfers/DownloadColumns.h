#pragma once

#include <vector>

#include "gui/list/ListColumns.h"

class CPartFile;

/// What the list of downloads tells of each.
[[nodiscard]] std::vector<CListColumn<CPartFile>> GetDownloadColumns();

/// Such as "8/12+3 (2)": those that matter now, all, those asked for other files, and those that send.
[[nodiscard]] wxString GetSourcesText(const CPartFile& file);
/// The time that is left, and the bytes.
[[nodiscard]] wxString GetRemainingText(const CPartFile& file);
