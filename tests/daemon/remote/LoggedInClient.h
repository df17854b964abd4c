#pragma once

#include <gtest/gtest.h>

#include "RemoteClient.h"
#include "RemoteServer.h"

/// A remote control that has logged in.
class LoggedInClient : public testing::Test {
protected:
	LoggedInClient() { client.LogIn(RemoteServer::Password()); }

	/// @param tags the children of the request
	template <typename... Tags>
	CECPacket Ask(ECOpCode opcode, Tags... tags)
	{
		CECPacket request(opcode);
		(request.AddTag(std::move(tags)), ...);
		return client.Ask(request);
	}
	static CECTag Detail(ECDetailLevel level) { return {EC_TAG_DETAIL_LEVEL, static_cast<uint8_t>(level)}; }

	RemoteServer server;
	RemoteClient client{server.loop, server.Port()};
};
