/*
 * Carries the messages of one peer to his CUpDownClient, and decides how long they may be, how
 * soon they are handled and when the stream ends. PacketReceived passes each packet to
 * ProcessPacket. A hello goes on through OnHello and Meet, which links a client, and other
 * messages are refused until that has happened. What the client is doing at the moment, read
 * through GetKind and IsWanted, sets the limits for the next packet. CheckTimeOut has to be called
 * repeatedly, as it also takes up a hello that was put aside.
 */
#include "daemon/transfers/peers/ClientTCPSocket.h"

#include <exception>
#include <utility>

#include "daemon/net/IPFilter.h"
#include "daemon/net/Network.h"
#include "daemon/statistics/Statistics.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/ListenSocket.h"
#include "daemon/transfers/peers/MessageTable.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/UploadQueue.h"
#include "daemon/transfers/uploads/UploadSession.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "data/DataToText.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/Clock.h"

namespace {

constexpr std::chrono::minutes TIME_OUT{6};
constexpr std::chrono::minutes CHAT_TIME_OUT = 2 * TIME_OUT;
constexpr std::chrono::minutes HELLO_TIME_OUT{2};
/// Until everything has gone out that isn't file data. A few bytes now and then keep no answer in our memory.
constexpr std::chrono::minutes FETCH_TIME_OUT{20};
/// For somebody whom we call. Routers open a stream also to nobody.
constexpr std::chrono::minutes CALL_TIME_OUT{1};
/// Then he is called once more.
constexpr std::chrono::seconds FIRST_STREAM_TIME_OUT{20};
/// Two who call each other at the same time know it by then.
constexpr std::chrono::seconds CROSSING_TIME{20};

/// What no peer needs more of in a packed message.
constexpr uint32_t MAX_UNPACKED = 250'000;

/// Bytes of answers. Whoever has more to fetch doesn't get another one yet.
constexpr std::size_t MANY_ANSWERS = 500'000;
constexpr std::chrono::milliseconds PAUSE_TO_FETCH{500};
constexpr std::chrono::milliseconds PAUSE_TO_UNPACK{100};

wxString GetReasonText(StreamError reason, const wxString& peer)
{
	switch (reason) {
	case ZQS_OK:
		return peer + "closed connection.";
	case ZQS_LOST:
		return peer + " caused a wxSOCKET_LOST event.";
	case ZQS_ERR_BAD_PROTOCOL:
		return "Unknown protocol";
	default:
		return CFormat("%s caused an error: %u. Disconnecting client!") % peer % reason;
	}
}

} // namespace

CClientTCPSocket::CClientTCPSocket(CTransfers& transfers)
    : CZQSocket(transfers.network), m_transfers(transfers), m_begin(transfers.Now())
{
}

bool CClientTCPSocket::Call(const CI2PAddress& peer)
{
	// The call is made with the private key of the listen socket, so without a working one there
	// is nothing to call from.
	const auto& listener = m_transfers.network.endpoints.listensocket;
	if (listener == nullptr || !listener->IsOk()) {
		return false;
	}
	Connect(peer, false, listener->GetPrivKey());
	return true;
}

wxString CClientTCPSocket::GetPeerText() const
{
	const wxString name = m_client.IsLinked() ? m_client->GetUserName() : wxString();
	return (name.empty() ? wxString("An unnamed client") : "Client '" + name + "'") +
	       (CFormat(" (hashDest: %s)") % GetPeer().GetHashCodeText());
}

void CClientTCPSocket::Disconnect(const wxString& reason)
{
	// A client ends the connection himself, as he has more to tidy up. Without one, the listen
	// socket removes its socket directly. The methods here do nothing more with the socket after
	// this call.
	if (m_client.IsLinked()) {
		m_client->Disconnected(reason);
	} else {
		LOG_DEBUG(LogCategory::Client, GetPeerText() + ": " + reason);
		m_transfers.listensocket->RemoveSocket(*this);
	}
}

std::chrono::milliseconds CClientTCPSocket::GetAge() const
{
	return m_transfers.Now() - m_begin;
}

bool CClientTCPSocket::HasWaited() const
{
	return GetAge() > CROSSING_TIME;
}

void CClientTCPSocket::CheckTimeOut()
{
	// MeetClient left this stream unlinked in favour of our own call. After the crossing time
	// HasWaited is true, so a second Meet takes this stream instead. The hello is emptied first,
	// so it is answered only once. If our call did connect, this stream stays without a client and
	// falls to the hello time-out.
	if (m_waitingHello && HasWaited()) {
		const CUpDownClient* called = m_transfers.clientlist->FindClientByDest(GetPeer());
		if (called == nullptr || !called->IsConnected()) {
			Meet(*std::exchange(m_waitingHello, {}));
			return;
		}
	}
	// Moves on only while nothing but file data is waiting. A peer who fetches a few bytes now and
	// then stays active, but doesn't move this time.
	if (!HasControl()) {
		m_lastFetched = m_transfers.Now();
	}
	const bool isCalled = m_client.IsLinked() && !m_client->IsConnected();
	// From 20 seconds on, a call without an answer may be repeated, and then this check is over.
	// If RepeatCall refuses, a call that is 25 seconds old stays, and ends once it is older than a
	// minute.
	if (isCalled && GetAge() > FIRST_STREAM_TIME_OUT && m_client->RepeatCall()) {
		return;
	}
	// Somebody whom we call has one minute, and a caller without a client has two. For a connected
	// client neither applies, only the limits on fetching and silence.
	const bool isUnanswered =
	    isCalled ? GetAge() > CALL_TIME_OUT : !m_client.IsLinked() && GetAge() > HELLO_TIME_OUT;
	const bool isChatting = m_client.IsLinked() && m_client->IsChatting();
	// Two clocks are used here: m_lastFetched comes from the clock of the transfers, the last
	// activity from the monotonic one. Each must be compared with its own.
	if (isUnanswered || m_transfers.Now() - m_lastFetched > FETCH_TIME_OUT ||
	    platform::MonotonicNow() - GetLastActivity() > (isChatting ? CHAT_TIME_OUT : TIME_OUT)) {
		Disconnect("Timeout");
	}
}

void CClientTCPSocket::OnConnect()
{
	// Only a socket that has its client already, as for a call of ours, speaks first. An incoming
	// peer has to send his hello before he gets anything.
	if (m_client.IsLinked()) {
		m_client->SendHello();
	}
}

void CClientTCPSocket::OnFileDataSent()
{
	// The state is the guard for the session, which is used without a check for null.
	if (m_client.IsLinked() && m_client->Upload().GetUploadState() == US_UPLOADING) {
		m_client->Upload().GetSession()->SendBlocks();
	}
}

void CClientTCPSocket::OnClosed(StreamError reason)
{
	Disconnect(GetReasonText(reason, GetPeerText()));
}

bool CClientTCPSocket::IsWanted(const CPacket& packet) const
{
	// Both conditions count: file data that comes when we aren't downloading from him is treated
	// like any other message, with its pauses and its account.
	return m_client.IsLinked() && m_client->Download().GetDownloadState() == DS_DOWNLOADING &&
	       IsFileData(packet.GetProtocol(), packet.GetOpCode());
}

CAccounts::Kind CClientTCPSocket::GetKind() const
{
	// Asked anew for each packet, so the kind follows the state of the client. Waiting in our
	// upload queue isn't enough, only uploading is.
	const bool isChosen = m_client.IsLinked() && (m_client->IsFriend() || m_client->IsChatting() ||
	                                                 m_client->Download().GetDownloadState() != DS_NONE ||
	                                                 m_client->Upload().GetUploadState() == US_UPLOADING);
	return isChosen ? CAccounts::Kind::Chosen : CAccounts::Kind::Stream;
}

bool CClientTCPSocket::IsInUse() const
{
	if (!m_client.IsLinked()) {
		return false;
	}
	const DownloadSide& download = m_client->Download();
	const std::optional<std::chrono::milliseconds> asked = download.GetLastAskedTime();
	// Somebody who was never asked isn't awaited. Otherwise he counts as in use for one minute
	// after the question, as long as a call may take.
	const bool isAwaited = asked && m_transfers.Now() - *asked <= CALL_TIME_OUT;
	return isAwaited || (download.GetDownloadState() == DS_DOWNLOADING && !IsDripping()) ||
	       m_client->Upload().GetSession() != nullptr || m_client->OwesSharedFiles() ||
	       m_client->IsChatting() || m_client->IsFriend();
}

bool CClientTCPSocket::IsServed() const
{
	return m_client.IsLinked() && m_transfers.uploadqueue->IsOnUploadQueue(*m_client) && !HasControl();
}

bool CClientTCPSocket::IsDripping() const
{
	constexpr std::chrono::seconds PAUSE{20};
	return m_client.IsLinked() && m_client->Download().GetDownloadState() == DS_DOWNLOADING &&
	       m_client->Download().GetTransfer().HasPaused(PAUSE, m_transfers.Now());
}

/// Only a list of shared files may be very long, and nobody sends one unasked.
uint32_t CClientTCPSocket::GetMaxPayload() const
{
	constexpr uint32_t LONGEST_QUESTION = 50'000;
	constexpr uint32_t LONGEST_ANSWER = 500'000; // the hashes of a file, or hundreds of sources
	// Comes first, because this answer may exceed both other limits. Otherwise a chosen peer may
	// send up to 500,000 bytes in a message, and a stranger up to 50,000.
	if (m_client.IsLinked() && m_client->OwesSharedFiles()) {
		return CPacketReader::MAX_PAYLOAD;
	}
	return GetKind() == CAccounts::Kind::Stream ? LONGEST_QUESTION : LONGEST_ANSWER;
}

std::chrono::milliseconds CClientTCPSocket::GetPauseBefore(const CPacket& packet)
{
	// Wanted file data never waits for the account of the peer. Only its compressed form may be
	// held back, until the download queue has room to unpack it.
	if (IsWanted(packet)) {
		const bool mustWait =
		    packet.GetOpCode() == OP_COMPRESSEDPART && !m_transfers.downloadqueue->GetBudget().MayUnpack();
		return mustWait ? PAUSE_TO_UNPACK : std::chrono::milliseconds(0);
	}
	// Stops reading questions while their answers pile up: with 600,000 bytes still to be fetched,
	// the next packet waits for half a second.
	if (GetWaitingControl() > MANY_ANSWERS) {
		return PAUSE_TO_FETCH;
	}
	return m_transfers.network.accounts->GetPause(GetKind(), GetPeer(), platform::MonotonicNow());
}

void CClientTCPSocket::PacketReceived(const CPacket& packet)
{
	// Being declared outside the if, the visit lasts until the function returns, so it covers the
	// handling and also a failure. The kind is taken beforehand, since the message may change it.
	std::optional<CAccounts::Visit> visit;
	if (!IsWanted(packet)) {
		visit.emplace(*m_transfers.network.accounts, GetPeer(), GetKind(), platform::MonotonicNow());
	}
	wxString fault;
	// No exception leaves this function. The return ends the good case, so everything below the
	// handlers runs only after a failure.
	try {
		ProcessPacket(packet);
		return;
	} catch (const CVarkException& e) {
		fault = e.what();
	} catch (const std::exception& e) {
		fault = wxString::FromUTF8(e.what());
	} catch (...) {
		fault = "Unknown error";
	}
	LOG_DEBUG(LogCategory::PacketErrors, CFormat("Caught %s\nOn packet (%s, %s), size %u\tClientData: %s\n") %
	                                         fault % ED2KOpcodeToString(packet.GetProtocol()) %
	                                         ED2KOpcodeToString(packet.GetOpCode()) % packet.GetPacketSize() %
	                                         GetPeerText());
	// The error state is set before the disconnect, so that it is already in place when the client
	// handles his end.
	if (m_client.IsLinked()) {
		m_client->Download().SetDownloadState(DS_ERROR);
	}
	Disconnect("Caught exception on CClientTCPSocket::ProcessPacket");
}

void CClientTCPSocket::ProcessPacket(const CPacket& received)
{
	const uint8_t protocol = received.GetProtocol();
	std::optional<CPacket> unpacked;
	if (protocol == OP_PACKEDPROT || protocol == OP_ED2KV2PACKEDPROT) {
		// The received packet is const, so a copy is unpacked, and only when it is packed at all.
		// A failure here drops the message but keeps the connection, whereas an exception would
		// end it.
		unpacked = received;
		if (!unpacked->UnPackPacket(MAX_UNPACKED, true)) {
			LOG_DEBUG(LogCategory::ZLib, "Failed to decompress client TCP packet.");
			return;
		}
	}
	const CPacket& packet = unpacked ? *unpacked : received;
	if (unpacked && IsFileData(packet.GetProtocol(), packet.GetOpCode())) {
		// He would earn credits for more than has travelled.
		throw CInvalidPacket("Packs file data, which has a packed form of its own");
	}
	CMemFile in(packet.GetPayload());
	// Tested after unpacking and before the check for a client, because the hello is what links
	// one. A later hello is accepted as well.
	if (packet.GetProtocol() == OP_EDONKEYPROT && packet.GetOpCode() == OP_HELLO) {
		OnHello(in);
		return;
	}
	if (!m_client.IsLinked()) {
		throw CInvalidPacket("Asks for something without saying hello");
	}
	HandleMessage(*m_client, packet.GetProtocol(), packet.GetOpCode(), in);
}

void CClientTCPSocket::OnHello(CMemFile& in)
{
	LOG_DEBUG(
	    LogCategory::RemoteClientProtocol, "Remote Client: OP_HELLO from " + GetPeer().GetHashCodeText());
	m_transfers.network.statistics.AddDownOverhead(Overhead::Other, static_cast<uint32_t>(in.GetLength()));
	const ReceivedHello hello = ReadHello(in);
	if (m_transfers.network.ipfilter->IsFiltered(GetPeer().hashCode())) { // the lists may be newer than he
		Disconnect("IPFilter");
		return;
	}
	Meet(hello);
}

void CClientTCPSocket::Meet(const ReceivedHello& hello)
{
	// A repeated hello goes to the client who is linked already, without another search.
	if (!m_client.IsLinked()) {
		m_client = m_transfers.clientlist->MeetClient(*this);
	}
	if (m_client.IsLinked()) {
		m_client->OnHello(hello);
	} else {
		// Kept as a copy until CheckTimeOut knows whether our own call has reached him.
		m_waitingHello = hello;
	}
}
