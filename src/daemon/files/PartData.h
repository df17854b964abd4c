#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include <wx/string.h>

#include "daemon/runtime/FileAutoClose.h"
#include "data/GapList.h"

struct PartMet;

/// On the disk of the downloads, as the user wants it: bytes.
[[nodiscard]] uint64_t GetSpaceToKeepFree();

/// The bytes of a download: which are on the disk, which wait to be written, and which are missing. Knows no
/// peers, and never ends or pauses a download: it says what happened. Main thread only.
///
/// The data file has every byte at its own place, and holes for those that are missing.
class CPartData {
public:
	enum class Opened {
		Good,
		/// The file was changed after its state was stored, or that doesn't tell what is there: all of it
		/// must be hashed, as soon as the part hashes are known. See JudgeParts.
		MustRehash,
		Failed,  ///< the file is there, but can't be used
		Missing, ///< or can't be opened at all
	};
	enum class Flushed {
		Done,
		NoSpace, ///< too little room on the disk: nothing was written
		Failed,  ///< the disk refused some of it
	};

	/// Makes the data file of a new download. False for one that is there already, which stays as it is, and
	/// when the disk refuses.
	/// @param isSparse reserve no space; otherwise a CAllocateFileTask has to follow
	[[nodiscard]] bool Create(const CPath& dataFile, uint64_t size, bool isSparse);
	/// Goes on with a stored download. A missing end of the file becomes a gap, what is too much is cut off.
	[[nodiscard]] Opened Open(const CPath& dataFile, const PartMet& met);
	/// Before the file is moved or deleted. What still waits to be written stays in memory.
	bool Close();
	/// Gives the file's handle back when it has been idle for long. It opens again by itself.
	void ReleaseWhenIdle() { m_file.Release(); }

	/// The download's name, for log lines.
	void SetName(const wxString& name) { m_name = name; }
	[[nodiscard]] uint64_t GetSize() const { return m_size; }
	/// When something was last written, in seconds since 1970. Still known when the file has gone.
	[[nodiscard]] uint32_t GetLastWriteTime() const { return m_lastWriteTime; }
	/// How much the file has yet to grow.
	[[nodiscard]] uint64_t GetNeededSpace() const;
	/// Whether so many more bytes may be written to its disk: some always stay free, as the user wants it.
	[[nodiscard]] bool CheckFreeDiskSpace(uint64_t neededSpace) const;

	/// What is not on the disk. Only a part without such a gap can be hashed, and shown to others when its
	/// hash is right.
	[[nodiscard]] const CGapList& GetGaps() const { return m_gaps; }
	/// What has not come in: the same without that which waits to be written. Only this is asked for.
	[[nodiscard]] const CGapList& GetMissing() const { return m_missing; }
	/// Fills in the gaps and the date of the file. To be stored after each Flush, but not more often than
	/// every few seconds: what was written since is asked for again after a crash.
	void StoreIn(PartMet& met) const;

	/// Keeps those of the bytes that are missing, until Flush. Returns where they lie, in ascending order;
	/// nothing when all are there already or more wait to be written than is sensible.
	std::vector<ByteRange> Write(uint64_t start, std::span<const uint8_t> bytes);
	/// Enough waits to be written, or has waited long enough, or nothing is missing any more.
	[[nodiscard]] bool IsFlushDue(std::chrono::milliseconds now) const;
	/// Writes what waits. What the disk refuses is kept for the next time, and is still a gap. Not to be
	/// called while a message of a peer is handled: what follows from a full disk would take his blocks away.
	Flushed Flush(std::chrono::milliseconds now);
	/// The parts that were written to since the last call: time to hash those without a gap.
	[[nodiscard]] std::set<unsigned> TakeChangedParts() { return std::exchange(m_changedParts, {}); }
	/// Another number after each change of the part's bytes on the disk: a hash of them that was begun before
	/// is worth nothing.
	[[nodiscard]] uint32_t GetRevision(unsigned part) const;

	/// A hash has proved that these bytes on the disk are right, though there was a gap.
	void Accept(const ByteRange& range);
	/// A hash has proved them wrong: they are missing again.
	void Discard(const ByteRange& range);

private:
	using Buffer = std::map<uint64_t, std::vector<uint8_t>>;

	void Init(const CPath& dataFile, uint64_t size, bool isMissing);
	void FitLength();
	[[nodiscard]] uint32_t GetFileDate() const;
	[[nodiscard]] bool WasChanged(const PartMet& met) const;
	void Keep(uint64_t start, std::span<const uint8_t> bytes);
	void WriteFirstRun();
	void DropBuffered(const ByteRange& range);

	CFileAutoClose m_file;
	CPath m_path;
	wxString m_name;
	uint64_t m_size = 0;
	CGapList m_gaps;
	CGapList m_missing;
	Buffer m_buffer; ///< by the place of the bytes; nothing overlaps
	std::size_t m_bufferedBytes = 0;
	uint32_t m_lastWriteTime = 0;
	std::chrono::milliseconds m_lastFlush{0};
	std::vector<uint32_t> m_revisions; ///< of each part
	std::set<unsigned> m_changedParts;
};
