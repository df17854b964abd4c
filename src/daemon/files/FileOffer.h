#pragma once

#include <cstddef>
#include <vector>

class CFileDataIO;
class CKnownFile;
struct OfferReader;

/// No file takes fewer bytes in an offer.
inline constexpr std::size_t MIN_OFFERED_SIZE = 30;

/// Writes a count and then the files, as many as fit, and none that the reader can't handle.
/// @param maxSize bytes
void WriteFileOffer(
    CFileDataIO& out, const std::vector<CKnownFile*>& files, const OfferReader& reader, std::size_t maxSize);
