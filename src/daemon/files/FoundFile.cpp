/*
 * Makes the numbers by which files on the disk are told apart.
 */
#include "daemon/files/FoundFile.h"

#include <wx/hashmap.h>

FileOrigin MakeFileOrigin(const CPath& folder, int64_t changed)
{
	// FNV-1a: it is stored, so it must never be another one
	constexpr uint64_t START = 14'695'981'039'346'656'037U;
	constexpr uint64_t PRIME = 1'099'511'628'211U;
	uint64_t number = START;
	for (const char byte : folder.JoinPaths(CPath("x")).GetPath().GetNative()) {
		// Without the cast, bytes above 127 would be negative where char is signed, and give
		// another number there.
		number = (number ^ static_cast<uint8_t>(byte)) * PRIME;
	}
	// 0 stands for an unknown origin, so a real folder mustn't get it.
	return {.changed = changed, .folder = number == 0 ? 1 : number};
}

std::size_t GetFileKey(const CPath& name, uint32_t date, uint64_t size)
{
	return wxStringHash()(name.GetRaw()) ^ (uint64_t{date} << 32) ^ size;
}
