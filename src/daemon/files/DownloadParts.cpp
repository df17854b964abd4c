/*
 * Decides which part of a download to hash next and what follows from the result. It keeps a state
 * for each part beside the gaps of m_data; Init sizes that list and has to come before parts are
 * written or judged. OnWritten marks parts, TakePartToCheck hands one out, and OnPartHashed takes
 * its hashes and goes on to OnRight, OnWrong or, when OnTreeAvailable has made a corrupt part
 * recoverable, RecoverBlocks. A wrong part goes back into the gaps, a right one is closed there;
 * OnAllHashed does the same for the whole file at once.
 */
#include "daemon/files/DownloadParts.h"

#include <algorithm>

#include <wx/intl.h>

#include "daemon/files/HashedFile.h"
#include "daemon/files/KnownFile.h"
#include "daemon/files/PartData.h"
#include "data/PartSize.h"
#include "data/SizeText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

void CDownloadParts::Init(const std::vector<uint16_t>& doubtful)
{
	m_parts.assign(m_file.GetPartCount(), {});
	m_spoilers = {};
	m_hasNews = true;
	for (unsigned part = 0; part < m_parts.size(); ++part) {
		const bool isDoubtful = std::ranges::find(doubtful, part) != doubtful.end();
		const bool isThere = m_data.GetGaps().IsComplete(part);
		// One list covers both kinds: a doubtful part that is complete has to be checked, one with
		// gaps counts as corrupt. Without the part hashes, whatever is complete stays unchecked.
		m_parts[part].isUnchecked = isThere && (isDoubtful || !HasHashSet());
		m_parts[part].damage = !isThere && isDoubtful ? Damage::Corrupt : Damage::None;
	}
}

std::vector<uint16_t> CDownloadParts::GetDoubtful() const
{
	std::vector<uint16_t> doubtful;
	for (uint16_t part = 0; part < m_parts.size(); ++part) {
		// Unchecked parts are left out while the part hashes are missing, because Init marks them
		// by itself then.
		if (IsCorrupt(part) || (m_parts[part].isUnchecked && HasHashSet())) {
			doubtful.push_back(part);
		}
	}
	return doubtful;
}

bool CDownloadParts::HasHashSet() const
{
	// A file for which no part hashes are expected has its set at once: 0 equals 0.
	return m_file.GetHashList().size() == m_file.GetED2KPartHashCount();
}

ByteRange CDownloadParts::RangeOf(unsigned part) const
{
	return m_data.GetGaps().RangeOf(part);
}

bool CDownloadParts::IsProved(unsigned part) const
{
	return m_data.GetGaps().IsComplete(part) && !(part < m_parts.size() && m_parts[part].isUnchecked);
}

bool CDownloadParts::IsProved(const ByteRange& range) const
{
	for (uint64_t part = range.start / PARTSIZE; part <= range.end / PARTSIZE; ++part) {
		if (!IsProved(static_cast<unsigned>(part))) {
			return false;
		}
	}
	return true;
}

bool CDownloadParts::HasProved() const
{
	if (m_data.GetGaps().GetGapSize() == m_file.GetFileSize()) {
		return false; // of most of the downloads that wait
	}
	for (unsigned part = 0; part < m_parts.size(); ++part) {
		if (IsProved(part)) {
			return true;
		}
	}
	return false;
}

BitVector CDownloadParts::GetProved() const
{
	BitVector proved(m_file.GetPartCount(), false);
	for (unsigned part = 0; part < proved.size(); ++part) {
		proved.set(part, IsProved(part));
	}
	return proved;
}

bool CDownloadParts::IsDone() const
{
	// Without the part hashes unchecked parts don't count, since only the hash of the whole file
	// can judge them then.
	return m_data.GetGaps().size() == 0 &&
	       (!HasHashSet() || std::ranges::none_of(m_parts, &Part::isUnchecked));
}

// --- What comes in

bool CDownloadParts::OnWritten(const std::set<unsigned>& written)
{
	for (const unsigned part : written) {
		if (m_data.GetGaps().IsComplete(part)) {
			// Bytes written to a complete part call for a new check. A corrupt part with gaps may
			// be right before it is full, since perhaps only some of its old bytes were wrong.
			m_parts[part].isUnchecked = true;
		} else if (m_parts[part].damage == Damage::Corrupt) {
			m_parts[part].damage = Damage::MayBeRescued;
		}
	}
	m_hasNews |= !written.empty();
	return !written.empty();
}

void CDownloadParts::DoubtAll()
{
	m_hasNews = true;
	for (unsigned part = 0; part < m_parts.size(); ++part) {
		m_parts[part].isUnchecked = m_data.GetGaps().IsComplete(part);
	}
}

// --- What it is worth

std::optional<unsigned> CDownloadParts::TakePartToCheck(std::chrono::milliseconds now)
{
	/// Hashing costs ten megabytes of reading, and each new byte may be the one that makes the part right.
	constexpr std::chrono::seconds RESCUE_PAUSE{5};
	if (!m_hasNews) {
		return std::nullopt;
	}
	// Found out anew before a part is chosen, so the flag stays set while something waits. An
	// unchecked or recoverable part keeps its mark until OnPartHashed, and until then it may be
	// returned again.
	m_hasNews = std::ranges::any_of(
	    m_parts, [](const Part& part) { return part.isUnchecked || part.damage > Damage::Corrupt; });
	const auto find = [this](auto value, auto Part::*member) -> std::optional<unsigned> {
		const auto found = std::ranges::find(m_parts, value, member);
		return found == m_parts.end() ? std::nullopt : std::optional(found - m_parts.begin());
	};
	// Comes before the test for part hashes, because the blocks are compared with the tree and
	// don't need them.
	if (const std::optional<unsigned> part = find(Damage::Recoverable, &Part::damage)) {
		return part;
	}
	if (!HasHashSet()) {
		return std::nullopt; // they are proved when it comes, or all at once when the file is complete
	}
	if (const std::optional<unsigned> part = find(true, &Part::isUnchecked)) {
		return part;
	}
	const std::optional<unsigned> candidate = find(Damage::MayBeRescued, &Part::damage);
	// The pause counts for all parts together: after an attempt at 100 s, one at 103 s is refused
	// and one at 105 s is made.
	if (!candidate || !CPreferences::ICH || now - m_lastRescue < RESCUE_PAUSE) {
		return std::nullopt;
	}
	m_lastRescue = now;
	// Back to plain corrupt, so that it isn't hashed again until OnWritten reports new bytes.
	m_parts[*candidate].damage = Damage::Corrupt;
	return candidate;
}

CDownloadParts::Judgement CDownloadParts::OnPartHashed(
    unsigned part, const HashedPart& actual, std::chrono::milliseconds now)
{
	if (m_parts[part].damage == Damage::Recoverable) {
		RecoverBlocks(part, actual.blocks);
		return {}; // the tree may be that of another file: it accuses nobody
	}
	const PartVerdict verdict = JudgePart(m_file, part, actual.hash);
	if (verdict == PartVerdict::Good) {
		return OnRight(part, actual);
	}
	if (verdict == PartVerdict::Corrupt && m_data.GetGaps().IsComplete(part)) {
		return OnWrong(part, actual, now);
	}
	return {}; // what is missing may make it right
}

CDownloadParts::Judgement CDownloadParts::OnRight(unsigned part, const HashedPart& actual)
{
	// Has to come first, as it forgets the records of this part. Otherwise DropAllSent would
	// discard a guilty sender's bytes from it while it still has gaps, though it has just proved
	// right.
	const std::vector<CCorruptionBlackBox::Suspect> suspects = m_senders.OnRightPart(RangeOf(part), actual);
	std::vector<CI2PAddress> liars;
	for (const CCorruptionBlackBox::Suspect& suspect : suspects) {
		liars.push_back(suspect.sender);
		if (suspect.isGuilty) {
			DropAllSent(suspect.sender);
		}
	}
	// The order matters: TestTree reads the failure count before m_spoilers hears of the success,
	// and FinishPart reads isRecovered, which the reset clears.
	TestTree(part, actual.blocks);
	FinishPart(part);
	m_parts[part] = {};
	return {.verdict = PartVerdict::Good, .suspects = suspects, .liars = m_spoilers.OnRight(part, liars)};
}

/// What seemed to be missing of it is there.
void CDownloadParts::FinishPart(unsigned part)
{
	const wxString name = m_file.GetFileName().GetPrintable();
	const uint32_t saved = m_data.GetGaps().GetGapSize(part);
	if (saved > 0) {
		m_data.Accept(RangeOf(part));
		++m_rescued;
		AddLogLine(CFormat(_("ICH: Recovered corrupted part %i for %s -> Saved bytes: %s")) % part % name %
		               FormatByteCount(saved),
		    LOG_CRITICAL);
	} else {
		LOG_DEBUG(LogCategory::PartFile, CFormat("Finished part %u of '%s'") % part % name);
	}
	if (m_parts[part].isRecovered) {
		LOG_DEBUG(LogCategory::AichRecovery, CFormat("Processing AICH Recovery data: The part (%u) got "
		                                             "completed while recovering and MD4 agrees") %
		                                         part);
	}
}

CDownloadParts::Judgement CDownloadParts::OnWrong(
    unsigned part, const HashedPart& actual, std::chrono::milliseconds now)
{
	// Each fourth failure goes without recovery: counts 1 to 3 ask for the tree, 4 % 4 is 0 and
	// does not, 5 does again. The count is read after m_spoilers.OnWrong has heard of this
	// failure.
	constexpr unsigned MAX_RECOVERIES = 3;
	AddLogLine(
	    CFormat(_("Downloaded part %i is corrupt in file: %s")) % part % m_file.GetFileName().GetPrintable(),
	    LOG_CRITICAL);
	m_data.Discard(RangeOf(part));
	m_lostBytes += RangeOf(part).GetLength();
	// Before the reset below, which clears isRecovered.
	const bool hasWrongTree = RejectTree(part);

	m_parts[part] = {.damage = Damage::Corrupt};
	const std::vector<CI2PAddress> liars =
	    m_spoilers.OnWrong(part, m_senders.OnWrongPart(RangeOf(part), actual), now);
	// A tree that is wrong about one block would have it fetched for ever.
	const bool mayRecover = !hasWrongTree && m_spoilers.CountFailures(part) % (MAX_RECOVERIES + 1) != 0;
	return {.verdict = PartVerdict::Corrupt, .needsTree = mayRecover, .suspects = {}, .liars = liars};
}

/// The blocks of a part were right, and the part is wrong: the tree is that of another file.
bool CDownloadParts::RejectTree(unsigned part)
{
	if (m_parts[part].isRecovered) {
		LOG_DEBUG(LogCategory::AichRecovery,
		    CFormat("Processing AICH Recovery data: The part (%u) got completed while recovering - but MD4 "
		            "says it corrupt! Setting hashset to error state, deleting part") %
		        part);
		m_file.GetAICHHashSet().SetStatus(AICHSET_ERROR);
	}
	return m_parts[part].isRecovered;
}

/// A link may name the tree of another file, so that good blocks seem wrong. A right part shows it.
void CDownloadParts::TestTree(unsigned part, const std::vector<CAICHHash>& blocks)
{
	CAICHHashSet& tree = m_file.GetAICHHashSet();
	const ByteRange range = RangeOf(part);
	// Only a part that failed before is compared, since there the tree may have misjudged blocks.
	// The tree must hold this part's data before its block hashes are read.
	if (m_spoilers.CountFailures(part) > 0 && tree.GetStatus() >= AICHSET_TRUSTED &&
	    tree.IsPartDataAvailable(range.start) && GetBlockHashes(tree.GetRoot(), range) != blocks) {
		LOG_DEBUG(LogCategory::AichRecovery,
		    CFormat("Processing AICH Recovery data: The part (%u) is right, but not its hash tree") % part);
		tree.SetStatus(AICHSET_ERROR);
	}
}

// --- Who should send a part

void CDownloadParts::OnSenderChosen(unsigned part, const CI2PAddress& sender)
{
	if (m_spoilers.ShouldBeginAnew(part, sender)) {
		// GetSenders returns a copy, so DropSent may change the records during the loop.
		for (const CI2PAddress& other : m_senders.GetSenders(RangeOf(part))) {
			if (other != sender) {
				DropSent(part, other);
			}
		}
	}
	// Asked anew each time, because DropSent removes a sender and the next choice depends on who
	// is left; it ends when no spoiler is found.
	while (const std::optional<CI2PAddress> spoiler =
	           m_spoilers.FindSpoiler(part, m_senders.GetSenders(RangeOf(part)), sender)) {
		DropSent(part, *spoiler);
	}
}

void CDownloadParts::DropSent(unsigned part, const CI2PAddress& sender)
{
	for (const ByteRange& sent : m_senders.Forget(RangeOf(part), sender)) {
		m_data.Discard(sent);
	}
}

/// He may have spoiled other parts, too, that aren't whole yet.
void CDownloadParts::DropAllSent(const CI2PAddress& sender)
{
	for (const unsigned part : m_senders.FindParts(sender)) {
		if (!m_data.GetGaps().IsComplete(part)) {
			DropSent(part, sender);
		}
	}
}

// --- Corrupt parts whose blocks the tree tells apart

void CDownloadParts::Hold(unsigned part, std::chrono::milliseconds until)
{
	std::chrono::milliseconds& heldUntil = m_parts[part].heldUntil;
	// Zero means not held. The first deadline stays: held until 10 s, a later call with 20 s
	// changes nothing.
	if (heldUntil.count() == 0) {
		heldUntil = until;
	}
}

void CDownloadParts::OnTreeAvailable(unsigned part)
{
	if (part >= m_parts.size() || !IsCorrupt(part)) {
		return;
	}
	if (m_data.GetGaps().IsComplete(part)) {
		LOG_DEBUG(LogCategory::AichRecovery,
		    CFormat("Processing AICH Recovery data: The part (%u) is already complete, canceling") % part);
		return;
	}
	m_parts[part].damage = Damage::Recoverable;
	m_hasNews = true;
}

void CDownloadParts::RecoverBlocks(unsigned part, const std::vector<CAICHHash>& actual)
{
	const ByteRange range = RangeOf(part);
	CAICHHashSet& tree = m_file.GetAICHHashSet();
	uint64_t goodBytes = 0;
	// Only blocks that agree with the tree are closed here; if 50 of 53 do, the other three remain
	// as they are.
	for (const ByteRange& block : FindGoodBlocks(tree.GetRoot(), range, actual)) {
		m_data.Accept(block);
		goodBytes += block.GetLength();
	}
	Part& state = m_parts[part];
	// Even with all blocks accepted the part still has to pass its own hash, since the tree alone
	// doesn't prove it.
	state.isUnchecked = m_data.GetGaps().IsComplete(part);
	m_hasNews = true;
	state.isRecovered = goodBytes == range.GetLength(); // else a block that has come meanwhile may be wrong
	// Those who have spoiled it may have made up the tree, too: then it still has to come from one source.
	const bool needsOneSource = tree.GetStatus() != AICHSET_VERIFIED && !state.isUnchecked;
	// A part left as corrupt here keeps its mark although blocks were saved; a verified tree or a
	// complete part clears it.
	state.damage = needsOneSource ? Damage::Corrupt : Damage::None;
	Release(part);
	AddLogLine(LogCategory::AichRecovery,
	    CFormat("AICH successfully recovered %s of %s from part %u for %s") % FormatByteCount(goodBytes) %
	        FormatByteCount(range.GetLength()) % part % m_file.GetFileName().GetPrintable(),
	    LOG_CRITICAL);
}

bool CDownloadParts::OnAllHashed(const HashedFile& actual)
{
	const std::vector<PartVerdict> verdicts = JudgeParts(m_file, actual);
	bool isGood = true;
	const auto discard = [&](unsigned part) {
		m_data.Discard(RangeOf(part));
		isGood = false;
	};
	for (unsigned part = 0; part < m_parts.size(); ++part) {
		const bool isThere = m_data.GetGaps().IsComplete(part);
		m_parts[part].isUnchecked = isThere && verdicts[part] == PartVerdict::Unknown;
		m_hasNews = true;
		if (verdicts[part] == PartVerdict::Good) {
			// The empty HashedPart below has no block hashes, so the senders of this part are
			// rewarded, earlier wrong versions are dropped, and nobody is accused.
			m_parts[part].damage = Damage::None;
			(void)m_senders.OnRightPart(RangeOf(part), {});
			if (!isThere) {
				AddLogLine(CFormat(_("Found completed part (%i) in %s")) % (part + 1) %
				           m_file.GetFileName().GetPrintable());
				m_data.Accept(RangeOf(part));
			}
		} else if (isThere && verdicts[part] == PartVerdict::Corrupt) {
			LogFoundCorrupt(part, actual);
			discard(part);
		}
	}
	// Every byte is there, yet the last part can't be judged. Discarding it opens a gap, so the
	// download isn't taken for done.
	if (m_data.GetGaps().size() == 0 && m_parts.back().isUnchecked) {
		m_parts.back().isUnchecked = false; // something is wrong, and nobody can tell what
		discard(static_cast<unsigned>(m_parts.size() - 1));
	}
	return isGood;
}

void CDownloadParts::LogFoundCorrupt(unsigned part, const HashedFile& actual) const
{
	const unsigned hashCount = m_file.GetED2KPartHashCount();
	// The default hash avoids reading behind the list when this part has none. Where no part
	// hashes are expected, the message shows those of the whole file instead.
	const CMD4Hash partHash = part < actual.partHashes.size() ? actual.partHashes[part] : CMD4Hash();
	AddLogLine(
	    CFormat(wxPLURAL("Found corrupted part (%d) in %d part file %s - FileResultHash |%s| FileHash |%s|",
	        "Found corrupted part (%d) in %d parts file %s - FileResultHash |%s| FileHash |%s|", hashCount)) %
	    (part + 1) % hashCount % m_file.GetFileName().GetPrintable() %
	    (hashCount == 0 ? actual.fileHash : partHash).Encode() %
	    (hashCount == 0 ? m_file.GetFileHash() : m_file.GetPartHash(part)).Encode());
}
