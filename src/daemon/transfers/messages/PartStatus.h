#pragma once

#include <cstdint>

#include "data/BitVector.h"

class CFileDataIO;

/// Which parts of a file somebody has, in his own words. Peers count one part more than there is when the
/// last one is full: CKnownFile::GetED2KPartCount. No parts at all mean all of them to a downloader, and
/// nothing to an uploader.
using PartStatus = BitVector;

[[nodiscard]] PartStatus ReadPartStatus(CFileDataIO& in);
void WritePartStatus(CFileDataIO& out, const PartStatus& status);
