#include "gui/mirror/DaemonLog.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "libs/common/StringFunctions.h"
#include "libs/ec/cpp/ECTag.h"

namespace {

/// A stranger's link may be a line of 60,000 characters, over which the toolkit thinks each time it shows
/// them.
constexpr std::size_t LONGEST_LINE = 2000;
/// Whoever adds some hundred links at once gets two lines for each, and may read why some were refused.
constexpr std::size_t REMEMBERED = 10 * CDaemonLog::PORTION;

/// Leaves what stands behind the latest lines that we know; or all, when the log has begun anew.
void LeaveOutKnown(std::vector<wxString>& lines, const std::deque<wxString>& known)
{
	for (std::size_t end = known.empty() ? 0 : lines.size(); end > 0; --end) {
		const std::size_t count = std::min(end, known.size());
		const auto first = lines.begin() + static_cast<std::ptrdiff_t>(end - count);
		if (std::equal(known.end() - static_cast<std::ptrdiff_t>(count), known.end(), first)) {
			lines.erase(lines.begin(), lines.begin() + static_cast<std::ptrdiff_t>(end));
			return;
		}
	}
}

} // namespace

std::vector<wxString> CDaemonLog::Take(const std::vector<CECTag>& lines)
{
	for (const CECTag& line : lines | std::views::take(PORTION)) {
		m_new.push_back(Shorten(line.GetStringData(), LONGEST_LINE));
	}
	if (m_isRepeated && lines.size() >= PORTION) {
		return {}; // the one that we know may still come
	}
	std::vector<wxString> news = std::exchange(m_new, {});
	if (std::exchange(m_isRepeated, false)) {
		LeaveOutKnown(news, m_recent);
	}
	m_recent.insert(m_recent.end(), news.begin(), news.end());
	while (m_recent.size() > REMEMBERED) {
		m_recent.pop_front();
	}
	return news;
}

void CDaemonLog::BeginAnew()
{
	m_isRepeated = true;
	m_new.clear();
}

bool CDaemonLog::HasAlarmBehind(const wxString& text) const
{
	const auto found = std::find_if(
	    m_recent.rbegin(), m_recent.rend(), [&](const wxString& line) { return line.Contains(text); });
	return std::any_of(found == m_recent.rend() ? m_recent.end() : found.base(), m_recent.end(),
	    [](const wxString& line) { return line.StartsWith("!"); });
}
