#include "daemon/files/CorruptionBlackBox.h"

#include <algorithm>

#include "data/PartSize.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

constexpr uint64_t MAX_CORRUPT_PERCENT = 32;

} // namespace

void CCorruptionBlackBox::TransferredData(uint64_t start, uint64_t end, const CI2PAddress& sender)
{
	wxCHECK_RET(start <= end, "no such bytes");
	for (uint64_t next = 0; start <= end; start = next) {
		const uint64_t partStart = start - start % PARTSIZE;
		next = partStart + PARTSIZE;
		const auto part = static_cast<uint16_t>(start / PARTSIZE);
		const auto first = static_cast<uint32_t>(start - partStart);
		const auto last = static_cast<uint32_t>(std::min(end + 1, next) - partStart - 1);
		TakeOut(part, first, last);
		Add(part, {first, last, sender});
	}
}

void CCorruptionBlackBox::Add(uint16_t part, const Record& added)
{
	Records& records = m_records[part];
	for (Record& record : records) {
		if (record.sender == added.sender && record.end + 1 == added.start) {
			record.end = added.end;
			return;
		}
		if (record.sender == added.sender && added.end + 1 == record.start) {
			record.start = added.start;
			return;
		}
	}
	records.push_back(added);
	LOG_DEBUG(LogCategory::PartFile,
	    CFormat("CorruptionBlackBox(%s): transferred: new record for part %d (%d - %d, %s)") % m_number %
	        part % added.start % added.end % added.sender.GetHashCodeText());
}

/// Cuts these bytes out of all records, and returns what was cut.
CCorruptionBlackBox::Records CCorruptionBlackBox::TakeOut(uint16_t part, uint32_t start, uint32_t end)
{
	Records cut;
	const auto found = m_records.find(part);
	if (found == m_records.end()) {
		return cut;
	}
	Records& records = found->second;
	for (auto record = records.begin(); record != records.end();) {
		const Record old = *record;
		if (old.end < start || old.start > end) {
			++record;
			continue;
		}
		cut.push_back({std::max(old.start, start), std::min(old.end, end), old.sender});
		record = records.erase(record);
		if (old.start < start) {
			records.insert(record, {old.start, start - 1, old.sender});
		}
		if (old.end > end) {
			records.insert(record, {end + 1, old.end, old.sender});
		}
	}
	if (records.empty()) {
		m_records.erase(found);
	}
	return cut;
}

void CCorruptionBlackBox::OnWrongPart(const ByteRange& part, std::vector<CAICHHash> blocks)
{
	const auto number = static_cast<uint16_t>(part.start / PARTSIZE);
	m_wrongParts.emplace(
	    number, WrongPart{part.GetLength(), TakeOut(number, 0, PARTSIZE - 1), std::move(blocks)});
}

std::vector<CCorruptionBlackBox::Suspect> CCorruptionBlackBox::OnRightPart(
    const ByteRange& part, const std::vector<CAICHHash>& blocks)
{
	const auto number = static_cast<uint16_t>(part.start / PARTSIZE);
	for (const Record& record : TakeOut(number, 0, PARTSIZE - 1)) {
		m_goodBytes[record.sender] += record.end - record.start + 1;
	}
	std::set<CI2PAddress> senders;
	const auto [first, last] = m_wrongParts.equal_range(number);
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

/// Returns who has sent wrong blocks: only who sent all of one, as of several senders each may have sent good
/// bytes.
std::set<CI2PAddress> CCorruptionBlackBox::Judge(const WrongPart& wrong, const std::vector<CAICHHash>& right)
{
	std::set<CI2PAddress> liars;
	for (std::size_t block = 0; block < std::min(wrong.blocks.size(), right.size()); ++block) {
		const uint64_t start = block * ZQBLOCKSIZE;
		const uint64_t behind = std::min(start + ZQBLOCKSIZE, wrong.length);
		std::map<CI2PAddress, uint64_t> senders;
		for (const Record& record : wrong.records) {
			if (record.start < behind && record.end >= start) {
				senders[record.sender] +=
				    std::min(record.end + uint64_t{1}, behind) - std::max<uint64_t>(record.start, start);
			}
		}
		if (wrong.blocks[block] == right[block]) {
			for (const auto& [sender, bytes] : senders) {
				m_goodBytes[sender] += bytes;
			}
		} else if (senders.size() == 1 && senders.begin()->second == behind - start) {
			m_corruptBytes[senders.begin()->first] += ZQBLOCKSIZE;
			liars.insert(senders.begin()->first);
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

void CCorruptionBlackBox::Free()
{
	m_records.clear();
	m_wrongParts.clear();
	m_goodBytes.clear();
	m_corruptBytes.clear();
}
