/*
 * Compares each tick with the time at which each job was last due.
 */
#include "daemon/core/CoreSchedule.h"

#include <algorithm>

using namespace std::chrono_literals;
using std::chrono::milliseconds;

namespace {

bool IsDue(milliseconds& last, milliseconds now, milliseconds interval)
{
	if (now - last < interval) {
		return false;
	}
	last = now;
	return true;
}

} // namespace

CCoreSchedule::DueWork CCoreSchedule::Tick(milliseconds now, std::chrono::seconds onlineSignatureInterval)
{
	DueWork due;
	if (now - m_history > 1s) {
		// Steps by one second instead of jumping to now: with the mark 3.5 s behind, three quick
		// ticks in a row give a sample each.
		m_history = std::max(m_history + 1s, now - 1min); // what the machine has slept isn't made up for
		due.historySample = true;
	}
	due.idleConnections = IsDue(m_idleConnections, now, 5s);
	due.statisticsFile = IsDue(m_statisticsFile, now, 1min);
	due.unsavedChanges = IsDue(m_unsavedChanges, now, 1min);
	due.onlineSignature = IsDue(m_onlineSignature, now, onlineSignatureInterval);
	due.knownFiles = IsDue(m_knownFiles, now, 30min);
	return due;
}
