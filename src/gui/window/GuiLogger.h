#pragma once

#include <functional>
#include <vector>

#include "app/Logger.h"

/// The window's log, which somebody shows.
class CGuiLogger : public CLogger {
public:
	using Viewer = std::function<void(const wxString& line)>;

	CGuiLogger() : CLogger(SPEAKER) {}

	/// From now on this one hears each line, after all that came before him.
	void SetViewer(Viewer viewer);
	/// The critical lines that nobody has seen yet, without their times.
	[[nodiscard]] wxString GetAlarms() const;

private:
	static constexpr const char* SPEAKER = " (remote-GUI)";

	void OnLineForView(const wxString& line) override;

	Viewer m_viewer;
	std::vector<wxString> m_unseen;
};
