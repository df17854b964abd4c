#pragma once

#include <array>
#include <string>

#include "data/MemFile.h"
#include "data/Tag.h"
#include "libs/common/ByteOrder.h"
#include "support/Hex.h"

/// Puts the numbers that the next written tags will carry into expected bytes, one for each "#".
[[nodiscard]] inline std::string WithSequence(std::string text)
{
	CMemFile file;
	CTagInt64(1, 0).WriteTo(file, EncodingUtf8);
	auto sequence = LoadLittleEndian<uint32_t>(&file.GetData()[2]);
	for (std::size_t at = text.find('#'); at != text.npos; at = text.find('#')) {
		std::array<uint8_t, 4> bytes;
		StoreLittleEndian(bytes.data(), ++sequence);
		text.replace(at, 1, HexOf(bytes));
	}
	return text;
}
