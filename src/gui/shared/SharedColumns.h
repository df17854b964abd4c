#pragma once

#include <vector>

#include "gui/list/ListColumns.h"

class CKnownFile;

/// What the list of shared files tells of each.
[[nodiscard]] std::vector<CListColumn<CKnownFile>> GetSharedColumns();
