// The first messages of every connection: who the two sides are.

#include <utility>

#include "daemon/net/Network.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerList.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/messages/Hello.h"
#include "daemon/transfers/peers/ClientCreditsList.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/ClientTCPSocket.h"
#include "daemon/transfers/peers/FriendList.h"
#include "daemon/transfers/peers/PeerMessages.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/Kademlia.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Obfuscation.h"
#include "prefs/OwnNick.h"

namespace {

// From this value of SeeShare on, our hello says that shared files are hidden; with 1 it doesn't.
constexpr uint8_t NOBODY_MAY_BROWSE = 2;

// Put together anew for each message, so a changed nick or destination shows in the next one.
OwnHello GetOwnHello(const CTransfers& transfers)
{
	const OwnNode& own = transfers.network.own;
	return {.userHash = own.userHash,
	    .nick = GetOwnNick(),
	    .udpDest = own.datagramDest,
	    .hasIdentity = transfers.clientcredits->CryptoAvailable(),
	    .hidesSharedFiles = CPreferences::SeeShare >= NOBODY_MAY_BROWSE,
	    .obfuscation = GetOwnObfuscation()};
}

template <typename Write>
CPacket MakePacket(uint8_t protocol, uint8_t opcode, Write&& write)
{
	CMemFile out;
	write(out);
	return {out, protocol, opcode};
}

} // namespace

void CUpDownClient::SendHello()
{
	m_handshake.isAnswerPending = true;
	SendPacket(MakePacket(OP_EDONKEYPROT, OP_HELLO,
	               [&](CMemFile& out) { WriteHello(out, GetOwnHello(m_transfers)); }),
	    Overhead::Other);
}

void CUpDownClient::SendPeldaInfo(uint8_t opcode)
{
	SendPacket(MakePacket(OP_PELDAPROT, opcode,
	               [&](CMemFile& out) { WritePeldaInfo(out, GetOwnHello(m_transfers)); }),
	    Overhead::Other);
}

void CUpDownClient::SendOSInfo()
{
	// Noted here and not by the callers, as both OnHello and OnPeldaInfo can lead to this.
	m_handshake.isOSInfoSent = true;
	SendPacket(MakePacket(OP_PELDAPROT, OP_PELDAINFO, WriteOSInfo), Overhead::Other);
}

void CUpDownClient::OnHello(const ReceivedHello& hello)
{
	// Must be found out before ApplyHello overwrites m_info. A first hello may bring another hash
	// than the one we knew; only a second one on the same connection may not. The throw waits
	// until after ApplyHello, so CheckUserHash has seen the new hash by then.
	const bool hasChanged = m_handshake.hasSaidHello && !(m_info.userHash == hello.info.userHash);
	ApplyHello(hello);
	if (hasChanged) { // each hash costs memory
		throw CInvalidPacket("Says another user hash on the same connection");
	}
	// Without the extended part his hello doesn't set hasSentInfo. His own info does that when it
	// comes, and OnPeldaInfo then tries the identification again.
	if (!hello.isExtended && IsOfOurFamily(m_info.userHash)) {
		SendPeldaInfo(OP_PELDAINFO);
	}
	SendPacket(MakePacket(OP_EDONKEYPROT, OP_HELLOANSWER,
	               [&](CMemFile& out) { WriteHelloAnswer(out, GetOwnHello(m_transfers)); }),
	    Overhead::Other);
	if (m_info.osInfoSupport) {
		SendOSInfo();
	}
	ConnectionEstablished();
	StartIdentification();
}

void CUpDownClient::OnHelloAnswer(const ReceivedHello& hello)
{
	// Reading the flag also clears it, so each hello of ours gets one answer accepted, and a
	// second is ignored.
	if (!std::exchange(m_handshake.isAnswerPending, false)) {
		return; // nobody has asked him
	}
	ApplyHello(hello);
	StartIdentification();
	ConnectionEstablished();
}

void CUpDownClient::ApplyHello(const ReceivedHello& hello)
{
	// The destination is taken from the stream and not from the message, so the socket must still
	// be there.
	const CI2PAddress peer = m_socket->GetPeer();
	// The credits belong to the old hash, so this has to be compared before m_info is replaced.
	if (!(m_info.userHash == hello.info.userHash)) {
		LoseCredits();
	}
	ChangeKeys([&] {
		m_info = hello.info;
		m_userDest = m_connectDest = peer;
	});
	m_handshake.hasSaidHello = true;
	// Once set it stays: a later hello without the extended part doesn't take it back.
	m_handshake.hasSentInfo |= hello.isExtended;
	UpdateProgram();
	CheckUserHash();
	// Compares destination and key, and copies hash and name into the friend's record, so m_info
	// and m_userDest must be up to date by now.
	m_transfers.friendlist->Recognise(*this);
	m_transfers.clientlist->ReviveSource(*this);
	if (CPreferences::AddServerListFromClient && m_serverDest.IsValid()) {
		m_transfers.servers.serverlist->AddServer(std::make_unique<CServer>(m_serverDest));
	}
	if (m_info.udpDest.IsValid()) {
		m_transfers.kademlia.Bootstrap(m_info.udpDest);
	}
}

/// Whoever comes with another user hash than before is up to something.
void CUpDownClient::CheckUserHash()
{
	if (!m_transfers.clientlist->IsUserHashUnchanged(m_userDest, m_info.userHash)) {
		LOG_DEBUG(LogCategory::Client, CFormat("Client: %s (%s) Ban. reason: Userhash changed") %
		                                   GetUserName() % m_userDest.GetHashCodeText());
		m_upload->Ban();
	}
	m_transfers.clientlist->TrackClient(*this);
}

/// Somebody who can't prove who he is, or not to us, has the credits of whoever names his user hash.
void CUpDownClient::StartIdentification()
{
	CClientCreditsList& credits = *m_transfers.clientcredits;
	if (IsIdentified()) {
		return;
	}
	// Without a proof the credits go by the hash he names, and an empty hash gets none. Otherwise
	// both his hello and his info must have come, in whatever order: after the first of them
	// nothing happens here, and the handler of the second calls this again and starts the proof.
	if (m_info.secIdentVer == 0 || !credits.CryptoAvailable()) {
		m_credits = m_info.userHash.IsEmpty() ? nullptr : credits.GetCredit(m_info.userHash);
	} else if (m_handshake.hasSaidHello && m_handshake.hasSentInfo) {
		m_identification.Start();
	}
}

void OnHelloAnswer(CUpDownClient& client, CMemFile& in)
{
	client.OnHelloAnswer(ReadHelloAnswer(in, client.GetInfo()));
}

void CUpDownClient::OnPeldaInfo(const ReceivedInfo& received, bool isAnswer)
{
	ChangeKeys([&] { m_info = received.info; });
	UpdateProgram();
	// OS info comes under the same opcode as the ordinary info. We answer with ours once at most,
	// or two sides could go on answering each other without end. It says nothing about the
	// handshake, so the rest is left out.
	if (received.isOSInfo) {
		if (!m_handshake.isOSInfoSent) {
			SendOSInfo();
		}
		return;
	}
	m_handshake.hasSentInfo |= m_info.extProtocol;
	StartIdentification();
	// Only a question gets an answer; answering answers would never stop.
	if (!isAnswer) {
		SendPeldaInfo(OP_PELDAINFOANSWER);
	}
}

void OnPeldaInfo(CUpDownClient& client, CMemFile& in)
{
	client.OnPeldaInfo(ReadPeldaInfo(in, client.GetInfo()), false);
}

void OnPeldaInfoAnswer(CUpDownClient& client, CMemFile& in)
{
	client.OnPeldaInfo(ReadPeldaInfo(in, client.GetInfo()), true);
}

// Stands in the message table for opcodes that we know but don't act on, so that they aren't
// logged as unknown.
void OnIgnored(CUpDownClient& /*client*/, CMemFile& /*in*/) {}
