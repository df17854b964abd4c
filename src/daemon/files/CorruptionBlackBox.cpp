#include "daemon/files/CorruptionBlackBox.h"

#include <algorithm>

#include "data/PartSize.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

constexpr uint64_t MAX_CORRUPT_PERCENT = 32;

} // namespace

/// What of it lies there, with its share of what has travelled.
CCorruptionBlackBox::Record CCorruptionBlackBox::Record::Cut(uint32_t from, uint32_t to) const
{
	Record piece{std::max(start, from), std::min(end, to), sender, 0};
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
	Records& records = m_records[part];
	(void)TakeOut(records, added.start, added.end);
	const auto next = records.upper_bound(added.start);
	if (next != records.begin()) {
		Record& before = std::prev(next)->second;
		if (before.end + 1 == added.start && before.sender == added.sender) {
			before.end = added.end;
			before.travelled += added.travelled;
			return;
		}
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

std::set<CI2PAddress> CCorruptionBlackBox::OnWrongPart(const ByteRange& part, std::vector<CAICHHash> blocks)
{
	WrongPart wrong{part.GetLength(), std::move(m_records[NumberOf(part)]), std::move(blocks)};
	Forget(part);
	std::set<CI2PAddress> senders;
	uint64_t known = 0;
	for (const auto& [start, record] : wrong.records) {
		senders.insert(record.sender);
		known += record.GetLength();
	}
	if (known < wrong.length) { // some of it is older than we
		senders.insert(CI2PAddress());
	}
	m_wrongParts.emplace(NumberOf(part), std::move(wrong));
	return senders;
}

std::vector<CCorruptionBlackBox::Suspect> CCorruptionBlackBox::OnRightPart(
    const ByteRange& part, const std::vector<CAICHHash>& blocks)
{
	Reward(TakeOut(m_records[NumberOf(part)], 0, PARTSIZE - 1));
	Forget(part);
	std::set<CI2PAddress> senders;
	const auto [first, last] = m_wrongParts.equal_range(NumberOf(part));
	for (auto wrong = first; wrong != last; ++wrong) {
		senders.merge(Judge(wrong->second, blocks));
	}
	m_wrongParts.erase(first, last);
	std::vector<Suspect> suspects;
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

/// Returns who has sent wrong blocks: only who sent all of one, as of several senders each may have sent good
/// bytes.
std::set<CI2PAddress> CCorruptionBlackBox::Judge(WrongPart& wrong, const std::vector<CAICHHash>& right)
{
	std::set<CI2PAddress> liars;
	for (std::size_t block = 0; block < std::min(wrong.blocks.size(), right.size()); ++block) {
		const uint64_t start = block * ZQBLOCKSIZE;
		const uint64_t behind = std::min(start + ZQBLOCKSIZE, wrong.length);
		const std::vector<Record> pieces =
		    TakeOut(wrong.records, static_cast<uint32_t>(start), static_cast<uint32_t>(behind - 1));
		if (wrong.blocks[block] == right[block]) {
			Reward(pieces);
			continue;
		}
		uint64_t known = 0;
		std::set<CI2PAddress> senders;
		for (const Record& piece : pieces) {
			known += piece.GetLength();
			senders.insert(piece.sender);
		}
		if (senders.size() == 1 && known == behind - start) {
			m_corruptBytes[*senders.begin()] += ZQBLOCKSIZE;
			liars.merge(senders);
		}
	}
	return liars;
}

CCorruptionBlackBox::Suspect CCorruptionBlackBox::EvaluateData(const CI2PAddress& sender) const
{
	const uint64_t corruptBytes = m_corruptBytes.at(sender);
	const auto good = m_goodBytes.find(sender);
	const uint64_t checkedBytes = corruptBytes + (good == m_goodBytes.end() ? 0 : good->second);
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
