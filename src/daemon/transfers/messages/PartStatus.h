#pragma once

#include <cstddef>

#include "data/BitVector.h"

class CFileDataIO;

/// Which parts of a file somebody has. In messages there is one more when the last one is full:
/// CKnownFile::GetED2KPartCount. No parts at all mean all of them there to a downloader, and nothing to an
/// uploader.
using PartStatus = BitVector;

/// From one way of counting to the other. Everybody has the part that is none.
[[nodiscard]] PartStatus WithPartCount(const PartStatus& status, std::size_t count);

[[nodiscard]] PartStatus ReadPartStatus(CFileDataIO& in);
void WritePartStatus(CFileDataIO& out, const PartStatus& status);
