/*
 * Runs the stream to one server and acts on what comes in. ConnectToServer starts it, and
 * OnConnect and OnClosed report to serverconnect. PacketReceived counts and unpacks each packet
 * and deals with errors, while ProcessPacket chooses the handler by opcode. The handlers have the
 * payload read whole first, and only then change the CServer, the server list or what the user
 * knows. Log lines that a server can provoke at will first ask MayShowLine, whose budget is shared
 * by all sockets of the same Servers.
 */
#include "daemon/servers/ServerSocket.h"

#include <utility>

#include <wx/intl.h>

#include "daemon/net/Accounts.h"
#include "daemon/net/Network.h"
#include "daemon/servers/SearchList.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerConnect.h"
#include "daemon/servers/ServerList.h"
#include "daemon/servers/ServerPackets.h"
#include "daemon/servers/Servers.h"
#include "daemon/statistics/Statistics.h"
#include "data/DataToText.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/Clock.h"
#include "prefs/Obfuscation.h"

// The parameter has been moved from when m_serverDest is set, so that reads the member. This
// relies on m_server being declared before m_serverDest.
CServerSocket::CServerSocket(Servers& servers, std::shared_ptr<CServer> server)
    : CZQSocket(servers.network), m_servers(servers), m_server(std::move(server)),
      m_serverDest(m_server->GetDest())
{
}

bool CServerSocket::ConnectToServer(bool mayHide)
{
	if (!m_servers.network.endpoints.m_networkReady) {
		return false;
	}
	// Three must agree: the caller, the user's preference and the server. A caller can try again
	// in plain with mayHide false.
	m_isHidden = mayHide && GetOwnObfuscation().isRequested && m_server->AcceptsObfuscatedTCP();
	SetConnectionEncryption(m_isHidden, {}, true);
	wxString text =
	    CFormat(_("Connecting to %s (%s)")) % m_server->GetShortName() % m_serverDest.GetHashCodeText();
	if (m_isHidden) {
		text += " " + wxString(_("using protocol obfuscation."));
	}
	AddLogLine(text);
	// Dials the address from our list, not m_serverDest, which a login answer may replace by the
	// one that others use.
	Connect(m_server->GetDest());
	return true;
}

void CServerSocket::SendToServer(const CPacket& packet)
{
	m_servers.network.statistics.AddUpOverhead(Overhead::Server, packet.GetPacketSize());
	SendPacket(packet);
}

void CServerSocket::RequestServerList()
{
	// OnServerList ignores a list unless this is set, and clears it again, so each request lets
	// one list in.
	m_isServerListWanted = true;
	SendToServer(CPacket(OP_GETSERVERLIST, 0, OP_EDONKEYPROT));
}

void CServerSocket::OnConnect()
{
	m_servers.serverconnect->OnStreamOpen(*this);
}

void CServerSocket::OnClosed(StreamError reason)
{
	LOG_DEBUG(LogCategory::Servers, CFormat("Error in serversocket: %s(%s): %u") % m_server->GetShortName() %
	                                    m_serverDest.GetHashCodeText() % reason);
	m_servers.serverconnect->ConnectionFailed(*this);
}

bool CServerSocket::MayShowLine()
{
	return m_servers.messages.MayShowLine(m_servers.now());
}

/// We have chosen it, but it may ask for more than its share like anybody else.
std::chrono::milliseconds CServerSocket::GetPauseBefore(const CPacket& /*packet*/)
{
	return m_servers.network.accounts->GetPause(CAccounts::Kind::Chosen, GetPeer(), platform::MonotonicNow());
}

void CServerSocket::PacketReceived(const CPacket& received)
{
	constexpr uint32_t MAX_UNPACKED = 250'000;
	// Noted before any check, so even a packet that is dropped below counts as a sign of life.
	m_lastHeard = m_servers.now();
	// It needs a name to live until the function is left, by return or by exception. A nameless
	// one would end on this line.
	const CAccounts::Visit visit(
	    *m_servers.network.accounts, GetPeer(), CAccounts::Kind::Chosen, platform::MonotonicNow());
	// Unpacking changes the packet, so it works on a copy. Opcode and size are taken before that,
	// which makes the statistics count the bytes that travelled.
	CPacket packet(received);
	const uint8_t opcode = packet.GetOpCode();
	const uint32_t size = packet.GetPacketSize();
	LOG_DEBUG(LogCategory::Servers, CFormat("Server: Packet Received: Prot %x, Opcode %x, Length %u") %
	                                    packet.GetProtocol() % opcode % size);
	m_servers.network.statistics.AddDownOverhead(Overhead::Server, size);
	if (packet.GetProtocol() == OP_PACKEDPROT) {
		// The limit keeps a small packet from growing into a huge one in memory.
		if (!packet.UnPackPacket(MAX_UNPACKED)) {
			LOG_DEBUG(LogCategory::ZLib,
			    CFormat("Failed to decompress server TCP packet: protocol=0x%02x  opcode=0x%02x  size=%u") %
			        packet.GetProtocol() % opcode % size);
			return;
		}
	} else if (packet.GetProtocol() != OP_EDONKEYPROT) {
		LOG_DEBUG(LogCategory::Servers,
		    CFormat(
		        "Received server TCP packet with unknown protocol: protocol=0x%02x  opcode=0x%02x  size=%u") %
		        packet.GetProtocol() % opcode % size);
		return;
	}
	try {
		// The payload is a view into the local packet, so no handler may keep it.
		ProcessPacket(opcode, packet.GetPayload());
	} catch (const CVarkException& error) {
		if (MayShowLine()) {
			AddLogLine(CFormat(_("Bogus packet received from server: %s")) % error.what());
		}
		// A bad packet with one of these two opcodes costs only itself. With any other the
		// exception goes on to our caller.
		if (opcode != OP_SEARCHRESULT && opcode != OP_FOUNDSOURCES) {
			throw;
		}
	}
}

void CServerSocket::ProcessPacket(uint8_t opcode, std::span<const uint8_t> payload)
{
	LOG_DEBUG(LogCategory::Servers, "Server: " + ED2KOpcodeToString(opcode));
	CMemFile in(payload);
	switch (opcode) {
	case OP_REJECT:
		if (MayShowLine()) {
			AddLogLine(_("Server rejected last command"));
		}
		return m_servers.searchlist->OnRequestRejected();
	case OP_SERVERLIST:
		return OnServerList(in);
	case OP_SEARCHRESULT:
		return m_servers.searchlist->ProcessSearchAnswer(in, m_serverDest);
	case OP_SERVERSTATUS:
		return OnServerStatus(in);
	case OP_CALLBACKREQUESTED:
		return OnCallbackRequested(in);
	// Known, but nothing needs to be done. Its own case keeps it out of the log of unknown
	// opcodes.
	case OP_CALLBACK_FAIL:
		return;
	case OP_SERVERMESSAGE:
		return OnServerMessage(payload);
	case OP_IDCHANGE:
		return OnLoginAnswer(in);
	case OP_SERVERIDENT:
		return OnServerIdent(in);
	case OP_FOUNDSOURCES:
		return OnFoundSources(in, false);
	case OP_FOUNDSOURCES_OBFUSCATED:
		return OnFoundSources(in, true);
	default:
		LOG_DEBUG(LogCategory::PacketErrors, CFormat("Unknown server packet with OPcode %x") % opcode);
	}
}

void CServerSocket::OnLoginAnswer(CMemFile& payload)
{
	const LoginAnswer answer = ReadLoginAnswer(payload);
	// An answer without flags resets them to 0, whereas a port or address that isn't told leaves
	// the old one alone. The Unicode flag later decides how OnServerIdent reads texts.
	m_server->tcpFlags = answer.tcpFlags;
	if (answer.serverDest.IsValid()) {
		m_serverDest = answer.serverDest;
	}
	if (answer.obfuscationPortTCP != 0) {
		m_server->obfuscationPortTCP = answer.obfuscationPortTCP;
	}
	// Comes last, so that serverconnect finds flags, address and port already up to date.
	m_servers.serverconnect->OnLoginAnswer(*this, answer.clientId);
}

void CServerSocket::OnServerList(CMemFile& payload)
{
	// The wish is used up even if reading fails below. A list that nobody asked for, or a second
	// one, is dropped unread.
	if (!std::exchange(m_isServerListWanted, false)) {
		return;
	}
	unsigned added = 0;
	for (const CI2PAddress& destination : ReadServerAddresses(payload)) {
		auto server = std::make_unique<CServer>(destination);
		// Until the server tells its name, the list shows its address.
		server->SetListName(destination.GetHashCodeText());
		added += m_servers.serverlist->AddServer(std::move(server)) ? 1 : 0;
	}
	if (added > 0) {
		AddLogLine(CFormat(wxPLURAL("Received %d new server", "Received %d new servers", added)) % added);
	}
	if (m_servers.serverlist->SaveServerMet()) {
		AddLogLine(_("Saving of server-list completed."));
	}
}

void CServerSocket::OnServerStatus(CMemFile& payload)
{
	const ServerCounts counts = ReadServerCounts(payload);
	m_server->users = counts.users;
	m_server->files = counts.files;
	m_servers.serverlist->OnCountsChanged();
}

void CServerSocket::OnCallbackRequested(CMemFile& payload)
{
	// Too short for address and port: dropped quietly, where the reader would throw and
	// PacketReceived would pass that on.
	if (payload.GetLength() < CI2PAddress::RAW_SIZE + 2) {
		return;
	}
	m_servers.user->OnCallbackRequested(ReadCallbackRequest(payload));
}

void CServerSocket::OnServerMessage(std::span<const uint8_t> payload)
{
	const wxString versionMark = "server version";
	for (const wxString& line : ReadServerMessage(payload)) {
		// Each line costs one of the budget. When that is used up the rest of the message is lost,
		// with any name or version in it.
		if (!MayShowLine()) {
			return;
		}
		if (const wxString name = FindDynIP(line); !name.empty()) {
			m_server->SetDynIP(name);
		}
		if (line.StartsWith("ERROR")) {
			// Says which server it was, since the line itself, logged by AddLine below, doesn't
			// tell.
			AddLogLine(
			    CFormat(_("Error: %s  - %s")) % m_server->GetShortName() % m_serverDest.GetHashCodeText());
		} else if (line.StartsWith("WARNING")) {
			AddLogLine(
			    CFormat(_("Warning: %s - %s")) % m_server->GetShortName() % m_serverDest.GetHashCodeText());
		} else if (line.StartsWith(versionMark)) {
			// The mark has 14 characters and one separator follows: "server version 17.15" gives
			// "17.15". More than 64 characters are cut off.
			m_server->SetVersion(line.Mid(versionMark.length() + 1, 64).Strip());
		}
		m_servers.messages.AddLine(line);
	}
}

void CServerSocket::OnServerIdent(CMemFile& payload)
{
	constexpr uint64_t MIN_SIZE = 38;
	// A short one is logged and dropped without an exception, so it doesn't reach the error
	// handling of PacketReceived.
	if (payload.GetLength() < MIN_SIZE) {
		if (MayShowLine()) {
			AddLogLine(_("Unknown server info received! - too short"));
		}
		return;
	}
	const ServerDescription ident =
	    ReadServerIdent(payload, (m_server->tcpFlags & CServer::TCP_UNICODE) != 0);
	// The test keeps the prefix from piling up with every ident: "17.15" becomes "eFarm 17.15"
	// once. Strip removes the blank that an empty version would leave.
	if (ident.isFarm && !m_server->GetVersion().StartsWith("eFarm")) {
		m_server->SetVersion(wxString("eFarm " + m_server->GetVersion()).Strip());
	}
	m_server->SetTexts(ident);
}

void CServerSocket::OnFoundSources(CMemFile& payload, bool hasConnectOptions)
{
	// Whether options follow each address can't be seen in the payload, only from the opcode, so
	// ProcessPacket passes that in.
	const FoundSources found = ReadFoundSources(payload, hasConnectOptions);
	LOG_DEBUG(
	    LogCategory::Servers, CFormat("ServerMsg - OP_FoundSources; sources = %u") % found.sources.size());
	m_servers.user->OnSourcesFound(found.file, found.sources, m_serverDest);
}
