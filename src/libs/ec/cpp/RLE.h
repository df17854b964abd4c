#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

/// Codes a buffer that is sent again and again and changes a little each time: as its difference from the
/// last one, in which runs of equal bytes take three.
///
/// The coder of the sender and that of the receiver hold the same last buffer as long as each coded buffer is
/// decoded once, in order. Both start with an empty one.
class RLE_Data {
public:
	struct Coded {
		std::vector<uint8_t> bytes;
		bool changed = false; ///< false: the receiver can do without it
	};

	[[nodiscard]] Coded Encode(std::span<const uint8_t> data);
	/// Byte 0 of all values, then byte 1 of all, and so on.
	[[nodiscard]] Coded Encode(const std::vector<uint64_t>& values);
	/// One byte each; counts above 255 become 255.
	[[nodiscard]] Coded Encode(const std::vector<uint16_t>& counts);

	/// The new buffer, valid until the next call.
	[[nodiscard]] std::span<const uint8_t> Decode(std::span<const uint8_t> coded);
	[[nodiscard]] std::vector<uint64_t> DecodeValues(std::span<const uint8_t> coded);

	/// How long the coded bytes get when they are decoded: up to 85 times as long.
	[[nodiscard]] static std::size_t GetDecodedLength(std::span<const uint8_t> coded);

	/// The next buffer is coded in full. The receiver needs a fresh coder for it.
	void ResetEncoder() { m_buffer = {}; }

private:
	std::vector<uint8_t> m_buffer;
};
