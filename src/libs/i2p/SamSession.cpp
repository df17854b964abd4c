/*
 * Talks to the SAM bridge of an I2P router over one socket, driven by socket events or, when
 * blocking, by direct calls. Commands gather in m_output until sam_handle_output writes them.
 * Input gathers in m_input, where ReadLine cuts off a line, HandleNextReply waits for its payload
 * and OnReply passes both to the method for that kind of reply. Outcomes go through SetState,
 * which tells the owner unless the session is blocking. The greeting has to follow the connection
 * directly, and a shared_ptr must hold the object, since its handlers call shared_from_this.
 */
#include "libs/i2p/SamSession.h"

#include <charconv>

#include "libs/common/Bytes.h"
#include "libs/common/Format.h"
#include "libs/common/MemoryDump.h"
#include "libs/i2p/DatagramSize.h"
#include "libs/i2p/KeyRest.h"
#include "libs/i2p/SamLogger.h"
#include "libs/i2p/SamRegistry.h"
#include "libs/platform/Clock.h"
#include "libs/platform/Socket.h"

namespace {

constexpr uint16_t DEFAULT_PORT = 7656;
constexpr long BRIDGE_TIMEOUT = 10000; // seconds: a router may build tunnels for a long time

constexpr std::size_t MAX_LINE = 2048; // with its line feed
/// Read for one input event, so that other connections have their turn.
constexpr std::size_t READ_BLOCK = 32'768;

constexpr std::size_t MAX_WAITING_DATAGRAMS = 65'536; // bytes

wxString g_host = "127.0.0.1";
uint16_t g_port = DEFAULT_PORT;

/// The number that the text begins with.
uint16_t ReadPort(const wxString& text)
{
	const std::string digits = text.utf8_string();
	uint16_t port = 0;
	const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), port);
	// Text without digits in front, or a number above 65535, gives the default; "7000x" gives
	// 7000.
	return error == std::errc() ? port : DEFAULT_PORT;
}

/// Each byte becomes the character of the same number.
wxString ToText(std::string_view bytes)
{
	return wxString::From8BitData(bytes.data(), bytes.size());
}

/// Any user of the machine can take the port while the router is restarted. A router of somebody else is only
/// good when it was there first; services have numbers below those of people.
bool IsTakenByNeighbour(const wxSocketBase& bridge)
{
	constexpr uint32_t FIRST_PERSON = 1000;
	static std::map<uint16_t, uint32_t> firstUsers; // by port
	const std::optional<uint32_t> user = platform::GetUserAtOtherEnd(bridge.GetSocket());
	// try_emplace notes the first user seen at a port and later gives him back. If that was 100, a
	// later 105 is accepted, but a later 1001 is not, unless he is our own user. When the system
	// names no user, nobody is refused.
	return user && firstUsers.try_emplace(g_port, *user).first->second != *user && *user >= FIRST_PERSON &&
	       !platform::HasOwnUserAtOtherEnd(bridge.GetSocket());
}

} // namespace

CSam::CSam(const wxString& privateKey, const wxString& options) : m_privateKey(privateKey), m_options(options)
{
	Bind(wxEVT_SOCKET, &CSam::OnSocketEvent, this);
}

CSam::~CSam()
{
	CloseSession();
	SAM_LOG(session, Debug, CFormat("SAM %p deleted") % static_cast<const void*>(this));
}

void CSam::SetRouterProperties(const std::map<wxString, wxString>& properties)
{
	if (const auto host = properties.find("sam.host"); host != properties.end()) {
		g_host = host->second;
	}
	if (const auto port = properties.find("sam.tcp.port"); port != properties.end()) {
		g_port = ReadPort(port->second);
	}
}

platform::Descriptor CSam::OpenDatagramPort(std::error_code& error)
{
	// The bridge takes datagrams one port below the one for commands: 7655 for 7656.
	return platform::SendDatagrams(g_host.utf8_string(), static_cast<uint16_t>(g_port - 1), error);
}

void CSam::SetSocket(wxSocketClient& socket)
{
	m_ownSocket.reset();
	m_socket = &socket;
	SetBlocking(false);
}

void CSam::ForgetSocket()
{
	// Reading goes by blocks, so bytes behind the last reply may be here already, such as the
	// first ones of a stream. They go back to the socket for its next reader before m_input, into
	// which this view points, is cleared.
	const std::string_view rest = std::string_view(m_input).substr(m_inputTaken);
	if (m_socket != nullptr && !rest.empty()) {
		m_socket->Unread(rest.data(), static_cast<wxUint32>(rest.size()));
	}
	m_input.clear();
	m_inputTaken = 0;
	m_socket = nullptr;
}

void CSam::SetBlocking(bool on)
{
	m_isBlocking = on;
	if (m_socket != nullptr) {
		m_socket->SetFlags(on ? wxSOCKET_BLOCK | wxSOCKET_WAITALL_WRITE : wxSOCKET_NOWAIT);
	}
}

void CSam::Connect()
{
	if (m_socket == nullptr) {
		m_ownSocket = MakeSocket<wxSocketClient>(wxSOCKET_NONE);
		m_socket = m_ownSocket.get();
		m_socket->SetEventHandler(*this);
		m_socket->SetNotify(
		    wxSOCKET_INPUT_FLAG | wxSOCKET_OUTPUT_FLAG | wxSOCKET_CONNECTION_FLAG | wxSOCKET_LOST_FLAG);
		m_socket->Notify(true);
		SetBlocking(m_isBlocking);
	}
	m_socket->SetTimeout(BRIDGE_TIMEOUT);

	wxIPV4address bridge;
	bridge.Hostname(g_host);
	bridge.Service(g_port);
	const bool isConnected = m_socket->Connect(bridge, m_isBlocking);
	platform::KeepAlive(m_socket->GetSocket()); // a router on another machine may vanish
	// Without blocking, a connection under way also returns false, with wxSOCKET_WOULDBLOCK. That
	// is no failure: nothing is told here, and a later socket event calls OnConnection or reports
	// the loss.
	const bool hasFailed = !isConnected && (m_isBlocking || m_socket->LastError() != wxSOCKET_WOULDBLOCK);
	const auto tell = [this, hasFailed] {
		if (hasFailed) {
			ReportError(I2PError::SocketFailure, "Sam server is unreachable");
		} else {
			OnConnection();
		}
	};
	if (m_isBlocking) {
		tell();
	} else if (isConnected || hasFailed) {
		CallAfter(tell); // the owner is not ready for an answer yet
	}
}

void CSam::OnConnection()
{
	// Both Connect and the socket event may lead here; only the first call finds the state closed
	// and goes on.
	if (!IsWorking() || m_state != SAM_STATE_CLOSED) {
		return;
	}
	if (m_socket->IsConnected()) {
		SetState(SAM_STATE_CONNECTED, I2PError::Ok, {});
	} else {
		ReportError(I2PError::SocketFailure, "Connexion to server received, but socket is not connected");
	}
}

void CSam::CloseSession()
{
	if (m_socket == nullptr) {
		return;
	}
	if (m_ownSocket) {
		SAM_LOG(session, Info, "Main session connection closed");
	} else {
		SAM_LOG(session, Info, "Client connection closed by SAM");
	}
	m_socket = nullptr;
	m_ownSocket.reset();
	m_state = SAM_STATE_CLOSED;
	// The flag lets End run once for a session that CreateSession began, however often this is
	// called.
	if (std::exchange(m_hasSession, false)) {
		key_rest::End(m_privateKey);
	}
}

void CSam::OnSessionDied()
{
	SAM_LOG(session, Error, "SAM session just died");
	ReportError(I2PError::Disconnected);
}

void CSam::OnSilence()
{
	ReportError(I2PError::Disconnected, "The I2P router doesn't answer any more");
}

void CSam::OnSocketEvent(wxSocketEvent& event)
{
	// The owner may give up the last pointer while he handles the event; this one keeps the object
	// until the method is through.
	const std::shared_ptr<CSam> guard = shared_from_this();
	switch (event.GetSocketEvent()) {
	case wxSOCKET_INPUT:
		SAM_LOG(session, Debug, "SAM has detected incoming data from the I2P router");
		sam_handle_input_reentrant();
		break;
	case wxSOCKET_OUTPUT:
		SAM_LOG(session, Debug, "SAM socket output buffer available");
		sam_handle_output();
		break;
	case wxSOCKET_CONNECTION:
		SAM_LOG(session, Info, "SAM socket connection event");
		OnConnection();
		break;
	case wxSOCKET_LOST:
		if (m_state == SAM_STATE_CLOSED) {
			ReportError(I2PError::SocketFailure, "Sam server is unreachable");
		} else {
			SAM_LOG(session, Info, "SAM has lost its connection with the I2P router");
			ReportError(I2PError::Disconnected);
		}
		break;
	}
}

// The fields are set before the event, so that the owner can read them while he handles it.
// ProcessEvent runs him at once, inside this call, and he may close the session there: callers
// have to check IsWorking before they go on with the socket. A blocking session sends no event,
// and its caller looks at the fields when the call returns.
void CSam::SetState(SamState state, I2PError result, const wxString& text)
{
	m_state = state;
	m_result = result;
	m_message = text;
	if (m_owner != nullptr && !m_isBlocking) {
		wxSamEvent event(state, result, text);
		event.SetEventObject(this);
		m_owner->ProcessEvent(event);
	}
}

void CSam::ReportError(I2PError code, const wxString& message)
{
	if (!IsWorking()) {
		return;
	}
	const wxString text = message.empty() ? GetI2PErrorText(code) : message;
	SAM_LOG(session, Warning, GetI2PErrorText(code) + " message: " + text);
	SetState(SAM_STATE_CLOSED, code, text);
}

// Commands

void CSam::SendHello()
{
	m_helloSent = platform::MonotonicNow();
	sam_queue(sam_command::Hello());
}

void CSam::DestGenerate()
{
	sam_queue(sam_command::GenerateDestination());
}

void CSam::SessionCreateStream()
{
	CreateSession(sam_command::Style::Stream);
}

void CSam::SessionCreateDatagram()
{
	CreateSession(sam_command::Style::Datagram);
}

void CSam::CreateSession(sam_command::Style style)
{
	// This comes before anything is queued, since the command carries the private key.
	if (IsTakenByNeighbour(*m_socket)) {
		ReportError(I2PError::I2PFailure,
		    "Another user of this machine has taken the router's port, and would get Orvex's keys");
		return;
	}
	m_hasSession = true;
	key_rest::Begin(m_privateKey);
	sam_queue(sam_command::CreateSession(style, m_privateKey, GetSessionId(), m_options));
}

wxString CSam::GetSessionId() const
{
	return sam_registry::GetSessionId(m_privateKey);
}

void CSam::StreamConnect(const CI2PAddress& peer)
{
	sam_queue(sam_command::ConnectStream(GetSessionId(), peer.GetDestinationText()));
}

void CSam::StreamAccept()
{
	sam_queue(sam_command::AcceptStream(GetSessionId()));
}

void CSam::StreamForward(uint16_t port)
{
	sam_queue(sam_command::ForwardStream(GetSessionId(), port));
}

bool CSam::NamingLookup(const wxString& name)
{
	const std::optional<std::string> command = sam_command::LookUpName(name);
	if (command) {
		sam_queue(*command);
	}
	return command.has_value();
}

void CSam::TryTwoAtOnce()
{
	AskForLife();
	// When a reply names our own destination, OnNamingReply sets m_readsAll, and from then on
	// DatagramSend may queue behind output that still waits.
	NamingLookup(m_publicDest.GetText()); // which any router answers by itself
}

void CSam::DatagramSend(const CI2PAddress& to, std::span<const uint8_t> payload)
{
	// Before m_readsAll is set the limit is 0, so a datagram is queued only when no output waits.
	// Later up to 65536 bytes may wait. They are counted before the new datagram is added, so the
	// buffer can grow past that by one. Beyond it a datagram is dropped without a word.
	if (m_output.size() <= (m_readsAll ? MAX_WAITING_DATAGRAMS : 0)) {
		sam_queue(sam_command::SendDatagram(to.GetDestinationText(), payload));
	}
}

// Output

void CSam::sam_queue(const std::string& bytes)
{
	SAM_LOG(session, Debug, DumpMemoryToText(AsBytes(HidePrivateKeys(bytes)), "*WW*"));
	m_output += bytes;
	// Without blocking, the writing waits for the event loop, and the flag makes one call enough
	// for all commands queued until then.
	if (m_isBlocking) {
		sam_handle_output();
	} else if (!std::exchange(m_isOutputPosted, true)) {
		CallAfter(&CSam::sam_handle_output);
	}
}

void CSam::sam_handle_output()
{
	const std::shared_ptr<CSam> guard = shared_from_this();
	m_isOutputPosted = false;
	while (IsWorking() && !m_output.empty()) {
		const std::size_t left = m_output.size();
		m_socket->Write(m_output.data(), static_cast<wxUint32>(left));
		// A write may take only a part; what is left stays in front for the next round or the next
		// output event.
		m_output.erase(0, m_socket->LastWriteCount());
		if (m_socket->Error()) {
			if (m_socket->LastError() == wxSOCKET_WOULDBLOCK) {
				return; // an output event follows
			}
			SAM_LOG(session, Error,
			    CFormat("Write(writeCtx.p, %u) failed. wxSOCKET_ error : %s") % left %
			        GetSocketErrorText(m_socket->LastError()));
			SAM_LOG(session, Warning, "SAM failed to write on its socket");
			ReportError(I2PError::Disconnected);
		}
	}
}

// Input

void CSam::sam_handle_input_reentrant()
{
	if (!IsWorking()) {
		return;
	}
	ReadBlock();
	while (HandleNextReply()) {
	}
	// Taken bytes are only counted during the loop and erased once behind it. If the owner called
	// ForgetSocket meanwhile, there is nothing left to erase.
	m_input.erase(0, m_inputTaken);
	m_inputTaken = 0;
}

void CSam::ReadReplyNow()
{
	// A reply already in m_input is taken before the socket is read. One call takes one reply;
	// what follows it stays for the next call.
	while (IsWorking() && !HandleNextReply()) {
		ReadBlock();
	}
}

void CSam::ReadBlock()
{
	char block[READ_BLOCK];
	m_socket->Read(block, sizeof(block));
	m_input.append(block, m_socket->LastReadCount());
	m_lastInput = platform::MonotonicNow();
	if (m_socket->Error() && m_socket->LastError() != wxSOCKET_WOULDBLOCK) {
		SAM_LOG(session, Error,
		    "Read(p,1) failed. wxSOCKET error : " + GetSocketErrorText(m_socket->LastError()));
		OnSessionDied();
	}
}

/// False when no reply is whole yet.
bool CSam::HandleNextReply()
{
	// A line whose payload is still on its way stays in m_reply, and the next call goes on with
	// the payload instead of reading a line.
	if (!IsWorking() || (!m_reply && !ReadLine())) {
		return false;
	}
	if (m_input.size() - m_inputTaken < m_payloadSize) {
		return false;
	}
	// m_reply is emptied and m_inputTaken moved on before OnReply, which may run the owner: if he
	// calls ForgetSocket, the bytes given back begin right behind this reply.
	const SamReply reply = *std::exchange(m_reply, std::nullopt);
	const std::string_view payload = std::string_view(m_input).substr(m_inputTaken, m_payloadSize);
	m_inputTaken += m_payloadSize;
	OnReply(reply, AsBytes(payload));
	return true;
}

bool CSam::ReadLine()
{
	const std::string_view waiting = std::string_view(m_input).substr(m_inputTaken);
	const std::size_t end = waiting.substr(0, MAX_LINE).find('\n');
	if (end == waiting.npos) {
		if (waiting.size() < MAX_LINE) {
			return false;
		}
		if (m_state == SAM_STATE_CONNECTED) { // this is no greeting, and it might go on for ever
			ReportError(I2PError::UnknownReply, "Failed parsing input from SAM");
			return false;
		}
		SAM_LOG(session, Error, "sam_handle_input_reentrant() buf full");
		// The search goes on behind these 2048 bytes. Of a line of 5000 bytes two such blocks are
		// skipped, and the last 904 are read as a line.
		m_inputTaken += MAX_LINE;
		return ReadLine();
	}
	m_inputTaken += end + 1;
	SamReply reply = ParseSamReply(waiting.substr(0, end));
	SAM_LOG(session, Debug, "*RR* " + ToText(HidePrivateKeys(reply.line)));
	const std::optional<uint32_t> size = GetPayloadSize(reply);
	// Without a size nobody can tell where the next line begins, so this is an error and the line
	// is not just skipped.
	if (!size) {
		ReportError(I2PError::UnknownReply, "Failed parsing input from SAM");
		return false;
	}
	m_payloadSize = *size;
	m_reply = std::move(reply);
	return true;
}

// Replies

void CSam::OnReply(const SamReply& reply, std::span<const uint8_t> payload)
{
	if (reply.first.empty()) {
		return;
	}
	if (reply.first == "HELLO") {
		OnHelloReply(reply);
	} else if (reply.Is("SESSION", "STATUS")) {
		OnSessionStatus(reply);
	} else if (reply.Is("NAMING", "REPLY")) {
		OnNamingReply(reply);
	} else if (reply.first == "STREAM") {
		OnStreamStatus(reply);
	} else if (reply.Is("DATAGRAM", "RECEIVED")) {
		OnDatagramReceived(reply, payload);
	} else if (reply.first == "DEST") {
		OnDestReply(reply);
	} else {
		ReportError(I2PError::UnknownReply, "Failed parsing input from SAM");
	}
}

void CSam::OnHelloReply(const SamReply& reply)
{
	if (m_state != SAM_STATE_CONNECTED) {
		ReportError(I2PError::SocketFailure, "Sam has received HELLO but did not ask for it");
	} else if (reply.Get("RESULT") == "I2P_ERROR") { // such as a password that it wants
		ReportError(I2PError::I2PFailure, ToText(reply.Get("MESSAGE")));
	} else if (!reply.line.starts_with("HELLO REPLY RESULT=OK VERSION=3.0")) {
		// The beginning must match to the letter, so "VERSION=3.1" or another order of the words
		// is refused too; Hello asks for 3.0 alone.
		ReportError(I2PError::BadVersion, "Bad SAM version in your I2P router");
	} else {
		m_silenceBeforeHello = platform::MonotonicNow() - m_helloSent;
		SetState(SAM_STATE_HELLO_OK, I2PError::Ok, {});
	}
}

void CSam::OnSessionStatus(const SamReply& reply)
{
	const I2PError result = GetSessionResult(reply.Get("RESULT"));
	if (result == I2PError::DuplicatedID) { // the router still holds a session that broke without a word
		// This comes before ReportError, so that an owner who tries again at once gets the new id.
		sam_registry::ChangeSessionId(m_privateKey);
	}
	if (result == I2PError::Ok) {
		SetState(SAM_STATE_SESSION_OK, result, {});
	} else if (result == I2PError::UnknownResult) {
		ReportError(result, "SESSION STATUS answer received with unknown status");
	} else {
		// everybody may read the message, and the private key can be in it
		ReportError(result, ToText(ParseSamReply(HidePrivateKeys(reply.line)).Get("MESSAGE")));
	}
}

void CSam::OnStreamStatus(const SamReply& reply)
{
	if (reply.second != "STATUS") {
		return;
	}
	const I2PError result = GetStreamResult(reply.Get("RESULT"));
	const wxString message = ToText(reply.Get("MESSAGE"));
	if (result == I2PError::Ok) {
		SetState(SAM_STATE_STREAM_OK, result, message);
	} else {
		ReportError(result, message);
	}
}

void CSam::OnNamingReply(const SamReply& reply)
{
	if (m_state == SAM_STATE_READY || m_state == SAM_STATE_DATAGRAM) {
		m_readsAll |= reply.Get("NAME") == m_publicDest.GetDestinationText();
		return; // else it only shows that the router is there
	}
	if (reply.Get("RESULT").empty()) {
		SAM_LOG(session, Error, "Naming reply with no result");
		return;
	}
	m_namedDest = CI2PAddress::null;
	I2PError result = GetNamingResult(reply.Get("RESULT"));
	if (result == I2PError::Ok) {
		m_namedDest = CI2PAddress::FromDestinationText(reply.Get("VALUE"));
		result = m_namedDest.IsValid() ? result : I2PError::InvalidKey;
	}
	SAM_LOG(session, Info, "Looked up " + ToText(reply.Get("NAME")) + ": " + GetI2PErrorText(result));
	// The result is Ok even for a name that wasn't found, because the session itself goes on. The
	// owner learns the outcome from m_namedDest, which was reset above.
	SetState(SAM_STATE_NAMING_REPLY, I2PError::Ok, {});
}

void CSam::OnDestReply(const SamReply& reply)
{
	m_newPrivateKey = ToText(reply.Get("PRIV"));
	if (reply.second != "REPLY" || m_newPrivateKey.empty()) {
		ReportError(I2PError::UnknownResult, "DEST answer received without keys");
		return;
	}
	SetState(SAM_STATE_DEST_REPLY, I2PError::Ok, {});
}

/// What a stranger sends never ends the session: a datagram that we cannot use is dropped.
void CSam::OnDatagramReceived(const SamReply& reply, std::span<const uint8_t> payload)
{
	const bool isExpected = m_state == SAM_STATE_READY || m_state == SAM_STATE_DATAGRAM;
	m_datagram.from = CI2PAddress::FromDestinationText(reply.Get("DESTINATION"));
	if (!isExpected || !m_datagram.from.IsValid() || payload.size() > MAX_DATAGRAM_RECEIVED) {
		SAM_LOG(session, Info, CFormat("Datagram dropped, size = %u") % payload.size());
		return;
	}
	// The payload points into m_input, so it is copied before the owner is told.
	m_datagram.data.assign(payload.begin(), payload.end());
	SAM_LOG(session, Debug, CFormat("Datagram received, size = %u") % payload.size());
	SetState(SAM_STATE_DATAGRAM, I2PError::Ok, {});
}
