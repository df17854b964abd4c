#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

#include <sys/socket.h>

#include "data/MemFile.h"
#include "data/Packet.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Bytes.h"
#include "libs/i2p/I2PAddress.h"
#include "support/SamClient.h"

/// The payload that the function writes.
[[nodiscard]] inline std::vector<uint8_t> Payload(const std::function<void(CMemFile&)>& write)
{
	CMemFile file;
	write(file);
	return {file.GetData().begin(), file.GetData().end()};
}

/// The next packet that a client sends; nothing when he has gone or sends nonsense.
[[nodiscard]] inline std::optional<CPacket> ReceivePacket(SamClient& client)
{
	constexpr uint32_t MAX_UNPACKED = 250'000;
	const std::string header = client.Read(CPacket::HEADER_SIZE);
	if (header.size() != CPacket::HEADER_SIZE) {
		return std::nullopt;
	}
	const auto headerBytes = AsBytes(header).first<CPacket::HEADER_SIZE>();
	const std::string payload = client.Read(CPacket::SizeFromHeader(headerBytes));
	CPacket packet(headerBytes, {payload.begin(), payload.end()});
	if (packet.GetProtocol() == OP_PACKEDPROT && !packet.UnPackPacket(MAX_UNPACKED)) {
		return std::nullopt;
	}
	return packet;
}

inline void SendPacket(SamClient& client, uint8_t opcode, const std::vector<uint8_t>& payload)
{
	CMemFile file(payload);
	CPacket packet(file, OP_EDONKEYPROT, opcode);
	client.Send(AsCharacters(packet.GetPacket()));
}

/// A server on the stand-in router, with a thread that answers one client after another as it is told.
class FakeServer {
public:
	struct Message {
		uint8_t opcode = 0;
		std::vector<uint8_t> payload;
	};
	/// What it says to a packet with the opcode.
	using Script = std::map<uint8_t, std::vector<Message>>;

	/// @param router one with kind manners, when datagrams matter
	FakeServer(uint16_t router, const std::string& id, Script script)
	    : m_session(router, "STREAM", id), m_datagrams(router, "DATAGRAM", id + "UDP", m_session.privateKey),
	      m_script(std::move(script)), m_thread([this] { Serve(); }),
	      m_datagramThread([this] { TakeDatagrams(); })
	{
	}
	~FakeServer()
	{
		m_isEnding = true;
		HangUp();
		shutdown(m_datagrams.control.GetSocket().Get(), SHUT_RDWR);
		m_thread.join();
		m_datagramThread.join();
	}

	/// Takes the login, as client 7.
	[[nodiscard]] static Script Good()
	{
		return {{OP_LOGINREQUEST, {{OP_IDCHANGE, {7, 0, 0, 0, 0x11, 0, 0, 0}}}}};
	}

	[[nodiscard]] const std::string& GetDestination() const { return m_session.destination; }
	[[nodiscard]] CI2PAddress GetDest() const { return CI2PAddress::FromDestinationText(GetDestination()); }

	/// All packets that came so far, by their opcodes.
	[[nodiscard]] std::vector<uint8_t> GetOpcodes() const
	{
		const std::scoped_lock lock(m_mutex);
		std::vector<uint8_t> opcodes;
		for (const Message& message : m_received) {
			opcodes.push_back(message.opcode);
		}
		return opcodes;
	}
	[[nodiscard]] std::vector<uint8_t> GetLastPayload() const
	{
		const std::scoped_lock lock(m_mutex);
		return m_received.back().payload;
	}

	/// To the client that is connected.
	void Send(const Message& message)
	{
		const std::scoped_lock lock(m_mutex);
		SendPacket(*m_client, message.opcode, message.payload);
	}
	/// All datagrams that came so far.
	[[nodiscard]] std::vector<Message> GetDatagrams() const
	{
		const std::scoped_lock lock(m_mutex);
		return m_receivedDatagrams;
	}
	/// To whoever has sent the last datagram.
	void SendDatagram(const Message& message)
	{
		const std::scoped_lock lock(m_mutex);
		const std::string payload(message.payload.begin(), message.payload.end());
		m_datagrams.SendDatagram(
		    m_asker, std::string{OP_EDONKEYPROT, static_cast<char>(message.opcode)} + payload);
	}
	void HangUp()
	{
		const std::scoped_lock lock(m_mutex);
		if (m_client) {
			shutdown(m_client->GetSocket().Get(), SHUT_RDWR);
		}
	}

private:
	void Serve()
	try {
		while (!m_isEnding) {
			{
				auto client = std::make_unique<SamClient>(m_session.Accept());
				const std::scoped_lock lock(m_mutex);
				m_client = std::move(client);
			}
			if (!m_isEnding && m_client->ReadLine() == "STREAM STATUS RESULT=OK" &&
			    !m_client->ReadLine().empty()) {
				TalkTo(*m_client);
			}
		}
	} catch (const std::system_error&) { // the router has cut the connection
	}

	void TalkTo(SamClient& client)
	{
		while (const std::optional<CPacket> packet = ReceivePacket(client)) {
			const uint8_t opcode = packet->GetOpCode();
			const std::scoped_lock lock(m_mutex);
			m_received.push_back({opcode, {packet->GetPayload().begin(), packet->GetPayload().end()}});
			for (const Message& answer : m_script[opcode]) {
				SendPacket(client, answer.opcode, answer.payload);
			}
		}
	}

	void TakeDatagrams()
	try {
		for (std::string head = m_datagrams.control.ReadLine(); !head.empty();
		     head = m_datagrams.control.ReadLine()) {
			const std::size_t destination = head.find("DESTINATION=") + 12;
			const std::string datagram =
			    m_datagrams.control.Read(std::stoul(head.substr(head.find("SIZE=") + 5)));
			const std::scoped_lock lock(m_mutex);
			m_asker = head.substr(destination, CI2PAddress::TEXT_SIZE);
			m_receivedDatagrams.push_back(
			    {static_cast<uint8_t>(datagram[1]), {datagram.begin() + 2, datagram.end()}});
		}
	} catch (const std::system_error&) { // the router has cut the connection
	}

	SamSession m_session;
	SamSession m_datagrams;
	Script m_script;
	mutable std::mutex m_mutex;
	std::unique_ptr<SamClient> m_client;
	std::vector<Message> m_received;
	std::string m_asker;
	std::vector<Message> m_receivedDatagrams;
	std::atomic<bool> m_isEnding = false;
	std::thread m_thread;
	std::thread m_datagramThread;
};
