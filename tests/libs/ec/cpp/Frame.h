/*
 * Puts flags and body length, four bytes each and highest first, before the body; deflating comes
 * first, so the length counts the bytes that really follow.
 */
#pragma once

#include <vector>

#include "libs/common/ByteOrder.h"
#include "libs/ec/cpp/ECBody.h"

/// A packet as it travels.
[[nodiscard]] inline std::vector<uint8_t> Frame(uint32_t flags, const CECPacket& packet)
{
	std::vector<uint8_t> body = WritePacket(packet, (flags & EC_FLAG_NUMBERS_UTF8) != 0);
	if ((flags & EC_FLAG_COMPRESSED) != 0) {
		body = DeflateBody(body);
	}
	std::vector<uint8_t> frame(8);
	StoreBigEndian(std::span(frame).first(4), flags);
	StoreBigEndian(std::span(frame).last(4), body.size());
	frame.insert(frame.end(), body.begin(), body.end());
	return frame;
}
