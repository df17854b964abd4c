#pragma once

#include <deque>

#include <wx/panel.h>

#include "app/Observable.h"
#include "gui/mirror/MirrorChanges.h"
#include "gui/mirror/Statistics.h"

class CMirror;
class COScopeCtrl;

enum class GraphKind { Downloads, Uploads, Connections, KadNodes };

/// The averages of one value.
class CAverages {
public:
	void Add(double value);
	[[nodiscard]] double GetOfAll() const;
	/// @param count of the last values; at most MAX_COUNT
	/// @param later values that aren't meant
	[[nodiscard]] double GetOfLast(std::size_t count, std::size_t later = 0) const;

	static constexpr std::size_t MAX_COUNT = 6000; ///< 100 minutes, which the settings allow

private:
	double m_count = 0;
	std::deque<double> m_sums{0}; ///< of all values, and before each of the last ones
};

/// A graph of the daemon's history and the key to its colours. It shows a value, its average of the last
/// minutes and that of all time; or all connections and how many of them upload or download. It follows the
/// settings.
class CHistoryGraph : public wxPanel, private CObserver<MirrorChanges> {
public:
	CHistoryGraph(wxWindow* parent, CMirror& mirror, GraphKind kind);
	[[nodiscard]] bool AcceptsFocus() const override { return false; } ///< keys do nothing here

private:
	using Sample = std::vector<double>; ///< a value for each curve

	void ReceiveNotification(CObservable<MirrorChanges>* subject, const MirrorChanges& changes) override;
	void ShowNewPoints();
	void ShowSettings();
	void FitScale();
	void Redraw();

	void ShowAverages();
	[[nodiscard]] Sample Measure(const StatisticsHistory::Point& point, std::chrono::seconds age);
	/// Values in the time that the user has chosen for the average.
	[[nodiscard]] std::size_t GetAverageCount() const;
	[[nodiscard]] double GetUsualUpper() const; ///< by the settings

	CMirror& m_mirror;
	GraphKind m_kind;
	COScopeCtrl* m_graph; ///< the toolkit's
	uint64_t m_shown = 0; ///< points of the history
	std::chrono::seconds m_step{};
	CAverages m_averages;
	std::vector<Sample> m_samples; ///< the oldest first; for another size or range
	unsigned m_connectionsScale = 1;
};
