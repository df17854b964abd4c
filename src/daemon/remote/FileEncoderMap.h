#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "libs/ec/cpp/RLE.h"

class CECTag;
class CKnownFile;

/// Tells one remote control how many peers have each part of a file, whenever that has changed.
class CKnownFile_Encoder {
public:
	void Encode(const CKnownFile& file, CECTag& tag);
	/// The next time all is told.
	void ResetEncoder() { m_parts.ResetEncoder(); }

private:
	RLE_Data m_parts;
};

/// The encoders of one remote control, by the remote-control ids of the files.
class CFileEncoderMap {
public:
	/// Drops the encoders of all other files. Call it before the others are used.
	void UpdateEncoders(const std::vector<CKnownFile*>& files);
	[[nodiscard]] CKnownFile_Encoder& GetEncoder(uint32_t id) { return m_encoders[id]; }

private:
	std::unordered_map<uint32_t, CKnownFile_Encoder> m_encoders;
};
