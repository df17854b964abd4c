#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <unordered_map>

#include <wx/string.h>

#include "data/MD4Hash.h"
#include "libs/ec/cpp/RLE.h"

class CECTag;
class CKnownFile;
class CPartFile;
class CTransfers;

/// Tells one remote control how many peers have each part of a file, whenever that has changed.
class CKnownFile_Encoder {
public:
	void Encode(const CKnownFile& file, CECTag& tag);
	/// The next time all is told.
	void ResetEncoder();

private:
	RLE_Data m_parts;
	std::size_t m_partCount = 0; ///< that were told of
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
	std::optional<uint32_t> m_sourceChanges; ///< of the download when the names were last told
	std::map<uint32_t, SourceName> m_names;  ///< by the number that stands for the name from then on
	uint32_t m_lastName = 0;
};

/// What one kind of replies has told a remote control of the status of files.
class CFileEncoderMap {
public:
	/// Forgets the files that are neither shared nor in the list of downloads any more.
	void UpdateEncoders(const CTransfers& transfers);
	/// The next time all is told of that file.
	void Forget(uint32_t id) { m_encoders.erase(id); }
	/// Adds the status of a file.
	/// @param isAll also what has not changed
	void Encode(const CKnownFile& file, CECTag& tag, bool isAll = false);
	void EncodeDownload(const CPartFile& file, CECTag& tag, bool isAll = false);

private:
	struct Encoders {
		CMD4Hash file;
		CKnownFile_Encoder parts;
		CPartFile_Encoder download;
	};

	Encoders& GetEncoders(const CKnownFile& file);

	std::unordered_map<uint32_t, Encoders> m_encoders; ///< by remote-control id, where there is a status
};
