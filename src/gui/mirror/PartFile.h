#pragma once

#include <map>
#include <optional>

#include "data/CodeTexts.h"
#include "data/GapList.h"
#include "data/TransferStates.h"
#include "gui/mirror/KnownFile.h"

/// What one source says of a file.
struct FileRatingEntry {
	wxString userName;
	wxString fileName;  ///< by which he knows it
	uint8_t rating = 0; ///< 1 to 5; 0 is none
	wxString comment;
	bool hasGiven = false; ///< some of the file to us
};

/// A download, also one that is complete and still listed.
class CPartFile : public CKnownFile {
public:
	PartFileStatus status = PartFileStatus::Empty;
	bool isStopped = false; ///< the daemon says so of complete ones, too
	bool isShared = false;  ///< others can get what is there

	uint64_t completed = 0;   ///< bytes
	uint64_t transferred = 0; ///< bytes that came in, some of them in vain
	uint32_t speed = 0;       ///< bytes a second
	uint64_t lostByCorruption = 0;
	uint64_t gainedByCompression = 0;
	uint32_t partsSavedByICH = 0;

	uint16_t sourceCount = 0;
	uint16_t transferringSourceCount = 0;
	uint16_t notCurrentSourceCount = 0; ///< neither sending nor with a place for us in their queue
	uint16_t a4afSourceCount = 0;       ///< asked for another file
	std::vector<uint32_t> a4afSources;  ///< these, by their ids in the client list
	uint16_t availablePartCount = 0;

	FilePriority downPriority = PRIORITY_NORMAL;
	bool isAutoDownPriority = false; ///< the daemon chooses it
	bool isA4AFAuto = false;         ///< sources of other files are always swapped to this one
	uint8_t category = 0;            ///< 0 is none

	// Seconds since 1970; 0 is never.
	uint32_t lastSeenComplete = 0;
	uint32_t lastReception = 0;
	uint32_t activeTime = 0; ///< seconds

	CGapList gaps;                          ///< what is missing
	std::vector<ByteRange> requestedBlocks; ///< what is being asked for
	uint32_t partMetNumber = 0;             ///< 7 for "007.part.met"

	struct SourceName {
		wxString name;
		uint32_t count = 0; ///< sources that use it
	};
	std::map<uint32_t, SourceName> sourceNames; ///< by a number that stays the same

	std::vector<FileRatingEntry> comments; ///< with those that the user filters out

	[[nodiscard]] bool IsCPartFile() const override { return true; }
	[[nodiscard]] bool IsPartFile() const override { return status != PartFileStatus::Complete; }
	[[nodiscard]] bool IsShared() const override { return isShared; }

	/// Whether all of it is there, but it could not be moved to its folder.
	[[nodiscard]] bool HasFailedToComplete() const
	{
		return status == PartFileStatus::Error && gaps.GetGapSize() == 0;
	}
	/// Whether the user can still pause, resume or stop it.
	[[nodiscard]] bool IsUnfinished() const
	{
		return status != PartFileStatus::Complete && status != PartFileStatus::Completing;
	}
	/// Whether the user can have it deleted: not while it is hashed or moved.
	[[nodiscard]] bool IsCancellable() const;
	/// Whether the user has stopped it.
	[[nodiscard]] bool IsStopped() const { return isStopped && IsUnfinished(); }
	/// Whether it is paused, and not stopped.
	[[nodiscard]] bool IsPaused() const { return status == PartFileStatus::Paused && !isStopped; }

	/// Whether some source wrote one that the user wants to see.
	[[nodiscard]] bool HasComment() const;
	/// The average of the sources' ratings; 0 when there is none. All who have given us nothing of the file
	/// have one voice together: they may be one liar.
	[[nodiscard]] uint8_t GetUserRating() const;

	/// 0 to 100.
	[[nodiscard]] double GetPercentCompleted() const;
	/// In seconds; nothing while no data comes in.
	[[nodiscard]] std::optional<uint64_t> GetTimeRemaining() const;
	/// Whether a player can begin with it: the start of a film or a piece of music is there.
	[[nodiscard]] bool IsPreviewable() const;

	[[nodiscard]] wxString GetStatusText() const;
	/// Its place in a list sorted by status.
	[[nodiscard]] int GetStatusRank() const;
	[[nodiscard]] wxString GetDownPriorityText() const;
	[[nodiscard]] wxString GetPartMetName() const;
	[[nodiscard]] wxString GetInfoSummary() const override;

	/// Whether the view of a category lists it.
	/// @param tab 0 for the view of all categories
	/// @param filter what that one leaves out
	[[nodiscard]] bool IsShownInCategory(unsigned tab, AllCategoryFilter filter) const;
};
