#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "daemon/transfers/Peer.h"
#include "daemon/transfers/messages/Hello.h"
#include "daemon/transfers/messages/SecureIdent.h"
#include "data/MemFile.h"
#include "data/Packet.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Bytes.h"

/// A peer that sends what the test wants, whether it makes sense or not.
class ScriptedPeer {
public:
	explicit ScriptedPeer(I2PNetwork& i2p) : m_i2p(i2p), m_stream([this](auto& event) { OnEvent(event); })
	{
		m_session = MakeSocket<wxI2PSocketServer>("");
		m_home.Use(*m_session);
		EXPECT_TRUE(i2p.loop.RunUntil([&] { return m_home.IsConnected(); }));
	}

	/// Ends an earlier connection.
	void Connect(const Peer& peer)
	{
		UseNewSocket();
		m_socket->Connect(peer.GetDest(), false, m_session->GetPrivKey());
		EXPECT_TRUE(m_i2p.loop.RunUntil([&] { return m_isOpen; }));
	}
	/// Waits until somebody calls. Ends an earlier connection.
	void Accept()
	{
		UseNewSocket();
		EXPECT_TRUE(m_i2p.loop.RunUntil([&] { return m_session->AcceptWith(*m_socket); }));
	}

	void Disconnect() { m_socket.reset(); }
	/// The stream stays open, but he doesn't hear it any more.
	void Vanish()
	{
		m_socket->Notify(false);
		m_forgotten.push_back(std::move(m_socket));
	}

	void Send(CPacket packet) { Send(AsCharacters(packet.GetPacket())); }
	void Send(std::string_view bytes)
	{
		m_unsent += bytes;
		SendMore();
	}

	/// Waits for a packet with this opcode and returns its payload; "closed" when the stream ends first.
	[[nodiscard]] std::string WaitFor(uint8_t opcode)
	{
		std::string payload;
		const auto hasCome = [&] { return Take(opcode, payload); };
		if (!m_i2p.loop.RunUntil([&] { return hasCome() || m_isClosed; })) {
			return "nothing";
		}
		return m_isClosed && payload.empty() ? "closed" : payload;
	}
	/// Connects as the owner of a user hash, or as somebody who says so.
	/// @param signatures that he takes
	void Introduce(const Peer& daemon, const CMD4Hash& userHash, uint8_t signatures = ALL_SIGNATURES)
	{
		CMemFile hello;
		hello.WriteUInt8(MD4HASH_LENGTH);
		hello.WriteHash(userHash);
		hello.WriteUInt32(3);
		hello.WriteTag(CTagString(CT_NAME, "Stranger"));
		hello.WriteTag(CTagInt64(CT_PELDA_VERSION, 0x07040D05));
		hello.WriteTag(CTagInt64(CT_PELDA_MISCOPTIONS1, 0x34103212U | uint32_t{signatures} << 16));
		Connect(daemon);
		Send({hello, OP_EDONKEYPROT, OP_HELLO});
		EXPECT_GT(WaitFor(OP_HELLOANSWER).size(), 100U);
	}
	/// The daemon wants to know whether that is true: returns what has to be signed for it.
	[[nodiscard]] uint32_t WaitForChallenge()
	{
		const std::string question = WaitFor(OP_SECIDENTSTATE);
		CMemFile in(AsBytes(question));
		return ReadIdentRequest(in).value_or(IdentRequest()).challenge;
	}
	void SendPublicKey(const std::vector<uint8_t>& publicKey)
	{
		CMemFile key;
		WritePublicKey(key, publicKey);
		Send({key, OP_PELDAPROT, OP_PUBLICKEY});
	}
	/// Answers the daemon with a signature, and waits until it has examined it.
	void Prove(
	    const Peer& daemon, const RSAIdentity& identity, IdentBinding binding = IdentBinding::WholeSigner)
	{
		const uint32_t challenge = WaitForChallenge();
		SendPublicKey(identity.GetPublicKey());
		CMemFile signature;
		WriteSignature(signature, {.bytes = identity.Sign(GetSignedBytes(
		                               daemon.transfers.clientcredits->GetIdentity()->GetPublicKey(),
		                               challenge, binding, GetDest())),
		                              .binding = binding});
		Send({signature, OP_PELDAPROT, OP_SIGNATURE});
		WaitUntilRead();
	}
	/// Everything that was sent before has had its effect.
	void WaitUntilRead()
	{
		Send(CPacket(OP_PUBLICIP_REQ, 0, OP_PELDAPROT));
		EXPECT_EQ(WaitFor(OP_PUBLICIP_ANSWER).size(), CI2PAddress::RAW_SIZE);
	}

	/// How many packets with this opcode come before one with the other.
	[[nodiscard]] unsigned CountUntil(uint8_t counted, uint8_t last)
	{
		m_counted = counted;
		m_count = 0;
		EXPECT_NE(WaitFor(last), "nothing");
		return m_count;
	}
	[[nodiscard]] bool WaitForClose()
	{
		return m_i2p.loop.RunUntil([&] { return m_isClosed; });
	}

	[[nodiscard]] CI2PAddress GetDest() const { return m_session->GetLocal(); }
	/// Since his first connection.
	[[nodiscard]] std::size_t CountReceivedBytes() const { return m_receivedBytes; }

private:
	void UseNewSocket()
	{
		m_received.clear();
		m_unsent.clear();
		m_isClosed = m_isOpen = false;
		m_socket = MakeSocket<wxI2PSocketClient>();
		m_stream.Use(*m_socket);
	}

	void OnEvent(const CI2PSocketEvent& event)
	{
		if (event.GetSocketEvent() == wxSOCKET_OUTPUT) {
			SendMore();
		}
		m_isOpen |= event.GetSocketEvent() == wxSOCKET_OUTPUT;
		m_isClosed |= event.GetSocketEvent() == wxSOCKET_LOST;
		if (event.GetSocketEvent() == wxSOCKET_INPUT) {
			char buffer[4096];
			const std::size_t count = m_socket->Read(buffer, sizeof buffer);
			m_received.append(buffer, count);
			m_receivedBytes += count;
		}
	}

	void SendMore()
	{
		if (!m_unsent.empty()) {
			m_unsent.erase(0, m_socket->Write(m_unsent.data(), static_cast<uint32_t>(m_unsent.size())));
		}
	}

	/// Drops everything before the packet.
	bool Take(uint8_t opcode, std::string& payload)
	{
		while (m_received.size() >= CPacket::HEADER_SIZE) {
			CMemFile header(AsBytes(m_received));
			(void)header.ReadUInt8();
			const std::size_t size = header.ReadUInt32() - 1;
			const uint8_t found = header.ReadUInt8();
			if (m_received.size() < CPacket::HEADER_SIZE + size) {
				return false;
			}
			payload = m_received.substr(CPacket::HEADER_SIZE, size);
			m_received.erase(0, CPacket::HEADER_SIZE + size);
			m_count += found == m_counted ? 1 : 0;
			if (found == opcode) {
				return true;
			}
		}
		payload.clear();
		return false;
	}

	I2PNetwork& m_i2p;
	SocketUser m_home;
	SocketUser m_stream;
	SocketPointer<wxI2PSocketServer> m_session;
	SocketPointer<wxI2PSocketClient> m_socket;
	std::vector<SocketPointer<wxI2PSocketClient>> m_forgotten;
	std::string m_received;
	std::size_t m_receivedBytes = 0;
	std::string m_unsent;
	uint8_t m_counted = 0;
	unsigned m_count = 0;
	bool m_isOpen = false;
	bool m_isClosed = false;
};
