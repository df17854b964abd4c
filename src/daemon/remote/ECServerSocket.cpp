#include "daemon/remote/ECServerSocket.h"

#include <wx/intl.h>

#include "daemon/remote/RemoteCore.h"
#include "daemon/remote/RequestTable.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/RandomPool.h"

CECServerSocket::CECServerSocket(std::shared_ptr<RemoteConnections> connections)
    : CECVarkSocket(true), m_connections(std::move(connections)), m_login(GetRandomUint64()),
      m_loginTimer(*this)
{
	m_connections->sockets.push_back(this);
	m_loginTimer.StartOnce(static_cast<int>(m_connections->loginTime.count()));
}

CLogFileReader& CECServerSocket::GetLogReader()
{
	if (!m_logReader) {
		m_logReader.emplace(GetServices().core.GetLogfileName());
	}
	return *m_logReader;
}

void CECServerSocket::ResetLogReader()
{
	if (m_logReader) {
		m_logReader->Reset();
	}
}

std::optional<CECPacket> CECServerSocket::OnPacketReceived(const CECPacket& request, uint32_t /*frameLength*/)
{
	switch (m_login.GetState()) {
	case CECLogin::CONN_ESTABLISHED:
		return ProcessRequest2(request, *this);
	case CECLogin::CONN_FAILED:
		AddLogLine(_("Client sent packet after authentication failed."));
		CloseConnection();
		return std::nullopt;
	default:
		return Authenticate(request);
	}
}

CECPacket CECServerSocket::Authenticate(const CECPacket& request)
{
	CECPacket reply = m_login.Authenticate(request);
	AcceptFlags(m_login.GetAcceptedFlags());
	if (m_login.GetState() == CECLogin::CONN_FAILED) {
		wxIPV4address peer;
		GetPeer(peer);
		AddLogLine(CFormat(_("Unauthorized access attempt from %s. Connection closed.")) % peer.IPAddress());
	} else if (IsAuthorized()) {
		m_loginTimer.Stop();
	}
	return reply;
}

void CECServerSocket::OnLost()
{
	if (!m_killed) {
		AddLogLine(_("External connection closed."));
	}
	m_loginTimer.Stop();
	std::erase(m_connections->sockets, this);
	InternalDestroy();
}

void CECServerSocket::Kill()
{
	m_killed = true;
	CloseConnection();
}
