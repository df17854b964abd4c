#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "libs/i2p/I2PErrors.h"

/// One line of the router's SAM bridge: two words, then KEY=VALUE pairs.
struct SamReply {
	std::string line;
	std::string first;
	std::string second;
	std::map<std::string, std::string, std::less<>> values;

	/// The value, or "" when the line has none.
	[[nodiscard]] const std::string& Get(std::string_view key) const;
	[[nodiscard]] bool Is(std::string_view firstWord, std::string_view secondWord) const
	{
		return first == firstWord && second == secondWord;
	}
};

/// Never fails: what is no reply has words that nobody knows.
[[nodiscard]] SamReply ParseSamReply(std::string_view line);

/// How many bytes follow the line; 0 when it names none. Nothing when it names a size that no router sends.
[[nodiscard]] std::optional<uint32_t> GetPayloadSize(const SamReply& reply);

// What the word behind RESULT means in each kind of reply.
[[nodiscard]] I2PError GetSessionResult(std::string_view word);
[[nodiscard]] I2PError GetStreamResult(std::string_view word);
[[nodiscard]] I2PError GetNamingResult(std::string_view word);
