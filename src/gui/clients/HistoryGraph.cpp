/*
 * Turns the daemon's statistics history into samples for three curves and keeps them in m_samples,
 * so that the graph can be drawn again for another size, scale or setting. A notification leads to
 * ShowNewPoints, which measures only the points not yet taken, to ShowSettings, which applies
 * colours, interval and averages, or to both. Each of them calls FitScale, which redraws when the
 * scale has changed. CAverages keeps running sums, so an average over the last values takes one
 * subtraction.
 */
#include "gui/clients/HistoryGraph.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include <wx/intl.h>

#include "gui/clients/SpeedText.h"
#include "gui/layout/Layout.h"
#include "gui/mirror/Mirror.h"
#include "gui/mirror/WindowSettings.h"
#include "gui/widgets/ColorFrameCtrl.h"
#include "gui/widgets/DesktopLook.h"
#include "gui/widgets/OScopeCtrl.h"
#include "libs/common/Format.h"
#include "prefs/Preferences.h"

namespace {

constexpr wxWindowID IDW_CONNECTIONS_BOX = 10092;
constexpr wxWindowID IDW_CONNECTIONS_TEXT = 10093;

struct Curve {
	wxWindowID box; ///< in its colour
	const char* text;
	std::size_t colour; ///< of the settings
};

struct Look {
	const char* name;
	const char* units;
	int decimals;
	std::array<Curve, 3> curves;
};

// The looks stand in the order of GraphKind, and the curves of each in the order of the values
// that Measure returns. Changing one order means changing the other.
const Look& GetLook(GraphKind kind)
{
	static constexpr const char* CURRENT = wxTRANSLATE("Current");
	static constexpr const char* RUNNING = wxTRANSLATE("Running average");
	static constexpr const char* SESSION = wxTRANSLATE("Session average");
	static constexpr std::array<Look, 4> LOOKS{{
	    {"dloadScope", wxTRANSLATE("kB/s"), 1,
	        {{{10085, SESSION, 4}, {10084, RUNNING, 3}, {10083, CURRENT, 2}}}},
	    {"uloadScope", wxTRANSLATE("kB/s"), 1,
	        {{{10089, SESSION, 7}, {10088, RUNNING, 6}, {10087, CURRENT, 5}}}},
	    {"otherScope", "", 0,
	        {{{10094, wxTRANSLATE("Active uploads"), 10},
	            {IDW_CONNECTIONS_BOX, wxTRANSLATE("Active connections (1:1)"), 8},
	            {10091, wxTRANSLATE("Active downloads"), 9}}}},
	    {"kadScope", "Nodes", 0, {{{10085, SESSION, 14}, {10084, RUNNING, 13}, {10083, CURRENT, 12}}}},
	}};
	return LOOKS.at(static_cast<std::size_t>(kind));
}

wxColour GetColour(std::size_t index)
{
	return wxColour(static_cast<unsigned long>(WindowSettings::StatColors.at(index)));
}

/// To 1, 2 or 5 with zeros: the scale shall not change with each value.
double RoundUp(double value)
{
	// For 37 the unit is 10 and the steps are 10, 20 and 50, so the result is 50; 70 is beyond
	// them and gives 100. The value must be above 0 because of the logarithm.
	const double unit = std::pow(10, std::floor(std::log10(value)));
	for (const double step : {1.0, 2.0, 5.0}) {
		if (value <= step * unit) {
			return step * unit;
		}
	}
	return 10 * unit;
}

layout::CPiece MakeKey(const Curve& curve)
{
	using namespace layout;
	const auto makeBox = [id = curve.box](
	                         wxWindow* parent) { return new CColorFrameCtrl(parent, id, 20, 14); };
	return Side({Own(makeBox), Text(wxGetTranslation(curve.text),
	                               curve.box == IDW_CONNECTIONS_BOX ? IDW_CONNECTIONS_TEXT : wxID_ANY)});
}

} // namespace

void CAverages::Add(double value)
{
	// Each entry is the sum up to its value, after a leading 0: the values 3, 5 and 4 give 0, 3,
	// 8, 12.
	m_sums.push_back(m_sums.back() + value);
	++m_count;
	// One sum more than values is kept, since an average needs the sum before its first value. The
	// last sum and m_count still cover dropped values, so GetOfAll stays right.
	if (m_sums.size() > MAX_COUNT + 1) {
		m_sums.pop_front();
	}
}

double CAverages::GetOfAll() const
{
	return m_count == 0 ? 0 : m_sums.back() / m_count;
}

double CAverages::GetOfLast(std::size_t count, std::size_t later) const
{
	// With the sums 0, 3, 8, 12, a count of 2 and later 1, end is 2 and the result (8 - 0) / 2 =
	// 4, the mean of 3 and 5. The limits keep both indexes inside the deque when fewer values are
	// known.
	const std::size_t end = m_sums.size() - 1 - std::min(later, m_sums.size() - 1);
	const std::size_t known = std::min(std::max<std::size_t>(count, 1), end);
	return known == 0 ? 0 : (m_sums[end] - m_sums[end - known]) / static_cast<double>(known);
}

CHistoryGraph::CHistoryGraph(wxWindow* parent, CMirror& mirror, GraphKind kind)
    : wxPanel(parent), m_mirror(mirror), m_kind(kind)
{
	using namespace layout;
	const Look& look = GetLook(kind);
	const auto makeGraph = [&](wxWindow* page) {
		return m_graph = new COScopeCtrl(page, look.curves.size(), look.decimals);
	};
	FillPart(this)({
	    Own(makeGraph).Named(look.name).Least(160, 80).Grow(),
	    {MakeKey(look.curves[2]), MakeKey(look.curves[1])},
	    MakeKey(look.curves[0]),
	});
	SetCanFocus(AcceptsFocus()); // the toolkit has asked before there was this one
	m_graph->SetYUnits(wxGetTranslation(look.units));
	AdaptToSize(*m_graph, [this] {
		FitScale(); // other points have room now
		Redraw();
	});
	ShowSettings();
	ShowNewPoints();
	mirror.AddObserver(this);
}

void CHistoryGraph::ReceiveNotification(CObservable<MirrorChanges>* /*subject*/, const MirrorChanges& changes)
{
	if (changes.settings) {
		ShowSettings();
	}
	if (changes.history) {
		ShowNewPoints();
	}
}

void CHistoryGraph::ShowNewPoints()
{
	const StatisticsHistory& history = m_mirror.statistics.GetHistory();
	// Another step or a smaller total is taken as a new history: old samples and sums don't fit
	// it, so everything starts from zero.
	if (history.step != m_step || history.total < m_shown) {
		m_step = history.step;
		m_shown = 0;
		m_averages = {};
		m_samples.clear();
		m_graph->Empty();
	}
	// With a total of 130, 100 of them shown and 20 points in the history, only 20 are taken; the
	// other 10 are no longer there.
	const std::size_t count =
	    std::min<std::size_t>(static_cast<std::size_t>(history.total - m_shown), history.points.size());
	m_shown = history.total;
	for (std::size_t i = history.points.size() - count; i < history.points.size(); ++i) {
		// The newest point has age 0; with three points and a step of 2 seconds, the first is 4
		// seconds old.
		const auto later = static_cast<int64_t>(history.points.size() - 1 - i);
		m_samples.push_back(Measure(history.points[i], later * m_step));
	}
	if (m_samples.size() > StatisticsHistory::MAX_POINTS) {
		m_samples.erase(m_samples.begin(), m_samples.end() - StatisticsHistory::MAX_POINTS);
	}
	m_graph->AppendPoints(std::span(m_samples).last(count));
	FitScale();
}

CHistoryGraph::Sample CHistoryGraph::Measure(const StatisticsHistory::Point& point, std::chrono::seconds age)
{
	if (m_kind == GraphKind::Connections) {
		constexpr std::chrono::seconds RECENT{5}; // an answer may bring several points
		const double connections = point.connections;
		if (age > RECENT) { // the history doesn't have the other two, so they are known from now on only
			constexpr double UNKNOWN = std::numeric_limits<double>::quiet_NaN();
			return {UNKNOWN, connections, UNKNOWN};
		}
		double uploads = 0;
		double downloads = 0;
		for (const CUpDownClient& client : m_mirror.clientlist.GetAll()) {
			uploads += client.uploadState == US_UPLOADING ? 1 : 0;
			downloads += client.downloadState == DS_DOWNLOADING ? 1 : 0;
		}
		return {uploads, connections, downloads};
	}
	const double value = m_kind == GraphKind::Downloads ? Kilobytes(point.downloadRate)
	                     : m_kind == GraphKind::Uploads ? Kilobytes(point.uploadRate)
	                                                    : point.kadNodes;
	// Added first, so that both averages include it. Each point must therefore be measured once,
	// and in order of time.
	m_averages.Add(value);
	return {m_averages.GetOfAll(), m_averages.GetOfLast(GetAverageCount()), value};
}

std::size_t CHistoryGraph::GetAverageCount() const
{
	const auto step = static_cast<std::size_t>(std::max<int64_t>(m_step.count(), 1));
	// 5 minutes at a step of 2 seconds make 150 values. A step of 0 counts as 1, which keeps the
	// division valid.
	return CPreferences::StatsAverageMinutes * 60 / step;
}

/// The whole curve follows the setting, not only what comes from now on.
void CHistoryGraph::ShowAverages()
{
	if (m_kind == GraphKind::Connections) {
		return;
	}
	std::size_t later = m_samples.size();
	for (Sample& sample : m_samples) {
		// The oldest of 100 samples has 99 later ones and the newest 0, so each average ends at
		// its own sample. The other two curves don't depend on the setting and stay.
		sample[1] = m_averages.GetOfLast(GetAverageCount(), --later);
	}
}

void CHistoryGraph::ShowSettings()
{
	m_graph->SetBackgroundColour(GetColour(0));
	m_graph->SetGridColour(GetColour(1));
	const Look& look = GetLook(m_kind);
	for (std::size_t i = 0; i < look.curves.size(); ++i) {
		const wxColour colour = GetColour(look.curves[i].colour);
		m_graph->SetPlotColour(colour, i);
		static_cast<CColorFrameCtrl*>(FindWindow(look.curves[i].box))->SetBackgroundBrushColour(colour);
	}
	if (CPreferences::StatGraphsInterval == 0) {
		m_graph->Stop();
	} else {
		m_graph->Reset(CPreferences::StatGraphsInterval);
	}
	ShowAverages();
	FitScale();
	Redraw();
}

/// The scale is the one of the settings, until what is shown goes beyond it. There are many more connections
/// than transfers, so their curve has one of its own.
void CHistoryGraph::FitScale()
{
	// Only samples that the graph has room for count, so the scale can fall again once a peak has
	// moved out.
	const auto shown = std::span(m_samples).last(std::min(m_samples.size(), m_graph->GetRoom()));
	const auto getPeak = [shown](std::size_t curve) {
		double peak = 0;
		for (const Sample& sample : shown) {
			peak = sample[curve] > peak ? sample[curve] : peak; // not std::max: some are unknown
		}
		return peak;
	};
	const bool isConnections = m_kind == GraphKind::Connections;
	const double peak = std::max({getPeak(0), getPeak(2), isConnections ? 0 : getPeak(1)});
	const double usual = GetUsualUpper();
	const double upper = peak > usual ? RoundUp(peak) : usual;
	// With an upper end of 10 and a peak of 95 connections the scale is 10: their curve gets a
	// range up to 100, and the key says 1:10.
	const auto scale =
	    isConnections ? static_cast<unsigned>(std::ceil(std::max(getPeak(1), 1.0) / upper)) : 1;
	// New points come here each time, and this exit spares them a full redraw while the scale
	// holds.
	if (upper == m_graph->GetUpper(0) && scale == m_connectionsScale) {
		return;
	}
	m_connectionsScale = scale;
	m_graph->SetRanges(0, upper);
	if (isConnections) {
		m_graph->SetRange(0, scale * upper, 1);
		layout::ShowText(*this, IDW_CONNECTIONS_TEXT, CFormat(_("Active connections (1:%u)")) % scale);
	}
	Redraw();
}

void CHistoryGraph::Redraw()
{
	m_graph->Empty();
	m_graph->AppendPoints(m_samples);
}

double CHistoryGraph::GetUsualUpper() const
{
	constexpr double HEADROOM = 4;
	switch (m_kind) {
	case GraphKind::Downloads:
		return CPreferences::DownloadCapacity + HEADROOM;
	case GraphKind::Uploads:
		return CPreferences::UploadCapacity + HEADROOM;
	default:
		return std::max<double>(CPreferences::VariousStatisticsMaxValue, 1);
	}
}
