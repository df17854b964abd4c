#include "daemon/core/TarvoApp.h"

#include <utility>

#include <wx/config.h>

#include "daemon/core/LogAccess.h"
#include "daemon/core/Networks.h"
#include "daemon/files/AICHStore.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/net/Network.h"
#include "daemon/remote/ExternalConn.h"
#include "daemon/statistics/Statistics.h"
#include "kademlia/kademlia/Kademlia.h"
#include "libs/common/Format.h"

CtarvoApp::CtarvoApp(CommandLine commandLine)
    : CtarvoAppCommon(DAEMON_NAMES, std::move(commandLine))
{
}

CtarvoApp::~CtarvoApp()
{
	delete wxConfigBase::Set(nullptr); // still there when the start has failed
}

CRemoteCore::I2PState CtarvoApp::GetI2PState() const
{
	const I2PEndpoints& endpoints = m_network->endpoints;
	I2PState state;
	state.connecting = endpoints.m_networkConnecting;
	state.ready = endpoints.m_networkReady;
	if (state.ready) {
		state.tcpDest = m_network->own.streamDest;
		state.udpDest = m_network->own.datagramDest;
	}
	return state;
}

wxString CtarvoApp::GetLog(std::size_t maxBytes) const
{
	return ReadLogTail(m_configDir + DAEMON_NAMES.logFile, maxBytes);
}

void CtarvoApp::ResetLog()
{
	m_logger.CloseLogfile();
	if (m_logger.OpenLogfile(m_configDir + DAEMON_NAMES.logFile)) {
		AddLogLine(_("Log has been reset"));
		ECServerHandler->ResetLogReaders();
	}
}

void CtarvoApp::AddServerMessageLine(const wxString& message)
{
	m_serverMessages.AddLine(message);
}
