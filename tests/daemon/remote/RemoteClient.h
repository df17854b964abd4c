#pragma once

#include <string>

#include "daemon/remote/ECLogin.h"
#include "libs/ec/cpp/Frame.h"
#include "libs/ec/cpp/LoginDigest.h"
#include "libs/ec/cpp/TagNames.h"
#include "support/ByteClient.h"

[[nodiscard]] inline CECPacket LoginRequest()
{
	CECPacket request(EC_OP_AUTH_REQ);
	request.AddTag(CECTag(EC_TAG_PROTOCOL_VERSION, 0x0204U));
	return request;
}

/// @param password the digits of its digest
/// @param salt the answer to the request for a login
[[nodiscard]] inline CECPacket PasswordRequest(const wxString& password, const CECPacket& salt)
{
	CECPacket request(EC_OP_AUTH_PASSWORD);
	request.AddTag(CECTag(EC_TAG_PASSWORD_HASH,
	    GetLoginDigest(password, salt.GetTagByNameSafe(EC_TAG_PASSWORD_SALT).GetInt())));
	return request;
}

/// A remote control that asks for no capabilities: every frame starts with 00 00 00 20.
class RemoteClient {
public:
	RemoteClient(EventLoop& loop, uint16_t port) : m_bytes(loop, port) {}

	void Send(const CECPacket& request) { m_bytes.Send(Frame(EC_FLAG_MARKER, request)); }

	/// An EC_OP_AUTH_FAIL without reason when the connection ended.
	[[nodiscard]] CECPacket Receive()
	{
		const std::vector<uint8_t> body = ReceiveBody();
		return body.empty() ? CECPacket(EC_OP_AUTH_FAIL) : ReadPacket(body, false);
	}
	/// The same, not unpacked.
	[[nodiscard]] std::vector<uint8_t> ReceiveBody()
	{
		const std::vector<uint8_t> header = m_bytes.Receive(8);
		if (header.size() != 8) {
			return {};
		}
		const std::size_t length = LoadBigEndian(std::span(header).last(4));
		EXPECT_LE(length, MAX_FRAME_BODY);
		return m_bytes.Receive(length);
	}

	[[nodiscard]] CECPacket Ask(const CECPacket& request)
	{
		Send(request);
		return Receive();
	}
	[[nodiscard]] CECPacket Ask(ECOpCode opcode) { return Ask(CECPacket(opcode)); }

	/// @param password the digits of its digest
	/// @return the last reply
	CECPacket LogIn(const wxString& password, const CECPacket& request = LoginRequest())
	{
		return Ask(PasswordRequest(password, Ask(request)));
	}

	[[nodiscard]] ByteClient& Bytes() { return m_bytes; }

private:
	ByteClient m_bytes;
};

/// The first text of a reply.
[[nodiscard]] inline std::string TextOf(const CECPacket& reply)
{
	return reply.GetTagByNameSafe(EC_TAG_STRING).GetStringDataSTL();
}
