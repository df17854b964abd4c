#pragma once

#include <cstdint>

class CFileDataIO;
class CKnownFile;

/// Who gets a list of our files, and what he understands.
struct OfferReader {
	uint32_t ownId = 0;              ///< by which others can reach us; 0 when they can't
	bool isServer = false;           ///< the others are clients
	bool acceptsCompression = false; ///< such a server also learns whether a file is complete
	bool acceptsTypeNumbers = false; ///< a server that takes the file type as a number
	bool acceptsUnicode = false;
	bool acceptsLargeFiles = true; ///< of more than 4 GB
};

/// Appends one file to the list.
void CreateOfferedFilePacket(CFileDataIO& files, const CKnownFile& file, const OfferReader& reader);
