#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <span>
#include <vector>

#include <wx/string.h>

#include "data/GapList.h"
#include "libs/common/Path.h"

struct PartMet;
struct PartWrite;
struct PartWritten;

/// On the disk of the downloads, as the user wants it: bytes.
[[nodiscard]] uint64_t GetSpaceToKeepFree();

/// The data file of a stored download, as its disk has it.
struct FoundPartData {
	enum class State {
		Good,
		Failed,  ///< it is there, but can't be used
		Missing, ///< or can't be opened at all
	};
	State state = State::Missing;
	uint64_t length = 0;
	uint32_t date = 0;       ///< of its last change, in seconds since 1970
	uint32_t changeDate = 0; ///< the same, after what was too much has been cut off
};

/// Opens the file, and cuts off what is too much. Waits for the disk.
[[nodiscard]] FoundPartData FindPartData(const CPath& dataFile, const PartMet& met);

/// The bytes of a download: which are on the disk, which wait to be written, and which are missing. Knows no
/// peers, and never ends or pauses a download: it says what happened. Main thread only: it never waits for
/// the disk.
///
/// The data file has every byte at its own place, and holes for those that are missing.
class CPartData {
public:
	/// A new download: all of it is missing, and there is no file yet.
	void Begin(uint64_t size);
	/// Its file has been made.
	/// @param length of the file
	void OnCreated(const CPath& dataFile, uint64_t length);
	/// The disk has set room aside for all of it.
	void OnAllocated() { m_length = m_size; }
	/// Goes on with a stored download. A missing end of the file becomes a gap. False when the file was
	/// changed after its state was stored, or that doesn't tell what is there: all of it must be hashed, as
	/// soon as the part hashes are known.
	[[nodiscard]] bool GoOnWith(const CPath& dataFile, const PartMet& met, const FoundPartData& found);

	/// The download's name, for log lines.
	void SetName(const wxString& name) { m_name = name; }
	[[nodiscard]] uint64_t GetSize() const { return m_size; }
	/// When something was last written, in seconds since 1970. Still known when the file has gone.
	[[nodiscard]] uint32_t GetLastWriteTime() const { return m_fileDate; }
	/// How much the file has yet to grow.
	[[nodiscard]] uint64_t GetNeededSpace() const { return m_size - m_length; }

	/// What is not on the disk. Only a part without such a gap can be hashed, and shown to others when its
	/// hash is right.
	[[nodiscard]] const CGapList& GetGaps() const { return m_gaps; }
	/// What has not come in: the same without that which waits to be written. Only this is asked for.
	[[nodiscard]] const CGapList& GetMissing() const { return m_missing; }
	/// Fills in the gaps and the date of the file. To be stored after each write, but not more often than
	/// every few seconds: what was written since is asked for again after a crash.
	void StoreIn(PartMet& met) const;

	/// Keeps those of the bytes that are missing, until they are written. Returns where they lie, in
	/// ascending order; nothing when all are there already.
	std::vector<ByteRange> Take(uint64_t start, std::span<const uint8_t> bytes);
	/// The disk doesn't keep up: nobody should be asked for more.
	/// @param downloads how many share the memory, this one included
	[[nodiscard]] bool IsBehind(std::chrono::milliseconds now, std::size_t downloads) const;
	/// Enough waits to be written, or has waited long enough, or nothing is missing any more.
	/// @param isLast no more will come for now
	[[nodiscard]] bool IsWriteDue(std::chrono::milliseconds now, bool isLast) const;
	/// All that waits. It stays here until OnWritten has heard that it is on the disk. There is never more
	/// than one write at a time, so that new bytes come after old ones.
	[[nodiscard]] PartWrite BeginToWrite(std::chrono::milliseconds now);
	/// Returns the parts that have changed on the disk: time to hash those without a gap.
	std::set<unsigned> OnWritten(const PartWritten& result);

	/// A hash has proved that these bytes on the disk are right, though there was a gap. Not during a write,
	/// which may spoil them.
	void Accept(const ByteRange& range);
	/// A hash has proved them wrong: they are missing again.
	void Discard(const ByteRange& range);

private:
	/// What has come in, without a gap. The disk may be at work on it.
	struct Piece {
		std::shared_ptr<std::vector<uint8_t>> bytes;
		bool isOnItsWay = false; ///< to the disk: it stays as it is
	};

	void Init(uint64_t size, bool isMissing);
	[[nodiscard]] bool WasChanged(const PartMet& met, const FoundPartData& found) const;
	void Keep(uint64_t start, std::span<const uint8_t> bytes);
	void DropBuffered(const ByteRange& range);

	CPath m_path;
	wxString m_name;
	uint64_t m_size = 0;
	uint64_t m_length = 0; ///< of the file, as far as it is known; never more than the size
	CGapList m_gaps;
	CGapList m_missing;
	std::map<uint64_t, Piece> m_buffer; ///< by the place of the bytes; nothing overlaps
	std::size_t m_bufferedBytes = 0;
	uint32_t m_fileDate = 0;
	std::chrono::milliseconds m_lastWrite{0};
	bool m_isDiskFull = false; ///< as the last write has found it
};
