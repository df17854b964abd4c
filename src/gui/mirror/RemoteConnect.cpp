/*
 * Makes, keeps and remakes the connection to the daemon, as a machine of states in m_state.
 * ConnectToCore has the host looked up on a worker thread, then connects and logs in by request,
 * salt, digest and verdict. Once accepted, replies are matched to requests by their order alone,
 * through m_waiting. m_break tells a first try, which ends at its first failure, from those after
 * a broken connection, which are repeated. OnLost also runs when we close the connection
 * ourselves, so m_state must be set before CloseConnection wherever that isn't to count as another
 * failure.
 */
#include "gui/mirror/RemoteConnect.h"

#include <utility>

#include <wx/intl.h>

#include "app/MainThread.h"
#include "gui/mirror/LoginFaults.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/RandomPool.h"
#include "libs/common/StringFunctions.h"
#include "libs/ec/cpp/LoginDigest.h"
#include "libs/platform/Clock.h"
#include "libs/platform/HostLookUp.h"
#include "libs/platform/Socket.h"
#include "libs/platform/TcpStream.h"

namespace {

using namespace std::chrono_literals;

constexpr std::size_t MAX_WAITING = 20;

CECPacket LoginRequest(bool useZlib, uint64_t challenge)
{
	CECPacket request(EC_OP_AUTH_REQ);
	request.AddTag(CECTag(EC_TAG_CLIENT_NAME, "orvex-remote"));
	request.AddTag(CECTag(EC_TAG_CLIENT_VERSION, "0x0001"));
	request.AddTag(CECTag(EC_TAG_PROTOCOL_VERSION, EC_PROTOCOL_VERSION));
	if (useZlib) {
		request.AddTag(CECEmptyTag(EC_TAG_CAPABILITY_ZLIB));
	}
	request.AddTag(CECEmptyTag(EC_TAG_CAPABILITY_UTF8_NUMBERS));
	request.AddTag(CECEmptyTag(EC_TAG_DAEMON_RUN));
	request.AddTag(CECTag(EC_TAG_CHALLENGE, challenge));
	return request;
}

/// In the dotted form, with its first number in the lowest byte.
uint32_t NumberOf(const wxString& address)
{
	uint32_t number = 0;
	int shift = 0;
	for (const wxString& part : wxSplit(address, '.')) {
		unsigned value = 0;
		part.ToUInt(&value);
		number |= (value & 0xFF) << shift;
		shift += 8;
	}
	return number;
}

// Has the form of a refusal by the daemon, so whoever waits for a reply needs no second way to
// hear of a lost connection.
CECPacket Failure(const wxString& reason)
{
	CECPacket failure(EC_OP_FAILED);
	failure.AddTag(CECTag(EC_TAG_STRING, reason));
	return failure;
}

} // namespace

CRemoteConnect::CRemoteConnect(OnNews onNews, bool useZlib, const ConnectTimes& times)
    : CECVarkSocket(true), m_onNews(std::move(onNews)), m_useZlib(useZlib), m_times(times)
{
	AcceptFlags((useZlib ? EC_FLAG_COMPRESSED : 0U) | EC_FLAG_NUMBERS_UTF8);
}

void CRemoteConnect::InternalDestroy()
{
	Leave();
	CECVarkSocket::InternalDestroy();
}

void CRemoteConnect::Leave()
{
	// Set before the connection is closed below, so that OnLost does nothing. Requests that still
	// wait are dropped without a reply.
	m_state = State::Ended;
	m_waiting.clear();
	m_patience.Stop();
	m_nextTry.Stop();
	m_tryResults = {};
	m_lateResults = {};
	CloseConnection();
}

bool CRemoteConnect::ConnectToCore(
    const wxString& host, uint16_t port, const wxString& password, bool canProve)
{
	// Checked before Leave, so that faulty input doesn't cost a connection that stands.
	m_loginMessage = FindLoginFault(host, port, password);
	if (!m_loginMessage.empty()) {
		return false;
	}
	Leave();
	m_needsProof = canProve;
	m_host = host;
	m_port = port;
	m_password = password;
	// Without a break this is a first try, and OnTryFailed ends it instead of trying again.
	m_break.reset();
	StartLogin();
	return true;
}

void CRemoteConnect::StartLogin()
{
	m_state = State::ConnectSent;
	m_lacksProof = false;
	m_patience.CallAfter(m_break ? m_times.login : m_times.silence);
	Tell(ConnectionNews::Trying, CFormat(_("Looking for %s ...")) % m_host);
	// Results of an earlier try must not reach this one, so each try hands out its callbacks from
	// a new guard.
	m_tryResults = {};
	const auto onFound = m_tryResults.Guard(
	    [this](const wxString& address, bool isKnownHost) { OnAddressFound(address, isKnownHost); });
	const bool isLooking = m_threads.Run([host = m_host.utf8_string(), onFound](const std::stop_token& stop) {
		const wxString address = platform::FindAddress(host, stop);
		// Asked only when no address was found, to tell an unknown host from one that has no IPv4
		// address.
		const bool isKnownHost = !address.empty() || platform::IsKnownHost(host, stop);
		RunOnMainThread([=] { onFound(address, isKnownHost); });
	});
	if (!isLooking) {
		OnTryFailed(_("Unknown host"));
	}
}

void CRemoteConnect::OnAddressFound(const wxString& address, bool isKnownHost)
{
	if (m_state != State::ConnectSent) { // it has taken longer than we wait
		return;
	}
	if (address.empty()) {
		OnTryFailed(isKnownHost
		                ? (CFormat(_("%s has no IPv4 address, and Orvex needs one.")) % m_host).GetString()
		                : _("Unknown host"));
		return;
	}
	m_address = address;
	Tell(ConnectionNews::Trying, CFormat(_("Connecting to %s:%d ...")) % m_host % m_port);
	ConnectTo(NumberOf(address), m_port);
	if (HasFatalSocketError()) { // without a network it fails at once, and there is no event
		// This leads to OnLost while the state is still ConnectSent, and so on to FindOutWhy.
		CloseConnection();
	}
}

void CRemoteConnect::OnConnect()
{
	if (m_state == State::ConnectSent) {
		m_state = State::LoginSent;
		Tell(ConnectionNews::Trying, _("Logging in ..."));
		// New for each login, so a proof from an earlier one doesn't fit this one.
		m_challenge = GetRandomUint64();
		SendPacket(LoginRequest(m_useZlib, m_challenge));
	}
}

std::optional<CECPacket> CRemoteConnect::OnPacketReceived(const CECPacket& packet, uint32_t /*frameLength*/)
{
	switch (m_state) {
	case State::LoginSent:
		OnSalt(packet);
		break;
	case State::ProofSent:
		OnVerdict(packet);
		break;
	case State::Accepted:
		OnReplyReceived(packet);
		break;
	default:
		break;
	}
	return std::nullopt;
}

void CRemoteConnect::OnSalt(const CECPacket& reply)
{
	const CECTag* const salt = reply.GetTagByName(EC_TAG_PASSWORD_SALT);
	if (reply.GetOpCode() != EC_OP_AUTH_SALT || salt == nullptr) {
		// The state is still LoginSent, so OnVerdict takes this for a refusal whatever it is, even
		// an EC_OP_AUTH_OK that came without a salt.
		OnVerdict(reply);
		return;
	}
	CECPacket proof(EC_OP_AUTH_PASSWORD);
	proof.AddTag(CECTag(EC_TAG_PASSWORD_HASH, GetLoginDigest(m_password, salt->GetInt())));
	m_state = State::ProofSent;
	SendPacket(proof);
}

void CRemoteConnect::OnVerdict(const CECPacket& reply)
{
	if (m_state != State::ProofSent || reply.GetOpCode() != EC_OP_AUTH_OK) {
		End(ConnectionNews::Refused, DescribeRefusal(reply, EC_PROTOCOL_VERSION));
	} else if (IsProven(reply)) {
		// A daemon that has proven itself once must do so again at each login after a break, until
		// ConnectToCore sets this anew.
		m_needsProof = true;
		OnAccepted(reply);
	} else if (!m_needsProof) {
		OnAccepted(reply);
	} else {
		m_lacksProof = true;
		OnTryFailed(
		    _("What listens there doesn't know your password. It is another program, or an older Orvex "
		      "that must be started again. If you trust it all the same, press \"Connect\" once more."));
		CloseConnection();
	}
}

bool CRemoteConnect::IsProven(const CECPacket& welcome) const
{
	const CECTag* const proof = welcome.GetTagByName(EC_TAG_PASSWORD_HASH);
	// The proof is made from the password and our challenge, so a daemon that doesn't know the
	// password fails here although it said OK.
	return proof != nullptr && proof->GetMD4Data() == GetDaemonDigest(m_password, m_challenge);
}

void CRemoteConnect::OnAccepted(const CECPacket& reply)
{
	m_state = State::Accepted;
	m_patience.Stop();
	m_break.reset();
	const auto run = reply.AssignIfExist<uint64_t>(EC_TAG_DAEMON_RUN);
	// Compared before m_daemonRun is overwritten. A run of 0 can't be told from another, so it
	// counts as another daemon.
	m_isOtherDaemon = run == 0 || run != m_daemonRun;
	m_daemonRun = run;

	wxIPV4address peer;
	wxIPV4address own;
	GetPeer(peer);
	GetLocal(own);
	const CECTag* const seenPort = reply.GetTagByName(EC_TAG_CLIENT_PORT);
	// The daemon tells from which port it sees us. If our end has port 50000 and it sees 41234,
	// something in between passes the connection on. When it tells none, the connection counts as
	// direct.
	m_isDirect = seenPort == nullptr || seenPort->GetInt() == own.Service();
	m_isLocal = m_isDirect && (peer.IPAddress().StartsWith("127.") || peer.IPAddress() == own.IPAddress());

	const CECTag* const version = reply.GetTagByName(EC_TAG_SERVER_VERSION);
	Tell(ConnectionNews::Made, version == nullptr ? _("Succeeded! Connection established.")
	                                              : _("Succeeded! Connection established to Orvex ") +
	                                                    OneLine(Shorten(version->GetStringData())));
}

void CRemoteConnect::SendRequest(const CECPacket& request, OnReply onReply)
{
	// The state is asked once more after sending, as the connection may break during it. OnBroken
	// has then emptied m_waiting already, and a reply added now would be matched to the next
	// connection.
	if (m_state != State::Accepted || !SendPacket(request) || m_state != State::Accepted) {
		RefuseLater({std::move(onReply)}, _("There is no connection to Orvex now: this was not done."));
		return;
	}
	// With others waiting the clock runs already, and a new request must not put off the moment
	// when their silence is noticed.
	if (m_waiting.empty()) {
		m_patience.CallAfter(m_times.silence);
	}
	m_waiting.push_back(std::move(onReply));
}

void CRemoteConnect::OnReplyReceived(const CECPacket& reply)
{
	if (m_waiting.empty()) {
		AddLogLine(LogCategory::ExternalConnect, "EC error - packet received, but request fifo is empty");
		return;
	}
	// Taken out of the queue before it is called, as it may send a new request or end the
	// connection, and both change m_waiting.
	const OnReply onReply = std::move(m_waiting.front());
	m_waiting.pop_front();
	if (m_waiting.empty()) {
		m_patience.Stop();
	} else {
		m_patience.CallAfter(m_times.silence);
	}
	onReply(reply);
}

/// Not every connection that is dead has been closed: a router forgets it, or a machine sleeps.
void CRemoteConnect::OnSilence()
{
	const std::chrono::milliseconds silence = platform::MonotonicNow() - GetLastInput();
	// With a limit of 30 seconds and the last input 10 seconds ago, the clock is set to the 20
	// that remain.
	if (m_state == State::Accepted && silence < m_times.silence) { // a long answer over a slow line
		m_patience.CallAfter(m_times.silence - silence);
		return;
	}
	if (m_state == State::Accepted) {
		platform::ForgetUnsent(GetSocket()); // nothing must be done minutes later that we call not done
		OnBroken(false, _("Orvex doesn't answer. The connection is made anew."));
	} else {
		OnTryFailed(m_state == State::ConnectSent
		                ? DescribeUnreachable(std::make_error_code(std::errc::timed_out), m_host, m_port)
		                : _("The connection was taken, but nobody answers. Is that Orvex?"));
	}
	CloseConnection();
}

/// However it came, also when we have closed the connection ourselves.
void CRemoteConnect::OnLost()
{
	switch (m_state) {
	case State::ConnectSent:
		// The state stays ConnectSent meanwhile and m_patience runs on, so this search is also
		// bound by the limit of the try.
		FindOutWhy();
		break;
	case State::LoginSent:
	case State::ProofSent:
		OnTryFailed(DescribeStranger(m_state == State::ProofSent || HasInput()));
		break;
	case State::Accepted:
		OnBroken(true, _("The connection to Orvex is lost. It is made anew."));
		break;
	case State::Ended:
	case State::WaitingForNextTry:
		break;
	}
}

void CRemoteConnect::OnBroken(bool wasClosed, const wxString& message)
{
	m_state = State::WaitingForNextTry;
	m_patience.Stop();
	// The time and the manner of the break are kept through all new tries: OnUnreachable decides
	// by them whether to give up.
	m_break = {.time = platform::MonotonicNow(), .wasClosed = wasClosed};
	m_nextTry.CallAfter(m_times.nextTry);
	Tell(ConnectionNews::Broken, message);
	// after the news: the user sees the last line of the log, and this one says what he has to do once more
	RefuseLater(std::exchange(m_waiting, {}), _("The connection broke before Orvex had confirmed this."));
}

void CRemoteConnect::OnTryFailed(const wxString& cause)
{
	// After a break the cause isn't told, since the next try follows by itself.
	if (!m_break) {
		End(ConnectionNews::Refused, cause);
		return;
	}
	m_state = State::WaitingForNextTry;
	m_patience.Stop();
	m_nextTry.CallAfter(m_times.nextTry);
}

/// The toolkit only says that there is no connection. The system tells more to whoever asks it himself.
void CRemoteConnect::FindOutWhy()
{
	// A second connection is made on a worker thread just for its error code, and is not used any
	// further.
	const auto onError = m_tryResults.Guard([this](const std::error_code& error) { OnUnreachable(error); });
	const bool isTrying = m_threads.Run(
	    [address = m_address.utf8_string(), port = m_port, onError](const std::stop_token& stop) {
		    const std::error_code error = platform::TcpStream(stop, 3s).Connect(address, port);
		    RunOnMainThread([=] { onError(error); });
	    });
	if (!isTrying) {
		OnTryFailed(_("Connection failure"));
	}
}

void CRemoteConnect::OnUnreachable(const std::error_code& error)
{
	// The try may have run out of time while the worker was still busy, and OnTryFailed has dealt
	// with it then.
	if (m_state != State::ConnectSent) {
		return;
	}
	// Gone is final, so all must agree: there was time for a restart, the connection was closed
	// and not merely silent, nothing stands in between whose refusal this could be, and the port
	// now refuses. Otherwise it is tried again.
	const bool hasHadTime = m_break && platform::MonotonicNow() - m_break->time >= m_times.restart;
	if (hasHadTime && m_break->wasClosed && m_isDirect && error == std::errc::connection_refused) {
		End(ConnectionNews::Gone, DescribeUnreachable(error, m_host, m_port));
	} else {
		// No error means that the second connection was made although the first one failed, so
		// there is no cause to describe.
		OnTryFailed(error ? DescribeUnreachable(error, m_host, m_port) : _("Connection failure"));
	}
}

void CRemoteConnect::End(ConnectionNews news, const wxString& message)
{
	m_loginMessage = message;
	Tell(news, message);
	m_state = State::Ended;
	m_patience.Stop();
	CloseConnection();
}

void CRemoteConnect::Tell(ConnectionNews news, const wxString& message)
{
	if (news == ConnectionNews::Trying && m_break) {
		return; // that goes on by itself
	}
	// Told later and not from within the call, so the listener may call back into this object
	// without meeting a half-made change of state.
	RunOnMainThread([tell = m_lateResults.Guard(m_onNews), news, message] { tell(news, message); });
}

/// Later, as with all replies: whoever asks isn't ready for one at once.
void CRemoteConnect::RefuseLater(std::deque<OnReply> waiting, const wxString& reason) const
{
	const auto refuse = m_lateResults.Guard([waiting = std::move(waiting), reason] {
		for (const OnReply& onReply : waiting) {
			onReply(Failure(reason));
		}
	});
	RunOnMainThread(refuse);
}

bool CRemoteConnect::IsRequestQueueFull() const
{
	// Without a login it counts as full, too. 20 waiting requests still leave room, 21 don't;
	// SendRequest itself doesn't ask, so whoever can wait must.
	return m_state != State::Accepted || m_waiting.size() > MAX_WAITING;
}
