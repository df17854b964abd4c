/*
 * Writes the values of each kind of statistics line into the tag that
 * CStatTreeItemBase::CreateECTag has begun. Some lines hold their own numbers, others keep
 * references to lines that must outlive them and read those when they are sent. A value carries
 * its type in a tag inside it, and a value shown in brackets is nested in the first one in the
 * same way.
 */
#include "daemon/statistics/StatTreeItems.h"

#include <algorithm>

#include <wx/datetime.h>
#include <wx/debug.h>
#include <wx/intl.h>

#include "libs/common/Format.h"

using std::chrono::milliseconds;

namespace {

CECTag PlainValue(uint64_t number)
{
	return {EC_TAG_STAT_NODE_VALUE, number};
}

template <typename Value>
CECTag TypedValue(const Value& value, ECStatValueType type)
{
	CECTag tag(EC_TAG_STAT_NODE_VALUE, value);
	tag.AddTag(CECTag(EC_TAG_STAT_VALUE_TYPE, static_cast<uint8_t>(type)));
	return tag;
}

/// The second value stands in brackets behind the first.
CECTag WithSecondValue(CECTag first, CECTag second)
{
	first.AddTag(std::move(second));
	return first;
}

// The smaller side becomes 1: 300 and 100 give "3.00 : 1", 100 and 300 give "1 : 3.00". Equal
// sides give "1 : 1.00".
wxString RatioText(double uploaded, double downloaded)
{
	return uploaded > downloaded ? CFormat("%.2f : 1") % (uploaded / downloaded)
	                             : CFormat("1 : %.2f") % (downloaded / uploaded);
}

} // namespace

void CStatTreeItemCounter::Subtract(uint64_t amount)
{
	// The count is unsigned and would wrap to a huge number. A failed check leaves it as it was.
	wxCHECK_RET(amount <= m_count, "more is taken away than was counted");
	m_count -= amount;
}

void CStatTreeItemCounter::AddECValues(CECTag& tag, milliseconds) const
{
	CECTag value = TypedValue(m_count, m_type);
	// With skipOneLevel this is the grandparent's count. A count of 25 in a whole of 200 gives
	// 12.5; with a whole of 0 the percentage is left out.
	const uint64_t whole = GetParent() != nullptr ? GetParent()->GetCount() : 0;
	if (HasFlag(PERCENTAGE) && whole != 0) {
		const double percentage = static_cast<double>(m_count) / static_cast<double>(whole) * 100;
		value = WithSecondValue(std::move(value), TypedValue(percentage, ECStatValueType::Fraction));
	}
	tag.AddTag(std::move(value));
}

void CStatTreeItemUlDlCounter::AddECValues(CECTag& tag, milliseconds) const
{
	tag.AddTag(WithSecondValue(TypedValue(GetCount(), ECStatValueType::ByteCount),
	    TypedValue(GetAllTime(), ECStatValueType::ByteCount)));
}

void CStatTreeItemReconnects::AddECValues(CECTag& tag, milliseconds) const
{
	// Three connections are two reconnects. Zero needs its own case, as the unsigned count would
	// wrap.
	tag.AddTag(PlainValue(GetCount() == 0 ? 0 : GetCount() - 1));
}

void CStatTreeItemCounterMax::Set(uint64_t count)
{
	m_count = count;
	m_max = std::max(m_max, count);
}

void CStatTreeItemCounterMax::AddECValues(CECTag& tag, milliseconds) const
{
	// Sends the present count only; the highest one is shown by a CStatTreeItemPeakConnections
	// that refers to this line.
	tag.AddTag(PlainValue(m_count));
}

void CStatTreeItemPeakConnections::AddECValues(CECTag& tag, milliseconds) const
{
	tag.AddTag(PlainValue(m_connections.GetMax()));
}

void CStatTreeItemPackets::AddPacket(uint32_t bytes)
{
	++m_traffic.packets;
	m_traffic.bytes += bytes;
}

void CStatTreeItemPackets::AddECValues(CECTag& tag, milliseconds) const
{
	const Traffic traffic = GetTraffic();
	tag.AddTag(WithSecondValue(TypedValue(traffic.bytes, ECStatValueType::ByteCount),
	    TypedValue(traffic.packets, ECStatValueType::ShortNumber)));
}

CStatTreeItemPackets::Traffic CStatTreeItemPacketTotals::GetTraffic() const
{
	// Adds up in a copy, so that the line's own packets aren't counted again the next time. From
	// the others it takes only what they counted themselves, not what they may include.
	Traffic sum = m_traffic;
	for (const CStatTreeItemPackets* other : m_others) {
		sum.packets += other->m_traffic.packets;
		sum.bytes += other->m_traffic.bytes;
	}
	return sum;
}

uint32_t CStatTreeItemTimer::GetSeconds(milliseconds now) const
{
	// Part of a second is cut off: 1,999 ms give 1.
	return m_start ? static_cast<uint32_t>((now - *m_start) / std::chrono::seconds(1)) : 0;
}

void CStatTreeItemTimer::AddECValues(CECTag& tag, milliseconds now) const
{
	tag.AddTag(TypedValue(GetSeconds(now), ECStatValueType::Duration));
}

void CStatTreeItemAverage::AddECValues(CECTag& tag, milliseconds) const
{
	// The divisor can't be 0 here, because IsVisible hides the line then and CreateECTag asks that
	// first. Whole numbers are divided, so 7 by 2 gives 3.
	tag.AddTag(TypedValue(m_dividend.GetCount() / m_divisor.GetCount(), m_type));
}

void CStatTreeItemAverageSpeed::AddECValues(CECTag& tag, milliseconds now) const
{
	const uint32_t seconds = m_timer.GetSeconds(now);
	// In the first second, or with a stopped timer, there is no time to divide by. Later, 3,000
	// bytes in 2 seconds give 1,500.
	tag.AddTag(TypedValue(seconds == 0 ? 0 : m_bytes.GetCount() / seconds, ECStatValueType::Speed));
}

void CStatTreeItemRateCounter::AddECValues(CECTag& tag, milliseconds) const
{
	tag.AddTag(TypedValue(static_cast<uint64_t>(GetMaxRate()), ECStatValueType::Speed));
}

void CStatTreeItemRatio::AddECValues(CECTag& tag, milliseconds) const
{
	wxString text = _("Not available");
	// Both directions need bytes in this run, else one of the divisions would be by 0. Until then
	// the ratio of all times isn't shown either.
	if (m_uploaded.GetCount() > 0 && m_downloaded.GetCount() > 0) {
		const auto ratio = [](uint64_t up, uint64_t down) {
			return RatioText(static_cast<double>(up), static_cast<double>(down));
		};
		text = ratio(m_uploaded.GetCount(), m_downloaded.GetCount()) + " (" +
		       ratio(m_uploaded.GetAllTime(), m_downloaded.GetAllTime()) + ")";
	}
	tag.AddTag(TypedValue(text, ECStatValueType::Text));
}

void CStatTreeItemTotalClients::AddECValues(CECTag& tag, milliseconds) const
{
	// Two values side by side, the sum first. They aren't nested, so their order tells them apart.
	tag.AddTag(PlainValue(m_known.GetCount() + m_unknown.GetCount()));
	tag.AddTag(PlainValue(m_known.GetCount()));
}

void CStatTreeItemMaxConnLimitReached::Count(std::time_t when)
{
	++m_count;
	m_last = when;
}

void CStatTreeItemMaxConnLimitReached::AddECValues(CECTag& tag, milliseconds) const
{
	const wxDateTime last(m_last);
	// Before the first event m_last is 0 and stands for no real time, hence the word instead of a
	// date.
	const wxString text =
	    m_count == 0 ? _("Never")
	                 : CFormat("%i : %s %s") % m_count % last.Format("%Y-%m-%d") % last.Format("%H:%M:%S");
	tag.AddTag(TypedValue(text, ECStatValueType::Text));
}

void CStatTreeItemSimple::AddECValues(CECTag& tag, milliseconds) const
{
	if (const uint64_t* number = std::get_if<uint64_t>(&m_value)) {
		tag.AddTag(PlainValue(*number));
	} else {
		// The variant has just two types, so what isn't a whole number is a double.
		tag.AddTag(TypedValue(std::get<double>(m_value), ECStatValueType::Fraction));
	}
}
