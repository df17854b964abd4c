#pragma once

#include "libs/common/LoopTimer.h"

/// The log lines that strangers cause: a few a minute are written, of the others only their number.
class CStrangerLog {
public:
	void Add(const wxString& line);
	/// One of them has logged in: what was written of him until then counts no more.
	void OnLogin();

private:
	void SumUp();

	unsigned m_lines = 0; ///< in this minute
	CLoopTimer m_minute{[this] { SumUp(); }};
};
