#pragma once

#include <cstdint>
#include <map>
#include <unordered_map>
#include <vector>

#include <wx/string.h>

#include "libs/ec/cpp/RLE.h"

class CECTag;
class CKnownFile;
class CPartFile;

/// Tells one remote control how many peers have each part of a file, whenever that has changed. A download
/// keeps it when it becomes a shared file.
class CKnownFile_Encoder {
public:
	void Encode(const CKnownFile& file, CECTag& tag);
	/// The next time all is told.
	void ResetEncoder() { m_parts.ResetEncoder(); }

private:
	RLE_Data m_parts;
};

/// Tells one remote control how a download stands: what is missing, what was asked for, and how sources name
/// the file.
class CPartFile_Encoder {
public:
	void Encode(const CPartFile& file, CECTag& tag);
	/// The next time all is told, except for the names.
	void ResetEncoder();

private:
	struct SourceName {
		wxString name;
		uint32_t count = 0; ///< of the sources that use it
	};

	void EncodeNames(const CPartFile& file, CECTag& tag);

	RLE_Data m_gaps;
	RLE_Data m_requests;
	bool m_areGapsTold = false; ///< without them the remote control takes the whole file for missing
	std::map<uint32_t, SourceName> m_names; ///< by the number that stands for the name from then on
	uint32_t m_lastName = 0;
};

/// The encoders of one remote control, by the remote-control ids of the files.
class CFileEncoderMap {
public:
	/// Drops the encoders of all other files. Call it before the others are used.
	/// @param files that are shared; some of them may be downloads
	void UpdateEncoders(const std::vector<CKnownFile*>& files, const std::vector<CPartFile*>& downloads);
	/// Adds the status of one of these files.
	/// @param isAll also what has not changed
	void Encode(const CKnownFile& file, CECTag& tag, bool isAll);

private:
	std::unordered_map<uint32_t, CKnownFile_Encoder> m_encoders;
	std::unordered_map<uint32_t, CPartFile_Encoder> m_downloadEncoders;
};
