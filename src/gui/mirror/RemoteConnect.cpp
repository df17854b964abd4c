#include "gui/mirror/RemoteConnect.h"

#include <utility>

#include <wx/intl.h>

#include "app/MainThread.h"
#include "libs/common/Log.h"
#include "libs/common/MD5Sum.h"
#include "libs/ec/cpp/LoginDigest.h"
#include "libs/platform/HostLookUp.h"

namespace {

using namespace std::chrono_literals;

constexpr uint16_t PROTOCOL_VERSION = 0x0204;
constexpr std::size_t MAX_WAITING = 20;
/// A host that is silent for so long won't let us in; a daemon that lets us wait so long is in trouble.
constexpr std::chrono::milliseconds MAX_SILENCE = 30s;

/// What is wrong with a password, or nothing.
wxString FindPasswordFault(const wxString& password)
{
	CMD4Hash digest;
	if (password.empty() || password.Lower() == MD5Sum(wxString()).GetHash()) {
		return _("You must specify a non-empty password.");
	}
	if (!digest.Decode(password)) {
		return _("Invalid password, not a MD5 hash!");
	}
	return digest.IsEmpty() ? _("You must specify a non-empty password.") : wxString();
}

CECPacket LoginRequest(bool useZlib)
{
	CECPacket request(EC_OP_AUTH_REQ);
	request.AddTag(CECTag(EC_TAG_CLIENT_NAME, "orvex-remote"));
	request.AddTag(CECTag(EC_TAG_CLIENT_VERSION, "0x0001"));
	request.AddTag(CECTag(EC_TAG_PROTOCOL_VERSION, PROTOCOL_VERSION));
	if (useZlib) {
		request.AddTag(CECEmptyTag(EC_TAG_CAPABILITY_ZLIB));
	}
	request.AddTag(CECEmptyTag(EC_TAG_CAPABILITY_UTF8_NUMBERS));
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

} // namespace

CRemoteConnect::CRemoteConnect(OnResult onResult, bool useZlib)
    : CECVarkSocket(true), m_onResult(std::move(onResult)), m_useZlib(useZlib)
{
	AcceptFlags((useZlib ? EC_FLAG_COMPRESSED : 0U) | EC_FLAG_NUMBERS_UTF8);
}

bool CRemoteConnect::ConnectToCore(const wxString& host, uint16_t port, const wxString& password)
{
	m_loginMessage = host.empty() ? _("No host was named.") : FindPasswordFault(password);
	if (!m_loginMessage.empty()) {
		return false;
	}
	m_password = password;
	m_state = State::ConnectSent;
	m_patience.CallAfter(MAX_SILENCE);
	const auto onFound =
	    m_lateResults.Guard([this, port](const wxString& address) { OnAddressFound(address, port); });
	return m_lookUp.Run([host, onFound](const std::stop_token& stop) {
		const wxString address = platform::FindAddress(host.utf8_string(), stop);
		RunOnMainThread([onFound, address] { onFound(address); });
	});
}

void CRemoteConnect::OnAddressFound(const wxString& address, uint16_t port)
{
	if (m_state != State::ConnectSent) {
		return;
	}
	if (address.empty()) {
		Refuse(_("Unknown host"));
		return;
	}
	ConnectTo(NumberOf(address), port);
}

void CRemoteConnect::OnConnect()
{
	if (m_state == State::ConnectSent) {
		m_state = State::LoginSent;
		SendPacket(LoginRequest(m_useZlib));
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
	if (reply.GetOpCode() != EC_OP_AUTH_SALT) {
		OnVerdict(reply);
		return;
	}
	const CECTag* salt = reply.GetTagByName(EC_TAG_PASSWORD_SALT);
	if (salt == nullptr) {
		Refuse(_("External Connection: Bad reply, handshake failed. Connection closed."));
		return;
	}
	CECPacket proof(EC_OP_AUTH_PASSWORD);
	proof.AddTag(CECTag(EC_TAG_PASSWORD_HASH, GetLoginDigest(m_password, salt->GetInt())));
	m_state = State::ProofSent;
	SendPacket(proof);
}

void CRemoteConnect::OnVerdict(const CECPacket& reply)
{
	if (m_state == State::ProofSent && reply.GetOpCode() == EC_OP_AUTH_OK) {
		const CECTag* version = reply.GetTagByName(EC_TAG_SERVER_VERSION);
		EndLogin(State::Accepted,
		    version == nullptr ? _("Succeeded! Connection established.")
		                       : _("Succeeded! Connection established to Orvex ") + version->GetStringData());
		return;
	}
	const CECTag* reason = reply.GetTagByName(EC_TAG_STRING);
	Refuse(reason == nullptr ? _("External Connection: Handshake failed.")
	                         : _("External Connection: Access denied because: ") +
	                               wxGetTranslation(reason->GetStringData()));
}

void CRemoteConnect::Refuse(const wxString& message)
{
	EndLogin(State::Rejected, message);
	CloseConnection();
}

void CRemoteConnect::EndLogin(State state, const wxString& message)
{
	m_state = state;
	m_loginMessage = message;
	m_password.clear();
	m_patience.Stop();
	RunOnMainThread([=, onResult = m_onResult] { onResult(state == State::Accepted, message); });
}

void CRemoteConnect::OnLost()
{
	m_waiting.clear();
	if (m_state != State::Rejected && m_state != State::Unconnected) {
		EndLogin(State::Rejected, _("Connection failure"));
	}
}

void CRemoteConnect::SendRequest(const CECPacket& request, OnReply onReply)
{
	if (m_state != State::Accepted || !SendPacket(request) || m_state != State::Accepted) {
		return;
	}
	if (m_waiting.empty()) {
		m_patience.CallAfter(MAX_SILENCE);
	}
	m_waiting.push_back(std::move(onReply));
}

void CRemoteConnect::OnReplyReceived(const CECPacket& reply)
{
	if (m_waiting.empty()) {
		AddLogLine(LogCategory::ExternalConnect, "EC error - packet received, but request fifo is empty");
		return;
	}
	const OnReply onReply = std::move(m_waiting.front());
	m_waiting.pop_front();
	if (std::exchange(m_isSilent, false)) {
		AddLogLine(_("Orvex answers again."));
	}
	if (m_waiting.empty()) {
		m_patience.Stop();
	} else {
		m_patience.CallAfter(MAX_SILENCE);
	}
	if (onReply) {
		onReply(reply);
	}
}

void CRemoteConnect::OnSilence()
{
	if (m_state != State::Accepted) {
		CloseConnection();
	} else if (!m_isSilent) {
		m_isSilent = true;
		AddLogLine(_("Orvex doesn't answer."), LOG_CRITICAL);
	}
}

bool CRemoteConnect::IsRequestQueueFull() const
{
	return m_waiting.size() > MAX_WAITING;
}

bool CRemoteConnect::IsConnectedToLocalMachine() const
{
	wxIPV4address peer;
	wxIPV4address own;
	return GetPeer(peer) && GetLocal(own) &&
	       (peer.IPAddress().StartsWith("127.") || peer.IPAddress() == own.IPAddress());
}
