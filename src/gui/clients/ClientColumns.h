#pragma once

#include <vector>

#include "gui/clients/ClientRow.h"
#include "gui/list/ListColumns.h"

class CMirror;

/// Of the sources below the downloads.
[[nodiscard]] std::vector<CListColumn<Source>> GetSourceColumns(const CMirror& mirror);
/// Of the peers below the shared files.
[[nodiscard]] std::vector<CListColumn<Source>> GetPeerColumns(const CMirror& mirror);
