#pragma once

#include <algorithm>
#include <memory>

#include "daemon/files/HashedFile.h"
#include "daemon/files/KnownFile.h"
#include "daemon/files/KnownFileList.h"
#include "libs/common/Format.h"

/// The file that has this number in the list below.
inline HashedFile MakeHashedFile(uint32_t number)
{
	HashedFile file;
	file.name = CPath(CFormat("A file name of usual length, number %d.avi") % number);
	file.size = 700 + number; // little: a daemon that finds it hashes its blocks
	file.modified = 1'700'000'000 + number;
	std::copy_n(reinterpret_cast<const uint8_t*>(&number), sizeof(number), file.fileHash.GetHash());
	file.aichRoot = CAICHHash();
	return file;
}

/// Writes a "known.met" with so many records, numbered from 1, as a hash of zeros is none.
/// @param configDir ends with a separator
inline void WriteKnownMet(const wxString& configDir, uint32_t records)
{
	CKnownFileList list(configDir);
	for (uint32_t i = 1; i <= records; ++i) {
		list.AddKnownFile(std::make_unique<CKnownFile>(MakeHashedFile(i)), true);
	}
	list.SaveAndWait();
}
