/*
 * Keeps, for each part of a download, which sender delivered which bytes, and turns that into
 * credit or blame once hashes have been compared. TransferredData fills m_records; OnWrongPart
 * moves a part's records with its hashes to m_wrongParts, where they wait until OnRightPart can
 * compare each failed version with the right one. The ranges from GetPieces have to be hashed
 * along with the blocks, because Judge finds the hash of a piece by its exact start and end.
 */
#include "daemon/files/CorruptionBlackBox.h"

#include <algorithm>

#include "data/PartSize.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

constexpr uint64_t MAX_CORRUPT_PERCENT = 32;
constexpr std::size_t MAX_RECORDS = 5'000; ///< of a part, which has 53 blocks

} // namespace

/// What of it lies there, with its share of what has travelled.
CCorruptionBlackBox::Record CCorruptionBlackBox::Record::Cut(uint32_t from, uint32_t to) const
{
	Record piece{std::max(start, from), std::min(end, to), sender, 0};
	// Rounded down: of a record with 100 bytes that travelled as 50, a piece of 30 bytes gets 15.
	piece.travelled = travelled * piece.GetLength() / GetLength();
	return piece;
}

uint16_t CCorruptionBlackBox::NumberOf(const ByteRange& part)
{
	return static_cast<uint16_t>(part.start / PARTSIZE);
}

void CCorruptionBlackBox::TransferredData(
    const ByteRange& range, const CI2PAddress& sender, uint64_t travelled)
{
	wxCHECK_RET(range.start <= range.end, "no such bytes");
	// Both ends belong to the range. With parts of 100 bytes, 250 to 420 becomes 250-299, 300-399
	// and 400-420, each stored by its position in its own part, so the first as 50-99.
	for (uint64_t start = range.start, next = 0; start <= range.end; start = next) {
		const uint64_t partStart = start - start % PARTSIZE;
		next = std::min(range.end + 1, partStart + PARTSIZE);
		Add(static_cast<uint16_t>(start / PARTSIZE),
		    {static_cast<uint32_t>(start - partStart), static_cast<uint32_t>(next - partStart - 1), sender,
		        travelled * (next - start) / range.GetLength()});
	}
}

void CCorruptionBlackBox::Add(uint16_t part, Record added)
{
	// Must come before the search below, since it may erase or add records around this place.
	// Afterwards no record overlaps the new bytes.
	Records& records = m_records[part];
	(void)TakeOut(records, added.start, added.end);
	const auto next = records.upper_bound(added.start);
	if (next != records.begin()) {
		Record& before = std::prev(next)->second;
		// Only the record before is extended: 100-199 after 0-99 of the same sender gives 0-199.
		// One that begins right behind the new bytes stays separate, even when it is his.
		if (before.end + 1 == added.start && before.sender == added.sender) {
			before.end = added.end;
			before.travelled += added.travelled;
			return;
		}
	}
	// Tested after the merge, so an existing record can still grow at the limit. The old records
	// of these bytes are gone already, so OnWrongPart counts them as bytes of an unknown sender.
	if (records.size() >= MAX_RECORDS) {
		return; // two may send single bytes by turns: soon nobody remembers whose these are
	}
	LOG_DEBUG(LogCategory::PartFile,
	    CFormat("CorruptionBlackBox(%s): transferred: new record for part %d (%d - %d, %s)") % m_number %
	        part % added.start % added.end % added.sender.GetHashCodeText());
	records.emplace_hint(next, added.start, std::move(added));
}

/// Cuts these bytes out of all records, and returns what was cut.
std::vector<CCorruptionBlackBox::Record> CCorruptionBlackBox::TakeOut(
    Records& records, uint32_t start, uint32_t end)
{
	std::vector<Record> cut;
	auto record = records.upper_bound(start);
	if (record != records.begin() && std::prev(record)->second.end >= start) {
		--record;
	}
	while (record != records.end() && record->second.start <= end) {
		// Moved out before the erasing, because up to three pieces are made from it: taking 40-59
		// out of 0-99 returns that piece and leaves 0-39 and 60-99. What is left lies outside the
		// range, so the loop doesn't meet it again.
		const Record old = std::move(record->second);
		record = records.erase(record);
		cut.push_back(old.Cut(start, end));
		if (old.start < start) {
			records.emplace(old.start, old.Cut(old.start, start - 1));
		}
		if (old.end > end) {
			records.emplace(end + 1, old.Cut(end + 1, old.end));
		}
	}
	return cut;
}

/// What each record has of the blocks that it doesn't cover, as ranges of the file.
std::vector<ByteRange> CCorruptionBlackBox::FindPieces(const ByteRange& part, const Records& records)
{
	std::vector<ByteRange> pieces;
	for (const auto& [first, record] : records) {
		for (uint64_t start = record.start, next = 0; start <= record.end; start = next) {
			const uint64_t block = start - start % ZQBLOCKSIZE;
			next = std::min(record.end + uint64_t{1}, block + ZQBLOCKSIZE);
			// Whole blocks are left out, since their own hash tells enough; the last block of a
			// part may be shorter. With blocks of 100 bytes in a part of 250, a record of 50-249
			// yields only 50-99, for 100-199 and 200-249 fill their blocks.
			if (next - start < std::min(ZQBLOCKSIZE, part.GetLength() - block)) {
				pieces.push_back({.start = part.start + start, .end = part.start + next - 1});
			}
		}
	}
	return pieces;
}

std::vector<ByteRange> CCorruptionBlackBox::GetPieces(const ByteRange& part) const
{
	const auto records = m_records.find(NumberOf(part));
	std::vector<ByteRange> pieces =
	    records == m_records.end() ? std::vector<ByteRange>() : FindPieces(part, records->second);
	// Earlier wrong versions may have been cut at other places. The same ranges must be hashed
	// again now, so that Judge can compare them when the part is right.
	const auto [first, last] = m_wrongParts.equal_range(NumberOf(part));
	for (auto wrong = first; wrong != last; ++wrong) {
		for (const auto& [piece, hash] : wrong->second.hashes.pieces) {
			pieces.push_back({.start = piece.first, .end = piece.second});
		}
	}
	return pieces;
}

std::set<CI2PAddress> CCorruptionBlackBox::OnWrongPart(const ByteRange& part, HashedPart actual)
{
	HashedPart::Pieces pieces; // without those of earlier times
	for (const ByteRange& piece : FindPieces(part, m_records[NumberOf(part)])) {
		if (auto found = actual.pieces.extract({piece.start, piece.end})) {
			pieces.insert(std::move(found));
		}
	}
	actual.pieces = std::move(pieces);
	WrongPart wrong{part, std::move(m_records[NumberOf(part)]), std::move(actual)};
	Forget(part);
	std::set<CI2PAddress> senders;
	// Records don't overlap, so the sum of their lengths reaches that of the part only if each
	// byte has a record.
	uint64_t known = 0;
	for (const auto& [start, record] : wrong.records) {
		senders.insert(record.sender);
		known += record.GetLength();
	}
	if (known < part.GetLength()) { // some of it is older than we
		senders.insert(CI2PAddress());
	}
	m_wrongParts.emplace(NumberOf(part), std::move(wrong));
	return senders;
}

std::vector<CCorruptionBlackBox::Suspect> CCorruptionBlackBox::OnRightPart(
    const ByteRange& part, const HashedPart& actual)
{
	Reward(TakeOut(m_records[NumberOf(part)], 0, PARTSIZE - 1));
	Forget(part);
	std::set<CI2PAddress> senders;
	const auto [first, last] = m_wrongParts.equal_range(NumberOf(part));
	for (auto wrong = first; wrong != last; ++wrong) {
		senders.merge(Judge(wrong->second, actual));
	}
	m_wrongParts.erase(first, last);
	std::vector<Suspect> suspects;
	// Evaluated after all versions are judged, so that the totals are complete. Each of these
	// senders has an entry in m_corruptBytes by now, without which EvaluateData would throw.
	for (const CI2PAddress& sender : senders) {
		suspects.push_back(EvaluateData(sender));
	}
	return suspects;
}

std::set<CI2PAddress> CCorruptionBlackBox::GetSenders(const ByteRange& part) const
{
	std::set<CI2PAddress> senders;
	if (const auto records = m_records.find(NumberOf(part)); records != m_records.end()) {
		for (const auto& [start, record] : records->second) {
			senders.insert(record.sender);
		}
	}
	return senders;
}

std::vector<unsigned> CCorruptionBlackBox::FindParts(const CI2PAddress& sender) const
{
	std::vector<unsigned> parts;
	for (const auto& [part, records] : m_records) {
		if (std::ranges::any_of(records, [&](const auto& entry) { return entry.second.sender == sender; })) {
			parts.push_back(part);
		}
	}
	return parts;
}

std::vector<ByteRange> CCorruptionBlackBox::Forget(const ByteRange& part, const CI2PAddress& sender)
{
	std::vector<ByteRange> sent;
	std::erase_if(m_records[NumberOf(part)], [&](const auto& entry) {
		const Record& record = entry.second;
		const bool isHis = record.sender == sender;
		if (isHis) {
			sent.push_back({.start = part.start + record.start, .end = part.start + record.end});
		}
		return isHis;
	});
	return sent;
}

void CCorruptionBlackBox::Reward(const std::vector<Record>& records)
{
	for (const Record& record : records) {
		m_goodBytes[record.sender] += record.GetLength();
		m_earned[record.sender] += record.travelled;
	}
}

/// Returns who has sent something wrong. Of a block that several have sent, a few bytes may be all that is.
std::set<CI2PAddress> CCorruptionBlackBox::Judge(WrongPart& wrong, const HashedPart& right)
{
	std::set<CI2PAddress> liars;
	const std::vector<CAICHHash>& blocks = wrong.hashes.blocks;
	for (std::size_t block = 0; block < std::min(blocks.size(), right.blocks.size()); ++block) {
		const uint64_t start = block * ZQBLOCKSIZE;
		const uint64_t behind = std::min(start + ZQBLOCKSIZE, wrong.range.GetLength());
		for (const Record& piece :
		    TakeOut(wrong.records, static_cast<uint32_t>(start), static_cast<uint32_t>(behind - 1))) {
			const std::pair place(wrong.range.start + piece.start, wrong.range.start + piece.end);
			const auto was = wrong.hashes.pieces.find(place);
			const auto is = right.pieces.find(place);
			const bool isKnown = was != wrong.hashes.pieces.end() && is != right.pieces.end();
			// A piece is good when its block or the piece itself has the same hash in both
			// versions. It is wrong when its own hash differs, or when it fills a differing block
			// alone. If neither can be told, its sender gets neither credit nor blame.
			if (blocks[block] == right.blocks[block] || (isKnown && was->second == is->second)) {
				Reward({piece});
			} else if (isKnown || piece.GetLength() == behind - start) {
				m_corruptBytes[piece.sender] += ZQBLOCKSIZE;
				liars.insert(piece.sender);
			}
		}
	}
	return liars;
}

CCorruptionBlackBox::Suspect CCorruptionBlackBox::EvaluateData(const CI2PAddress& sender) const
{
	const uint64_t corruptBytes = m_corruptBytes.at(sender);
	const auto good = m_goodBytes.find(sender);
	const uint64_t checkedBytes = corruptBytes + (good == m_goodBytes.end() ? 0 : good->second);
	// One corrupt block beside two good ones gives 100 / 3 = 33 and is too much; beside three it
	// gives 25 and is not. The divisor can't be zero, as Judge has charged at least one block.
	return {sender, corruptBytes, checkedBytes, corruptBytes * 100 / checkedBytes > MAX_CORRUPT_PERCENT};
}

void CCorruptionBlackBox::BelieveTheRest()
{
	std::set<CI2PAddress> suspects;
	for (const auto& [sender, bytes] : m_corruptBytes) {
		suspects.insert(sender);
	}
	for (const auto& [part, wrong] : m_wrongParts) {
		for (const auto& [start, record] : wrong.records) {
			suspects.insert(record.sender);
		}
	}
	// Credit goes to m_earned only; m_goodBytes stays as it is, since no hash has confirmed these
	// bytes.
	for (const auto& [part, records] : std::exchange(m_records, {})) {
		for (const auto& [start, record] : records) {
			if (!suspects.contains(record.sender)) {
				m_earned[record.sender] += record.travelled;
			}
		}
	}
}

void CCorruptionBlackBox::Free()
{
	m_records.clear();
	m_wrongParts.clear();
	m_goodBytes.clear();
	m_corruptBytes.clear();
	m_earned.clear();
}
