#include "daemon/core/TarvoApp.h"

#include <utility>

#include <wx/config.h>

#include "daemon/core/LogAccess.h"
#include "daemon/core/Networks.h"
#include "daemon/net/Network.h"
#include "daemon/remote/ExternalConn.h"
#include "daemon/servers/Servers.h"
#include "daemon/statistics/Statistics.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "kademlia/kademlia/Kademlia.h"
#include "libs/common/Format.h"

CtarvoApp::CtarvoApp(CommandLine commandLine) : CtarvoAppCommon(DAEMON_NAMES, std::move(commandLine)) {}

CtarvoApp::~CtarvoApp()
{
	delete wxConfigBase::Set(nullptr); // still there when the start has failed
}

/// The loop ends when nothing is left to do.
void CtarvoApp::ExitMainLoop()
{
	if (m_network) {
		m_network->isEnding = true;
	}
	wxAppConsole::ExitMainLoop();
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

void CtarvoApp::StartKad()
{
	m_networks->StartKad();
}

void CtarvoApp::StopKad()
{
	m_networks->StopKad();
}

void CtarvoApp::BootstrapKad(const CI2PAddress& contact)
{
	m_networks->BootstrapKad(contact);
	ConnectI2P(); // the user may have left it
}

void CtarvoApp::UpdateNodesDat(const wxString& url)
{
	m_networks->UpdateNodesDat(url);
}

wxString CtarvoApp::GetLog(std::size_t maxBytes) const
{
	return ReadLogTail(m_configDir + DAEMON_NAMES.logFile, maxBytes);
}

/// Also the log of the last run goes: it names what was downloaded then.
void CtarvoApp::ResetLog()
{
	const wxString path = m_configDir + DAEMON_NAMES.logFile;
	m_logger.CloseLogfile(); // its last lines may begin a new file
	if (const CPath earlier = CPath(path).AppendExt("bak"); earlier.FileExists()) {
		CPath::RemoveFile(earlier);
	}
	if (m_logger.OpenLogfile(path)) {
		AddLogLine(_("Log has been reset"));
		ECServerHandler->ResetLogReaders();
	}
}

wxString CtarvoApp::GetServerLog() const
{
	return m_servers->messages.GetText();
}

void CtarvoApp::ResetServerLog()
{
	m_servers->messages.Clear();
}

std::vector<wxString> CtarvoApp::ConnectNetworks()
{
	std::vector<wxString> done = m_networks->Connect();
	if (!done.empty()) {
		ConnectI2P(); // the user may have left it
	}
	return done;
}

std::vector<wxString> CtarvoApp::DisconnectNetworks()
{
	return m_networks->Disconnect();
}

void CtarvoApp::OnCategoryRemoved(uint8_t category)
{
	m_transfers->downloadqueue->OnCategoryRemoved(category);
}
