#pragma once

#include "libs/common/LoopTimer.h"

/// The log lines that strangers cause: a few a minute are written, of the others only their number.
class CStrangerLog {
public:
	void Add(const wxString& line);

private:
	void SumUp();

	unsigned m_lines = 0; ///< in this minute
	CLoopTimer m_minute{[this] { SumUp(); }};
};
