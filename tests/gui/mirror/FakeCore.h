#pragma once

#include <algorithm>
#include <deque>
#include <stdexcept>
#include <utility>
#include <vector>

#include "gui/mirror/Core.h"

/// A daemon that answers when the test says so.
class FakeCore : public CCore {
public:
	void SendRequest(const CECPacket& request, OnReply onReply) override
	{
		m_waiting.push_back({request, std::move(onReply)});
	}
	[[nodiscard]] bool IsRequestQueueFull() const override { return isQueueFull; }
	[[nodiscard]] bool IsConnected() const override { return isConnected; }
	bool isQueueFull = false;
	bool isConnected = true;

	/// Answers the oldest request that still waits and has this opcode. Returns the request, for a closer
	/// look.
	CECPacket Answer(uint8_t opcode, const CECPacket& reply)
	{
		const auto request = std::ranges::find_if(
		    m_waiting, [&](const Request& each) { return each.packet.GetOpCode() == opcode; });
		if (request == m_waiting.end()) {
			throw std::logic_error("nobody has asked for this");
		}
		const Request answered = std::move(*request);
		m_waiting.erase(request);
		answered.onReply(reply);
		return answered.packet;
	}
	/// The same, with a text that says why not.
	CECPacket Refuse(uint8_t opcode, const char* reason)
	{
		CECPacket reply(EC_OP_FAILED);
		reply.AddTag(CECTag(EC_TAG_STRING, reason));
		return Answer(opcode, reply);
	}

	/// The newest request. Nobody answers any of those that wait.
	[[nodiscard]] CECPacket TakeLast()
	{
		if (m_waiting.empty()) {
			throw std::logic_error("nobody has asked for anything");
		}
		const CECPacket last = m_waiting.back().packet;
		m_waiting.clear();
		return last;
	}
	/// The opcodes of what still waits, the oldest first.
	[[nodiscard]] std::vector<uint8_t> GetWaiting() const
	{
		std::vector<uint8_t> opcodes;
		for (const Request& request : m_waiting) {
			opcodes.push_back(request.packet.GetOpCode());
		}
		return opcodes;
	}

private:
	struct Request {
		CECPacket packet;
		OnReply onReply;
	};

	std::deque<Request> m_waiting;
};

/// A tag with the tags below it.
inline CECTag WithChildren(CECTag tag, std::vector<CECTag> children)
{
	for (CECTag& child : children) {
		tag.AddTag(std::move(child));
	}
	return tag;
}

/// The answer to an update: downloads and shared files, and also the lists of clients, servers and friends.
inline CECPacket Files(std::vector<CECTag> files)
{
	return {EC_OP_SHARED_FILES, std::move(files)};
}
