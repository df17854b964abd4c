#include "daemon/core/TarvoApp.h"

#include <utility>

#include <wx/config.h>

#include "app/TickClock.h"

CtarvoApp::CtarvoApp(CommandLine commandLine) : m_commandLine(std::move(commandLine))
{
	SetAppName("Orvex");
}

CtarvoApp::~CtarvoApp()
{
	delete wxConfigBase::Set(nullptr); // still there when the start has failed
}
