// The periodic work of the daemon.

#include "app/TickClock.h"
#include "daemon/core/TarvoApp.h"

void CtarvoApp::OnCoreTimer(CTimerEvent&)
{
	const std::chrono::milliseconds now(GetTickCount64() - m_startTime);
	CoreSeconds = static_cast<uint32_t>(now / std::chrono::seconds(1));
}
