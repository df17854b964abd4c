#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include <wx/string.h>

#include "daemon/files/FileStatistic.h"
#include "data/AICHHash.h"
#include "data/FilePriority.h"
#include "data/GapList.h"
#include "data/MD4Hash.h"
#include "data/TagList.h"

/// What outlives the program of one download: the content of its "001.part.met". Times are seconds since
/// 1970.
///
/// CPartData and CKnownFile each fill in and take what is theirs.
struct PartMet {
	/// The choice of the user, and what follows from it when that is PRIORITY_AUTO.
	struct Priority {
		FilePriority value = PRIORITY_NORMAL;
		bool isAuto = false;
	};

	/// When the data file was last changed. Nothing in some old files: nobody can tell then.
	std::optional<uint32_t> fileDate;
	CMD4Hash fileHash;
	std::vector<CMD4Hash> partHashes; ///< all, or as many as have come so far
	wxString name;
	uint64_t size = 0; ///< never 0 in what was read
	/// What is not on the disk, in ascending order. Nothing when the record ended before: then everything
	/// must count as missing until the file was hashed.
	std::optional<std::vector<ByteRange>> gaps;

	uint64_t transferred = 0; ///< bytes received, good ones or not
	bool isPaused = false;
	std::optional<Priority> downPriority; ///< low, normal or high
	std::optional<Priority> upPriority;
	uint8_t category = 0;    ///< its number when this was stored; another one may have it now
	uint32_t categoryId = 0; ///< of the same one; 0 when an older version has stored it
	bool isAutoSwap = false; ///< see CPartFile::SetAutoSwapA4AF
	uint32_t activeSeconds = 0;
	uint32_t lastSeenComplete = 0;
	std::vector<uint16_t> corruptedParts;

	CFileStatistic::Counts uploads;
	std::optional<CAICHHash> aichHash; ///< one that can be trusted
	uint32_t kadSourcePublished = 0;
	uint32_t kadNotesDue = 0;
	TagList tags; ///< that others gave the file, and those of unknown meaning
};

[[nodiscard]] std::vector<uint8_t> WritePartMet(const PartMet& met);

/// Whether it begins like such a record.
[[nodiscard]] bool HasPartMetVersion(std::span<const uint8_t> content);

/// Also takes what is there of a record that was cut, as long as it tells hash and size. Throws
/// CInvalidPacket, or CEOFException when it is cut too early.
[[nodiscard]] PartMet ReadPartMet(std::span<const uint8_t> content);
