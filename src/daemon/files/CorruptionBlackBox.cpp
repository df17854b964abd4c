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

void CCorruptionBlackBox::VerifiedData(bool isGood, uint16_t part, uint32_t start, uint32_t end)
{
	wxCHECK_RET(start <= end, "no such bytes");
	for (const Record& record : TakeOut(part, start, end)) {
		const uint64_t length = record.end - record.start + 1;
		if (isGood) {
			m_goodBytes[record.sender] += length;
		} else {
			m_corruptBytes[record.sender] += std::max(length, ZQBLOCKSIZE);
		}
	}
}

std::vector<CCorruptionBlackBox::Suspect> CCorruptionBlackBox::EvaluateData() const
{
	std::vector<Suspect> suspects;
	for (const auto& [sender, corruptBytes] : m_corruptBytes) {
		const auto good = m_goodBytes.find(sender);
		const uint64_t checkedBytes = corruptBytes + (good == m_goodBytes.end() ? 0 : good->second);
		const bool isGuilty = corruptBytes * 100 / checkedBytes > MAX_CORRUPT_PERCENT;
		suspects.push_back({sender, corruptBytes, checkedBytes, isGuilty});
	}
	return suspects;
}

void CCorruptionBlackBox::Free()
{
	m_records.clear();
	m_goodBytes.clear();
	m_corruptBytes.clear();
}
