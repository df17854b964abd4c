#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "daemon/files/CorruptionBlackBox.h"
#include "daemon/files/PartCheck.h"
#include "daemon/files/PartSpoilers.h"
#include "data/BitVector.h"
#include "data/GapList.h"

class CKnownFile;
class CPartData;
struct HashedFile;

/// The parts of a download: which of them are proved, which have to be hashed or fetched again, and who has
/// sent what. Knows peers by their addresses only. Main thread only.
class CDownloadParts {
public:
	/// What follows from the hash of a part.
	struct Judgement {
		PartVerdict verdict = PartVerdict::Unknown;
		/// It is wrong, and the hash tree may tell which blocks of it are good.
		bool needsTree = false;
		/// Senders of wrong blocks, who are known when a part is right.
		std::vector<CCorruptionBlackBox::Suspect> suspects;
		/// They have spoiled a part each, and not for the first time. Once may be our own disk.
		std::vector<CI2PAddress> liars;
	};

	CDownloadParts(CKnownFile& file, CPartData& data) : m_file(file), m_data(data) {}

	/// @param number of the download, such as "001", for log lines
	void SetNumber(const wxString& number) { m_senders.SetNumber(number); }
	/// As soon as it is known what lies on the disk.
	/// @param doubtful what GetDoubtful has returned in an earlier run
	void Init(const std::vector<uint16_t>& doubtful);
	/// What has to be stored: the parts whose hash was wrong or is still unknown.
	[[nodiscard]] std::vector<uint16_t> GetDoubtful() const;

	[[nodiscard]] ByteRange RangeOf(unsigned part) const;
	/// Its bytes are there, and their hash was right: others can have them.
	[[nodiscard]] bool IsProved(unsigned part) const;
	/// The same for all parts that the range has some of.
	[[nodiscard]] bool IsProved(const ByteRange& range) const;
	[[nodiscard]] bool HasProved() const;
	[[nodiscard]] BitVector GetProved() const;
	/// Its hash was wrong. It is being fetched again, from one source at a time: with blocks of all of them,
	/// somebody who sends wrong ones would spoil it for ever.
	[[nodiscard]] bool IsCorrupt(unsigned part) const { return m_parts[part].damage != Damage::None; }
	/// Nothing is missing, and no part waits to be hashed by itself.
	[[nodiscard]] bool IsDone() const;
	/// The hashes of all parts are known.
	[[nodiscard]] bool HasHashSet() const;

	// --- What comes in
	/// Somebody has sent these bytes, which were missing.
	/// @param travelled see CCorruptionBlackBox
	void OnReceived(const ByteRange& range, const CI2PAddress& sender, uint64_t travelled)
	{
		m_senders.TransferredData(range, sender, travelled);
	}
	/// Some have come to these parts on the disk. False when there are none.
	bool OnWritten(const std::set<unsigned>& written);
	/// Somebody else may have written to the disk: every part has to be hashed.
	void DoubtAll();

	// --- What it is worth
	/// A part that should be hashed now, if there is one.
	[[nodiscard]] std::optional<unsigned> TakePartToCheck(std::chrono::milliseconds now);
	/// What is hashed by itself then: see CCorruptionBlackBox.
	[[nodiscard]] std::vector<ByteRange> GetPieces(unsigned part) const
	{
		return m_senders.GetPieces(RangeOf(part));
	}
	/// Also decides which blocks of a corrupt part are good, when the tree can tell.
	Judgement OnPartHashed(unsigned part, const HashedPart& actual, std::chrono::milliseconds now);
	/// All of the file was hashed. False when a part that seemed to be there is missing again.
	[[nodiscard]] bool OnAllHashed(const HashedFile& actual);

	// --- Who should send a part
	[[nodiscard]] const CPartSpoilers& GetSpoilers() const { return m_spoilers; }
	/// See CPartSpoilers.
	void Distrust(unsigned part, const CI2PAddress& sender, std::chrono::milliseconds now)
	{
		m_spoilers.Distrust(part, sender, now);
	}
	/// He is going to send the rest of it. Drops what others have sent who have spoiled it together with him,
	/// or with each other.
	void OnSenderChosen(unsigned part, const CI2PAddress& sender);
	/// See CCorruptionBlackBox::BelieveTheRest.
	void BelieveSenders() { m_senders.BelieveTheRest(); }
	/// What travelled for the bytes that have proved right since the last call.
	[[nodiscard]] std::map<CI2PAddress, uint64_t> TakeEarned() { return m_senders.TakeEarned(); }

	// --- Corrupt parts whose blocks the tree will tell apart. Most of them may prove good.
	/// Until then nobody should be asked for it. The first time counts, until its hash is wrong again.
	void Hold(unsigned part, std::chrono::milliseconds until);
	void Release(unsigned part) { m_parts[part].heldUntil = {}; }
	[[nodiscard]] bool IsHeld(unsigned part, std::chrono::milliseconds now) const
	{
		return m_parts[part].heldUntil > now;
	}
	/// The tree knows its blocks now.
	void OnTreeAvailable(unsigned part);

	/// The download is complete: nobody needs to know any more who has sent it.
	void ForgetSenders() { m_senders.Free(); }

	[[nodiscard]] uint64_t GetLostBytes() const { return m_lostBytes; }
	void SetLostBytes(uint64_t bytes) { m_lostBytes = bytes; }
	/// Corrupt parts that were right again before all of them had been fetched again.
	[[nodiscard]] unsigned GetRescuedCount() const { return m_rescued; }

private:
	enum class Damage : uint8_t {
		None,
		Corrupt,      ///< the hash was wrong, and it is being fetched again
		MayBeRescued, ///< perhaps the bytes that are new since then were the only wrong ones
		Recoverable,  ///< the tree knows its blocks
	};
	struct Part {
		Damage damage = Damage::None;
		bool isUnchecked = false; ///< on the disk, but not proved
		bool isRecovered = false; ///< whole, and the tree says that all blocks are right
		std::chrono::milliseconds heldUntil{0};
	};

	[[nodiscard]] Judgement OnRight(unsigned part, const HashedPart& actual);
	void FinishPart(unsigned part);
	[[nodiscard]] Judgement OnWrong(unsigned part, const HashedPart& actual, std::chrono::milliseconds now);
	void DropSent(unsigned part, const CI2PAddress& sender);
	void DropAllSent(const CI2PAddress& sender);
	[[nodiscard]] bool RejectTree(unsigned part);
	void TestTree(unsigned part, const std::vector<CAICHHash>& blocks);
	void RecoverBlocks(unsigned part, const std::vector<CAICHHash>& actual);
	void LogFoundCorrupt(unsigned part, const HashedFile& actual) const;

	CKnownFile& m_file;
	CPartData& m_data;
	std::vector<Part> m_parts;
	bool m_hasNews = true; ///< else no part waits to be checked
	CCorruptionBlackBox m_senders;
	CPartSpoilers m_spoilers;
	std::chrono::milliseconds m_lastRescue{0};
	uint64_t m_lostBytes = 0;
	unsigned m_rescued = 0;
};
