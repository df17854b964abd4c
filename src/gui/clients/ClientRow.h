#pragma once

#include <cstdint>

#include "gui/list/RowStore.h"

class CUpDownClient;

/// How a peer stands to the file that his row is about. Higher ones come first.
enum class SourceItemType {
	A4AF,        ///< he has the file, but is asked for another one
	UNAVAILABLE, ///< he neither transfers nor waits
	AVAILABLE,
};

/// What a row of a client list shows, looked up for the moment.
struct Source {
	const CUpDownClient* client;
	SourceItemType type;
};

// The row itself is two ids. A peer may have rows for several files.
[[nodiscard]] inline RowId MakeClientRow(uint32_t client, uint32_t file)
{
	return RowId{client} << 32 | file;
}
[[nodiscard]] inline uint32_t GetClientOf(RowId row)
{
	return static_cast<uint32_t>(row >> 32);
}
[[nodiscard]] inline uint32_t GetFileOf(RowId row)
{
	return static_cast<uint32_t>(row);
}
