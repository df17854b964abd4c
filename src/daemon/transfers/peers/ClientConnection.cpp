// The connection of a client: how it comes, what is sent as soon as it stands, and what its end brings about.

#include <algorithm>
#include <array>
#include <utility>

#include <wx/intl.h>

#include "daemon/net/Network.h"
#include "daemon/net/PacketSender.h"
#include "daemon/statistics/Statistics.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/ClientTCPSocket.h"
#include "daemon/transfers/peers/ListenSocket.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "data/DataToText.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Obfuscation.h"

CallForm CUpDownClient::GetCallForm() const
{
	return ChooseCallForm(GetOwnObfuscation(), m_info.obfuscation, !m_info.userHash.IsEmpty());
}

// Does nothing while a socket waits for its handshake. False means that the client was deleted,
// before the call or by a Disconnected in it.
bool CUpDownClient::TryToConnect(bool ignoreLimit)
{
	if (IsDeleted()) {
		return false;
	}
	if (const wxString obstacle = FindObstacle(ignoreLimit); !obstacle.empty()) {
		Disconnected(obstacle);
	} else if (IsConnected()) {
		ConnectionEstablished();
	} else if (m_socket == nullptr) {
		Connect();
	}
	return !IsDeleted();
}

wxString CUpDownClient::FindObstacle(bool ignoreLimit) const
{
	// The limit only concerns new sockets; whoever has one already may go on.
	if (m_socket == nullptr && !ignoreLimit && m_transfers.listensocket->TooManySockets()) {
		return "Too many connections";
	}
	if (GetCallForm() == CallForm::Impossible) {
		return "CryptLayer-Settings (Obfuscation) incompatible";
	}
	const char* obstacle = GetDest().IsValid() ? m_transfers.network.FindObstacle(GetDest()) : nullptr;
	return obstacle == nullptr ? "" : obstacle;
}

void CUpDownClient::Connect()
{
	// Until we have met, all that we know of him comes from others. A wrong user hash would hide him from us,
	// so every second call does without it.
	const bool mayBeWrong = !m_userDest.IsValid() && !GetOwnObfuscation().isRequired;
	m_isCallHidden = GetCallForm() == CallForm::Hidden && !(mayBeWrong && m_isCallHidden);
	m_isCallRepeated = false;
	OpenStream();
}

// Calls once more in the same form, and only once for each Connect. It closes the socket without
// Disconnected, so waiting packets and the states of both sides outlive the first failure.
bool CUpDownClient::RepeatCall()
{
	if (m_isCallRepeated || m_transfers.listensocket->TooManySockets()) {
		return false;
	}
	m_isCallRepeated = true;
	CloseSocket();
	OpenStream();
	return true;
}

void CUpDownClient::OpenStream()
{
	LOG_DEBUG(LogCategory::Client, "Trying to connect to " + GetDest().GetHashCodeText());
	m_socket = &m_transfers.listensocket->AddSocket(*this);
	m_socket->SetConnectionEncryption(m_isCallHidden, m_info.userHash);
	// Disconnected may delete the client, which is why TryToConnect asks IsDeleted after this.
	if (!m_socket->Call(GetDest())) {
		Disconnected("The I2P network is down");
	}
}

// A socket alone isn't enough: until the hellos are exchanged, messages and packets have to wait.
bool CUpDownClient::IsConnected() const
{
	return m_socket != nullptr && m_handshake.hasSaidHello && !m_handshake.isAnswerPending;
}

bool CUpDownClient::CheckHandshakeFinished() const
{
	if (m_handshake.isAnswerPending) {
		LOG_DEBUG(LogCategory::Client,
		    "Handshake not finished while processing packet of " + m_userDest.GetHashCodeText());
	}
	return !m_handshake.isAnswerPending;
}

// Sends what has waited for the connection. Each waiting thing is taken out of its member before
// it is sent, so a call that comes back here can't send it twice, and what is queued meanwhile
// isn't lost with the old list.
void CUpDownClient::ConnectionEstablished()
{
	if (m_chatState == ChatState::Connecting) {
		m_chatState = ChatState::Chatting;
		SendChatMessage(std::exchange(m_pendingMessage, {}));
	}
	m_download->OnConnected();
	// The download side may have deleted the client.
	if (!IsDeleted()) {
		m_upload->OnConnected();
	}
	if (std::exchange(m_mustAskForFiles, false)) {
		AskForSharedFiles();
	}
	for (auto& [packet, kind] : std::exchange(m_waitingPackets, {})) {
		SendPacket(std::move(packet), kind);
	}
}

void CUpDownClient::SendPacket(CPacket packet, Overhead kind)
{
	if (m_socket == nullptr) {
		LOG_DEBUG(
		    LogCategory::Client, "CAUGHT DEAD SOCKET IN SENDPACKET() to " + m_userDest.GetHashCodeText());
		return;
	}
	LOG_DEBUG(LogCategory::LocalClientProtocol, CFormat("Local Client: %s to %s") %
	                                                ED2KOpcodeToString(packet.GetOpCode()) %
	                                                m_userDest.GetHashCodeText());
	// Counted first, because the packet is moved away in the next step.
	m_transfers.network.statistics.AddUpOverhead(kind, packet.GetPacketSize());
	m_socket->SendPacket(std::move(packet));
}

bool CUpDownClient::SafeSendPacket(CPacket packet, Overhead kind)
{
	if (IsConnected()) {
		SendPacket(std::move(packet), kind);
		return true;
	}
	// The packet is queued before the call, so that it is there when the connection stands. If the
	// call fails at once, Disconnected throws it away with the others.
	m_waitingPackets.emplace_back(std::move(packet), kind);
	return TryToConnect(true);
}

DatagramKey CUpDownClient::GetDatagramKey() const
{
	return {.target = GetCallForm() == CallForm::Hidden ? m_info.userHash : CMD4Hash()};
}

// Ends the connection and decides whether the client is still of use. Who waits in our upload
// queue, or is a source that we wait for, stays without a socket; who is lost is noted as a dead
// source and deleted. A chat keeps him in both cases.
void CUpDownClient::Disconnected(const wxString& reason)
{
	if (IsDeleted()) {
		LOG_DEBUG(LogCategory::Client,
		    "Disconnected() called for already deleted client on ip " + m_userDest.GetHashCodeText());
		return;
	}
	// Written down now, because the calls below may change both states.
	const wxString states =
	    CFormat("D:%d U:%d") % m_download->GetDownloadState() % m_upload->GetUploadState();
	m_upload->OnDisconnected();
	m_download->OnDisconnected();
	// Judged by the states in which OnDisconnected has left both sides.
	const bool isLost = IsLost();
	if (isLost) {
		m_transfers.clientlist->AddDeadSource(*this);
	}
	// Must come before the chat state is reset below: a chat that was still connecting also keeps
	// the client.
	const bool isNeeded = m_chatState != ChatState::None ||
	                      (!isLost && (m_upload->GetUploadState() == US_ONUPLOADQUEUE || IsWaitingSource()));
	CloseSocket();
	if (m_sharedFilesRequests != 0) {
		AddLogLine(
		    CFormat(_("Failed to retrieve shared files from user '%s'")) % GetUserName(), LOG_CRITICAL);
	}
	ForgetSharedFiles();
	m_pendingMessage.clear();
	m_waitingPackets.clear();
	if (m_chatState == ChatState::Connecting) {
		m_chatState = ChatState::None;
	}
	LOG_DEBUG(LogCategory::Client, CFormat("--- %s client %s \"%s\"; Reason was %s") %
	                                   (isNeeded ? "Disconnected" : "Deleted") % states %
	                                   GetClientInfoText() % reason);
	if (!isNeeded) {
		SafeDelete();
	}
}

bool CUpDownClient::IsWaitingSource() const
{
	constexpr std::array WAITING{DS_ONQUEUE, DS_NONEEDEDPARTS, DS_TOOMANYCONNS, DS_LOWTOLOWDEST};
	return std::ranges::find(WAITING, m_download->GetDownloadState()) != WAITING.end();
}

/// Who has a slot and no connection to come is blocked.
bool CUpDownClient::IsLost() const
{
	constexpr std::array LOST{DS_CONNECTING, DS_BANNED, DS_ERROR};
	return m_upload->GetUploadState() == US_CONNECTING ||
	       std::ranges::find(LOST, m_download->GetDownloadState()) != LOST.end();
}

// Takes over a new connection from the same peer. Both sides hear of it while the old socket is
// still there. Answers to requests for shared files won't come over the new one, so with 5
// directories open the count goes back to 1 and ConnectionEstablished asks from the start.
void CUpDownClient::ReplaceSocket(CClientTCPSocket& socket)
{
	if (m_socket != nullptr) {
		m_upload->OnReconnected();
		m_download->OnReconnected();
		CloseSocket();
		if (m_sharedFilesRequests != 0) {
			m_sharedFilesRequests = 1;
			m_mustAskForFiles = true;
		}
	}
	m_socket = &socket;
	socket.SetClient(GetRef());
}

void CUpDownClient::CloseSocket()
{
	// m_socket is empty before the socket is told, and the socket lets go of the client before it
	// is removed, so neither finds the other half closed.
	if (CClientTCPSocket* socket = std::exchange(m_socket, nullptr)) {
		socket->SetClient(CClientRef());
		m_transfers.listensocket->RemoveSocket(*socket);
	}
	m_handshake = {};
	m_identification.OnDisconnected();
}

void CUpDownClient::RequestSharedFileList()
{
	if (m_sharedFilesRequests != 0) {
		LOG_DEBUG(
		    LogCategory::Client, CFormat("Requesting shared files from user %s (%s) is already in progress") %
		                             GetUserName() % m_connectDest.GetHashCodeText());
		return;
	}
	// Both are set before the call, because an existing connection leads straight to
	// ConnectionEstablished, which looks at the flag.
	m_sharedFilesRequests = 1;
	m_mustAskForFiles = true;
	TryToConnect(true);
}

void CUpDownClient::ForgetSharedFiles()
{
	m_sharedFilesRequests = 0;
	m_mustAskForFiles = false;
}

void CUpDownClient::AskForSharedFiles()
{
	SendPacket(CPacket(m_info.sharedDirectories ? OP_ASKSHAREDDIRS : OP_ASKSHAREDFILES, 0, OP_EDONKEYPROT),
	    Overhead::Other);
}

// Replaces the one open request by one for each directory. With 5 directories the count goes from
// 1 to 5, and TakeSharedFiles accepts five lists. A second list of directories is refused while
// more than one answer is open.
bool CUpDownClient::ExpectSharedFiles(unsigned directories)
{
	const bool isExpected = m_sharedFilesRequests == 1;
	m_sharedFilesRequests = isExpected ? directories : m_sharedFilesRequests;
	return isExpected;
}

bool CUpDownClient::TakeSharedFiles()
{
	// An answer that nobody has asked for; counting it would take the number below 0.
	if (m_sharedFilesRequests == 0) {
		return false;
	}
	--m_sharedFilesRequests;
	return true;
}
