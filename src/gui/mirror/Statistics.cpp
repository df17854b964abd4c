#include "gui/mirror/Statistics.h"

#include <algorithm>
#include <cmath>

#include <wx/intl.h>

#include "gui/mirror/Mirror.h"
#include "gui/mirror/StatTreeText.h"
#include "libs/common/ByteOrder.h"
#include "prefs/Preferences.h"

namespace {

/// Many times as many as there are. The toolkit needs a quarter of a second for a million letters.
constexpr std::size_t MAX_TREE_LINES = 5'000;

/// Null for what nobody looks at.
uint64_t* FindValue(StatisticsValues& values, uint16_t name)
{
	switch (name) {
	case EC_TAG_STATS_UL_SPEED:
		return &values.uploadRate;
	case EC_TAG_STATS_DL_SPEED:
		return &values.downloadRate;
	case EC_TAG_STATS_UP_OVERHEAD:
		return &values.upOverheadRate;
	case EC_TAG_STATS_DOWN_OVERHEAD:
		return &values.downOverheadRate;
	case EC_TAG_STATS_UL_QUEUE_LEN:
		return &values.waitingUserCount;
	case EC_TAG_STATS_TOTAL_SENT_BYTES:
		return &values.totalSentBytes;
	case EC_TAG_STATS_TOTAL_RECEIVED_BYTES:
		return &values.totalReceivedBytes;
	case EC_TAG_STATS_SHARED_FILE_COUNT:
		return &values.sharedFileCount;
	case EC_TAG_STATS_ED2K_USERS:
		return &values.ed2kUsers;
	case EC_TAG_STATS_ED2K_FILES:
		return &values.ed2kFiles;
	case EC_TAG_STATS_KAD_USERS:
		return &values.kadUsers;
	case EC_TAG_STATS_KAD_FILES:
		return &values.kadFiles;
	case EC_TAG_STATS_KAD_INDEXED_SOURCES:
		return &values.kadIndexedSources;
	case EC_TAG_STATS_KAD_INDEXED_KEYWORDS:
		return &values.kadIndexedKeywords;
	case EC_TAG_STATS_KAD_INDEXED_NOTES:
		return &values.kadIndexedNotes;
	case EC_TAG_STATS_KAD_INDEXED_LOAD:
		return &values.kadIndexedLoad;
	default:
		return nullptr;
	}
}

/// @param room for so many lines below it
CStatTreeItemBase ReadItem(const CECTag& tag, std::size_t& room)
{
	CStatTreeItemBase item{.label = GetDisplayString(tag),
	    .id = tag.AssignIfExist<uint32_t>(EC_TAG_STATTREE_NODE_ID),
	    .children = {}};
	for (const CECTag& child : tag.GetChildren()) {
		if (child.GetTagName() == EC_TAG_STATTREE_NODE && room > 0) {
			--room;
			item.children.push_back(ReadItem(child, room));
		}
	}
	return item;
}

/// Four numbers make a point.
std::vector<StatisticsHistory::Point> ReadPoints(std::span<const uint8_t> data)
{
	constexpr std::size_t NUMBER = 4;
	std::vector<StatisticsHistory::Point> points;
	const auto read = [&] {
		const auto number = static_cast<uint32_t>(LoadBigEndian(data.first(NUMBER)));
		data = data.subspan(NUMBER);
		return number;
	};
	while (data.size() >= 4 * NUMBER) {
		StatisticsHistory::Point& point = points.emplace_back();
		point.downloadRate = read();
		point.uploadRate = read();
		point.connections = read();
		point.kadNodes = read();
	}
	return points;
}

} // namespace

CStatistics::CStatistics(CMirror& mirror) : m_mirror(mirror)
{
	m_tree.label = _("Statistics");
}

std::chrono::seconds CStatistics::GetUptime() const
{
	return std::chrono::duration_cast<std::chrono::seconds>(std::chrono::steady_clock::now() - m_start);
}

void CStatistics::RequestTree()
{
	CECPacket request(EC_OP_GET_STATSTREE);
	if (CPreferences::MaxClientVersions != 0) {
		request.AddTag(
		    CECTag(EC_TAG_STATTREE_CAPPING, static_cast<uint8_t>(CPreferences::MaxClientVersions)));
	}
	m_mirror.Ask(request, [this](const CECPacket& answer) {
		if (const CECTag* const root = answer.GetTagByName(EC_TAG_STATTREE_NODE)) {
			std::size_t room = MAX_TREE_LINES;
			m_tree = ReadItem(*root, room);
			m_mirror.Tell({.statisticsTree = true});
		}
	});
}

void CStatistics::RequestHistory(std::chrono::seconds step)
{
	if (m_isHistoryDue) {
		return;
	}
	if (step != m_history.step) {
		m_history = {.points = {}, .step = step};
		m_lastPoint = 0;
	}
	CECPacket request(EC_OP_GET_STATSGRAPHS);
	request.AddTag(CECTag(EC_TAG_STATSGRAPH_POINTS, StatisticsHistory::MAX_POINTS));
	request.AddTag(CECTag(EC_TAG_STATSGRAPH_STEP, static_cast<uint16_t>(step.count())));
	request.AddTag(CECTag(EC_TAG_STATSGRAPH_LAST, m_lastPoint, 17)); // all digits, else a point comes twice
	m_isHistoryDue = true;
	m_mirror.Ask(
	    request,
	    [this](const CECPacket& answer) {
		    m_isHistoryDue = false;
		    OnHistory(answer);
	    },
	    [this](const wxString& /*reason*/) { m_isHistoryDue = false; }); // there is no new point yet
}

/// The daemon goes back from its newest point, step by step, until it meets our last one. So it tells at
/// least one that we have, and as its newest is rarely a whole number of steps away, sometimes another too
/// many.
void CStatistics::OnHistory(const CECPacket& answer)
{
	const CECTag& data = answer.GetTagByNameSafe(EC_TAG_STATSGRAPH_DATA);
	const std::vector<StatisticsHistory::Point> points = ReadPoints(data.GetTagData());
	const auto step = static_cast<double>(m_history.step.count());
	const double stepCount =
	    std::round((answer.AssignIfExist<double>(EC_TAG_STATSGRAPH_LAST) - m_lastPoint) / step);
	if (!(stepCount >= 1)) { // nor what is no number
		return;
	}
	m_lastPoint += stepCount * step;
	const auto count = static_cast<std::ptrdiff_t>(std::min(stepCount, static_cast<double>(points.size())));
	m_history.total += static_cast<uint64_t>(count);
	m_history.points.insert(m_history.points.end(), points.end() - count, points.end());
	while (m_history.points.size() > StatisticsHistory::MAX_POINTS) {
		m_history.points.pop_front();
	}
	m_mirror.Tell({.history = true});
}

void CStatistics::TakeValues(const CECTag& answer)
{
	m_values = {};
	for (const CECTag& tag : answer.GetChildren()) {
		if (uint64_t* const value = FindValue(m_values, tag.GetTagName())) {
			*value = tag.GetInt();
		}
	}
}
