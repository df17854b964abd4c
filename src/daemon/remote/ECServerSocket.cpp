#include "daemon/remote/ECServerSocket.h"

#include <algorithm>

#include <wx/intl.h>

#include "daemon/remote/RemoteCore.h"
#include "daemon/remote/RequestTable.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/RandomPool.h"
#include "libs/platform/Clock.h"
#include "libs/platform/Socket.h"

namespace {

/// What a remote control gets of the log at first. For all of it there is a request of its own.
constexpr unsigned MAX_OLD_LOG_LINES = 1000;

/// Then others get their turn.
constexpr std::chrono::milliseconds MAX_PUSH_TIME{10};
constexpr std::chrono::milliseconds PAUSE{10};

constexpr std::size_t MANY_LINKS = 20;

} // namespace

CECServerSocket::CECServerSocket(std::shared_ptr<RemoteConnections> connections)
    : CECVarkSocket(true), m_connections(std::move(connections)),
      m_login(GetRandomUint64(), m_connections->strangerLog)
{
	m_connections->sockets.push_back(this);
	m_loginTimer.CallAfter(m_connections->times.login);
}

CLogFileReader& CECServerSocket::GetLogReader()
{
	if (!m_logReader) {
		m_logReader.emplace(GetServices().core.GetLogfileName());
		m_logReader->SkipToLast(MAX_OLD_LOG_LINES);
	}
	return *m_logReader;
}

void CECServerSocket::ResetLogReader()
{
	if (m_logReader) {
		m_logReader->Reset();
	}
}

void CECServerSocket::FollowNewLog()
{
	if (m_logReader) {
		m_logReader->FollowNewFile();
	}
}

std::optional<CECPacket> CECServerSocket::OnPacketReceived(const CECPacket& request, uint32_t /*frameLength*/)
{
	switch (m_login.GetState()) {
	case CECLogin::CONN_ESTABLISHED:
		if (request.GetOpCode() == EC_OP_ADD_LINK && request.GetChildren().size() > MANY_LINKS) {
			HoldInput();
			m_links.assign(request.GetChildren().begin(), request.GetChildren().end());
			m_linkTimer.CallAfter(PAUSE);
			return std::nullopt;
		}
		return ProcessRequest2(request, *this);
	case CECLogin::CONN_FAILED:
		m_connections->strangerLog.Add(_("Client sent packet after authentication failed."));
		CloseConnection();
		return std::nullopt;
	case CECLogin::CONN_SALT_SENT:
		if (request.GetOpCode() == EC_OP_AUTH_PASSWORD) {
			return OnPassword(request);
		}
		break;
	case CECLogin::CONN_INIT:
		break;
	}
	return Authenticate(request);
}

/// No answer yet when the caller has to wait.
std::optional<CECPacket> CECServerSocket::OnPassword(const CECPacket& request)
{
	CLoginGate& gate = m_connections->gate;
	const std::chrono::milliseconds now = platform::MonotonicNow();
	if (const std::chrono::milliseconds pause = gate.GetPause(GetCaller(), now); pause.count() > 0) {
		HoldInput();
		m_password = request;
		m_passwordTimer.CallAfter(pause);
		return std::nullopt;
	}
	const CECPacket reply = Authenticate(request);
	if (!IsAuthorized()) {
		gate.OnWrongPassword(GetCaller(), now);
	}
	return reply;
}

void CECServerSocket::TryAgain()
{
	const CECPacket password = *std::exchange(m_password, std::nullopt);
	if (const std::optional<CECPacket> reply = OnPassword(password)) {
		SendReply(*reply);
		ReleaseInput();
	}
}

/// Thousands of links take seconds: others have their turn meanwhile. As always, the last one decides on the
/// answer.
void CECServerSocket::AddLinks()
{
	constexpr std::chrono::milliseconds MAX_TIME{50};
	const std::chrono::milliseconds end = platform::MonotonicNow() + MAX_TIME;
	while (platform::MonotonicNow() < end) {
		const CECPacket reply = AddNextLink();
		if (m_links.empty() && m_isLost) {
			Leave();
			return;
		}
		if (m_links.empty()) {
			SendReply(reply);
			ReleaseInput();
			return;
		}
	}
	m_linkTimer.CallAfter(PAUSE);
}

CECPacket CECServerSocket::AddNextLink()
{
	CECPacket request(EC_OP_ADD_LINK);
	request.AddTag(std::move(m_links.front()));
	m_links.pop_front();
	return ProcessRequest2(request, *this);
}

void CECServerSocket::PushUpdates()
{
	if (m_isPushing || !m_login.WantsUpdates() || !IsAuthorized()) {
		return; // also when a packet that is pushed has gone out at once
	}
	m_isPushing = true;
	const std::chrono::milliseconds end = platform::MonotonicNow() + MAX_PUSH_TIME;
	bool isMore = true;
	while (isMore && !HasQueuedOutput() && platform::MonotonicNow() < end) {
		const std::optional<CECPacket> packet = m_connections->notifier.GetNextPacket(*this);
		isMore = packet && SendPacket(*packet);
	}
	m_isPushing = false;
	if (isMore && !HasQueuedOutput()) {
		m_pushTimer.CallAfter(PAUSE);
	}
}

void CECServerSocket::OnReplied(const CECPacket& reply, bool isQueued)
{
	if (!isQueued && reply.GetOpCode() == EC_OP_SHARED_FILES) {
		// the failure that comes instead lists nothing, so the remote control forgets all files
		m_told.objects = {};
		m_told.fileStatus = {};
	}
	if (m_logReader) {
		isQueued ? m_logReader->Commit() : m_logReader->Rollback();
	}
}

/// Some ask for whole lists again and again. All of these together get half of the main thread.
void CECServerSocket::OnHandled(std::chrono::microseconds work)
{
	constexpr std::chrono::milliseconds SHORT{25}; // as long as a part of the lists for our own window takes
	if (work > SHORT && !m_isLost && !IsInputHeld()) { // else links or a password have pauses of their own
		const auto others = std::ranges::count_if(m_connections->sockets,
		    [](const CECServerSocket* socket) { return socket->m_restTimer.IsRunning(); });
		HoldInput();
		m_restTimer.CallAfter(std::chrono::ceil<std::chrono::milliseconds>(work * (2 * others + 1)));
	}
}

wxIPV4address CECServerSocket::GetPeerPlace()
{
	wxIPV4address peer;
	GetPeer(peer);
	return peer;
}

/// This machine has millions of addresses of its own, and any of its users may come from each.
const wxString& CECServerSocket::GetCaller()
{
	if (m_caller.empty()) {
		const std::optional<uint32_t> user = platform::GetUserAtOtherEnd(GetSocket());
		m_caller = user ? CFormat("user %u") % *user : GetPeerPlace().IPAddress();
	}
	return m_caller;
}

CECPacket CECServerSocket::Authenticate(const CECPacket& request)
{
	CECPacket reply = m_login.Authenticate(request);
	AcceptFlags(m_login.GetAcceptedFlags());
	if (m_login.GetState() == CECLogin::CONN_FAILED) {
		m_connections->strangerLog.Add(CFormat(_("Unauthorized access attempt from %s. Connection closed.")) %
		                               GetPeerPlace().IPAddress());
	} else if (IsAuthorized()) {
		if (m_login.WantsNumbers()) {
			reply.AddTag(CECTag(EC_TAG_DAEMON_RUN, m_connections->daemonRun));
			reply.AddTag(CECTag(EC_TAG_CLIENT_PORT, GetPeerPlace().Service()));
		}
		m_loginTimer.Stop();
		if (m_login.WantsUpdates()) {
			m_connections->notifier.AddClient(*this);
		}
	}
	return reply;
}

void CECServerSocket::OnLost()
{
	if (!m_killed && IsAuthorized()) {
		AddLogLine(_("External connection closed."));
	} else if (!m_killed) {
		m_connections->strangerLog.Add(_("External connection closed."));
	}
	m_loginTimer.Stop();
	m_passwordTimer.Stop();
	m_pushTimer.Stop();
	m_restTimer.Stop();
	m_connections->notifier.RemoveClient(*this);
	m_isLost = true;
	if (m_links.empty()) {
		Leave();
	} else { // whoever doesn't wait for the answer wants them all the same
		InternalClose();
	}
}

void CECServerSocket::Leave()
{
	std::erase(m_connections->sockets, this);
	InternalDestroy();
}

void CECServerSocket::Kill()
{
	m_killed = true;
	m_linkTimer.Stop();
	while (!m_links.empty()) { // there is no later
		(void)AddNextLink();
	}
	m_isLost ? Leave() : CloseConnection();
}

void CECServerSocket::CloseOthers() const
{
	std::vector<CECServerSocket*> others = m_connections->sockets; // each leaves the list
	std::erase_if(
	    others, [this](CECServerSocket* socket) { return socket == this || !socket->IsAuthorized(); });
	if (!others.empty()) {
		AddLogLine(
		    _("The password for remote controls is new: all others were logged out. A web server reads "
		      "it when it is started again."),
		    LOG_CRITICAL);
	}
	for (CECServerSocket* const socket : others) {
		socket->CloseConnection();
	}
}
