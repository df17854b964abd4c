/*
 * Exchanges datagrams with servers: pings, questions for their descriptions, and what they find
 * for us. SendPing leaves a challenge in the questions of the CServer. OnPacketReceived finds the
 * server by its address, has Reveal undo the hiding and passes the payload to a handler. OnStatus
 * takes only an answer to the open challenge, stores the figures and the key for later datagrams,
 * and every other time goes on to AskForDescription, whose answer ends in OnDescription. As this
 * state belongs to each server, questions to several of them don't mix.
 */
#include "daemon/servers/ServerUDPSocket.h"

#include "daemon/net/DatagramObfuscation.h"
#include "daemon/net/Network.h"
#include "daemon/servers/SearchList.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerConnect.h"
#include "daemon/servers/ServerDatagrams.h"
#include "daemon/servers/ServerList.h"
#include "daemon/servers/Servers.h"
#include "daemon/statistics/Statistics.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/ByteOrder.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/RandomPool.h"
#include "prefs/Preferences.h"

using std::chrono::milliseconds;

namespace {

/// Not all servers at once.
milliseconds NextPing(milliseconds now)
{
	return now + CServerUDPSocket::PING_INTERVAL - milliseconds(GetRandomUint16() % 3600);
}

} // namespace

CServerUDPSocket::CServerUDPSocket(Servers& servers)
    : CVarkUDPSocket(servers.network, "Server UDP-Socket"), m_servers(servers)
{
}

void CServerUDPSocket::Process(bool isNetworkReady)
{
	if (!isNetworkReady || !CPreferences::ConnectToED2K) {
		Close();
		// Without a time of opening, the next call that finds network and preference in order
		// opens at once.
		m_openedAt.reset();
		return;
	}
	const bool isLost = GetSocket() != nullptr && GetSocket()->GetErrorCode() != I2PError::Ok;
	// The delay counts from the last opening, not from the loss. A session that fails after 5
	// seconds waits until more than 60 have passed, one that fails after an hour is opened again
	// on the next call.
	if (!m_openedAt || (isLost && m_servers.now() - *m_openedAt > REOPEN_DELAY)) {
		Open({}); // servers know us by another one
		m_openedAt = m_servers.now();
	}
}

void CServerUDPSocket::SendUDPPacket(const CPacket& packet, const CServer& server, bool isRaw)
{
	if (!m_servers.serverconnect->IsConnected()) {
		return;
	}
	m_network.statistics.AddUpOverhead(Overhead::Server, packet.GetPacketSize());
	// The key belongs to the server and our own address together; 0 means that we have none and
	// must send in plain.
	const uint32_t key = server.GetServerKeyUDP(GetLocal());
	if (isRaw || !CPreferences::IsClientCryptLayerSupported || key == 0 || !server.AcceptsObfuscatedUDP()) {
		LOG_DEBUG(LogCategory::ServerUDP,
		    CFormat("Sending regular packet to server %s, port %u (raw = %s), OPCode 0x%02x") %
		        server.GetDest().GetHashCodeText() % server.obfuscationPortUDP % (isRaw ? "True" : "False") %
		        packet.GetOpCode());
		SendPacket(packet, server.GetDest(), {});
		return;
	}
	LOG_DEBUG(LogCategory::ServerUDP,
	    CFormat("Sending encrypted packet to server %s, UDPKey %u, port %u, original OPCode 0x%02x") %
	        server.GetDest().GetHashCodeText() % key % server.obfuscationPortUDP % packet.GetOpCode());
	// Protocol and opcode are hidden along with the payload, so all of it has to lie in one buffer
	// first.
	const auto header = packet.GetUDPHeader();
	std::vector<uint8_t> datagram(header.begin(), header.end());
	datagram.insert(datagram.end(), packet.GetPayload().begin(), packet.GetPayload().end());
	SendPacket(PacketOf(EncryptSendServer(datagram, key)), server.GetDest(), {});
}

/// A server that doesn't answer a hidden ping gets a plain one next time.
void CServerUDPSocket::SendPing(CServer& server)
{
	CServer::Questions& questions = server.questions;
	questions.pingSent = m_servers.now();
	if (!questions.isPingObfuscated && GetLocal().IsValid() && CPreferences::IsClientCryptLayerSupported) {
		const std::vector<uint8_t> ping = MakeHiddenPing();
		questions.isPingObfuscated = true;
		// The hidden ping begins with its challenge, lowest byte first: 78 56 34 12 is 0x12345678.
		// Reveal needs it to read the answer.
		questions.pingChallenge = LoadLittleEndian<uint32_t>(ping.data());
		// No waiting for a whole interval: without an answer the plain ping is due right away,
		// while OnStatus moves the time on.
		questions.nextPing = questions.pingSent;
		LOG_DEBUG(
		    LogCategory::ServerUDP, CFormat(">> Sending OP__GlobServStatReq (obfuscated) to server %s:%u") %
		                                server.GetDest().GetHashCodeText() % 0);
		// Raw, because the ping is hidden already and must not be hidden a second time with the
		// server's key.
		SendUDPPacket(PacketOf(ping), server, true);
		return;
	}
	if (questions.isPingObfuscated) {
		LOG_DEBUG(
		    LogCategory::ServerUDP, "CryptPing failed for server " + server.GetDest().GetHashCodeText());
	}
	questions.isPingObfuscated = false;
	// Lies between 0x55AA0000 and 0x55AAFFFF and so is never 0, which OnStatus takes to mean that
	// no ping is open.
	questions.pingChallenge = 0x55AA0000 + GetRandomUint16();
	questions.nextPing = NextPing(questions.pingSent);
	if (&server != m_servers.serverconnect->GetCurrentServer()) { // that one has a stream to us
		// Charged in advance, and only for the plain ping, so a server that merely can't read
		// hidden ones isn't blamed. Its next datagram sets the count back to 0.
		server.AddFailure(m_servers.now());
	}
	SendUDPPacket(MakePing(questions.pingChallenge), server);
}

void CServerUDPSocket::OnPacketReceived(const CI2PAddress& sender, std::span<uint8_t> datagram)
{
	m_network.statistics.AddDownOverhead(Overhead::Other, static_cast<uint32_t>(datagram.size()));
	// The sender's address is all that ties a datagram to a server, and the keys to read it are
	// kept there, so strangers are dropped before anything is decoded.
	CServer* const server = m_servers.serverlist->GetServerByDest(sender);
	if (server == nullptr) {
		LOG_DEBUG(LogCategory::ServerUDP,
		    "Dropped a packet of somebody who is no server: " + sender.GetHashCodeText());
		return;
	}
	const std::span<const uint8_t> plain = Reveal(datagram, *server);
	const uint8_t opcode = plain[1];
	if (plain[0] != OP_EDONKEYPROT) {
		LOG_DEBUG(LogCategory::ServerUDP,
		    CFormat("Received invalid packet, protocol (0x%x) and opcode (0x%x)") % plain[0] % opcode);
		return;
	}
	LOG_DEBUG(LogCategory::ServerUDP,
	    CFormat("Received UDP server packet from %s, opcode (0x%x)!") % sender.GetHashCodeText() % opcode);
	CMemFile payload(plain.subspan(CPacket::UDP_HEADER_SIZE));
	try {
		ProcessPacket(opcode, payload, *server);
	} catch (const CInvalidPacket& error) {
		LOG_DEBUG(LogCategory::ServerUDP, "Invalid UDP packet encountered: " + error.what());
	} catch (const CSafeIOException& error) {
		LOG_DEBUG(LogCategory::ServerUDP, "IO error while processing incoming UDP Packet: " + error.what());
	}
	// Also reached after a bad payload or an unknown opcode, since either shows that the server is
	// alive. Only a wrong protocol byte returns earlier.
	server->failedCount = 0;
}

/// Answers to a hidden ping are hidden by its challenge, all others by the server's key.
std::span<const uint8_t> CServerUDPSocket::Reveal(std::span<uint8_t> datagram, const CServer& server) const
{
	// Without an open hidden ping the challenge is 0, and the first round tries that.
	const uint32_t challenge = server.questions.isPingObfuscated ? server.questions.pingChallenge : 0;
	for (const uint32_t key : {challenge, server.GetServerKeyUDP(GetLocal())}) {
		const std::span<const uint8_t> plain = DecryptReceivedServer(datagram, key);
		// A result as long as the input means that the key didn't fit. The second test makes sure
		// that protocol and opcode are there for the caller.
		if (plain.size() != datagram.size() && plain.size() >= CPacket::UDP_HEADER_SIZE) {
			m_network.statistics.AddDownCryptOverhead(static_cast<uint32_t>(datagram.size() - plain.size()));
			return plain;
		}
	}
	// Neither key fitted, so it is taken for a plain datagram and the caller checks its protocol
	// byte.
	return datagram;
}

void CServerUDPSocket::ProcessPacket(uint8_t opcode, CMemFile& payload, CServer& server)
{
	switch (opcode) {
	case OP_GLOBSEARCHRES:
		return OnSearchResults(payload, server);
	case OP_GLOBFOUNDSOURCES:
		return OnFoundSources(payload, server);
	case OP_GLOBSERVSTATRES:
		return OnStatus(payload, server);
	case OP_SERVER_DESC_RES:
		return OnDescription(payload, server);
	default:
		LOG_DEBUG(LogCategory::ServerUDP, CFormat("Unknown Server UDP opcode %x") % opcode);
	}
}

void CServerUDPSocket::OnSearchResults(CMemFile& payload, const CServer& server)
{
	// All records are read before the first is passed on, so a datagram that breaks off halfway
	// adds no results.
	for (SearchRecord& record : ReadSearchRecords(payload)) {
		m_servers.searchlist->ProcessUDPSearchAnswer(std::move(record), server.GetDest());
	}
}

void CServerUDPSocket::OnFoundSources(CMemFile& payload, const CServer& server)
{
	// One datagram may name sources for several files, each reported on its own with the server
	// that answered.
	for (const FoundSources& found : ReadSourcesOfFiles(payload)) {
		m_servers.user->OnSourcesFound(found.file, found.sources, server.GetDest());
	}
}

void CServerUDPSocket::OnStatus(CMemFile& payload, CServer& server)
{
	const ServerStatus status = ReadServerStatus(payload);
	CServer::Questions& questions = server.questions;
	// Checked before anything is stored. The exception ends in OnPacketReceived, which logs it.
	if (questions.pingChallenge == 0 || status.challenge != questions.pingChallenge) {
		throw CInvalidPacket(CFormat("Invalid challenge on OP_GLOBSERVSTATRES packet (0x%x != 0x%x)") %
		                     status.challenge % questions.pingChallenge);
	}
	// Spends the challenge, so a repeated answer to the same ping is refused and can't spoil the
	// measured time.
	questions.pingChallenge = 0;
	questions.isPingObfuscated = false;
	questions.nextPing = NextPing(m_servers.now());
	// In milliseconds: sent at 1000 and answered at 1250 gives 250.
	server.ping = static_cast<uint32_t>((m_servers.now() - questions.pingSent).count());
	server.users = status.users;
	server.files = status.files;
	server.maxUsers = status.maxUsers;
	server.softFiles = status.softFiles;
	server.hardFiles = status.hardFiles;
	server.udpFlags = status.udpFlags;
	server.lowIdUsers = status.lowIdUsers;
	server.obfuscationPortUDP = status.obfuscationPortUDP;
	server.obfuscationPortTCP = status.obfuscationPortTCP;
	// Stored along with our address, because SendUDPPacket and Reveal ask for the key by that
	// address too.
	server.SetServerKeyUDP(status.serverKeyUDP, GetLocal());
	m_servers.serverlist->OnCountsChanged();

	// Yields the old value and flips the flag in one go, so every second status leads to a
	// question for the description.
	if (std::exchange(questions.isDescriptionNext, !questions.isDescriptionNext)) {
		AskForDescription(server);
	}
}

void CServerUDPSocket::AskForDescription(CServer& server)
{
	// Its first two bytes are a length that no plain answer begins with.
	const uint32_t challenge = uint32_t{GetRandomUint16()} << 16 | INV_SERV_DESC_LEN;
	// A new question replaces the challenge of the last one, whose late answer OnDescription then
	// drops.
	server.questions.descriptionChallenge = challenge;
	LOG_DEBUG(
	    LogCategory::ServerUDP, CFormat(">>> Sending OP__ServDescReq     to server %s, challenge %08x\n") %
	                                server.GetDest().GetHashCodeText() % challenge);
	SendUDPPacket(MakeDescriptionRequest(challenge), server);
}

void CServerUDPSocket::OnDescription(CMemFile& payload, CServer& server)
{
	const DescriptionAnswer answer =
	    ReadDescriptionAnswer(payload, (server.tcpFlags & CServer::TCP_UNICODE) != 0);
	// Some answers carry no challenge and are taken as they are. One that does must match the open
	// question, which it then closes.
	if (answer.challenge) {
		if (*answer.challenge != server.questions.descriptionChallenge) {
			return;
		}
		server.questions.descriptionChallenge = 0;
	}
	server.SetTexts(answer.description);
}
