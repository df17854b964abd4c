#pragma once

#include <algorithm>
#include <string>

#include "daemon/net/SendQueue.h"

/// Remembers the packets by their opcodes, and how many bytes it took.
struct FakeStream : CSendQueue::CStream {
	void CryptPrepareSendData(std::vector<uint8_t>& packet) override
	{
		packets += static_cast<char>(packet[CPacket::HEADER_SIZE - 1]);
	}
	uint32_t Write(std::span<const uint8_t> bytes) override
	{
		const auto taken = static_cast<uint32_t>(std::min<std::size_t>(bytes.size(), room));
		room -= taken;
		return taken;
	}

	std::string packets;
	std::size_t room = SIZE_MAX;
};
