/*
 * Cuts a line of the SAM bridge into words and key-value pairs and translates its results into
 * I2PError. ParseSamReply takes words off the front of the text until none is left; the other
 * functions then read the finished SamReply or one value of it.
 */
#include "libs/i2p/SamReplyParser.h"

#include <algorithm>
#include <initializer_list>
#include <utility>

#include "libs/common/Number.h"

namespace {

constexpr std::string_view SEPARATORS = " \t\n";
constexpr uint32_t MAX_PAYLOAD = 65535;

/// Takes the next word off the text, with the one separator behind it.
std::string_view TakeWord(std::string_view& text)
{
	// The search gives npos when nothing but separators is left; min makes that the whole length,
	// so an empty text gives an empty word.
	text.remove_prefix(std::min(text.find_first_not_of(SEPARATORS), text.size()));
	const std::size_t end = std::min(text.find_first_of(SEPARATORS), text.size());
	const std::string_view word = text.substr(0, end);
	text.remove_prefix(std::min(end + 1, text.size()));
	return word;
}

I2PError Find(std::string_view word, std::initializer_list<std::pair<std::string_view, I2PError>> results)
{
	for (const auto& [name, result] : results) {
		if (word == name) {
			return result;
		}
	}
	// The comparison is exact, and an empty word, as from a line without RESULT, ends here too.
	return I2PError::UnknownResult;
}

} // namespace

const std::string& SamReply::Get(std::string_view key) const
{
	// It is static because the caller gets a reference.
	static const std::string none;
	const auto found = values.find(key);
	return found == values.end() ? none : found->second;
}

SamReply ParseSamReply(std::string_view line)
{
	SamReply reply;
	reply.line = line;
	std::string_view rest = line;
	reply.first = TakeWord(rest);
	reply.second = TakeWord(rest);
	for (std::string_view word = TakeWord(rest); !word.empty(); word = TakeWord(rest)) {
		word.remove_prefix(std::min(word.find_first_not_of('='), word.size()));
		// Only the first "=" divides: "VALUE=ab==" gives the key VALUE and the value "ab==". A
		// word without one is a key with an empty value.
		const std::size_t keyEnd = std::min(word.find('='), word.size());
		const std::string key(word.substr(0, keyEnd));
		std::string value(word.substr(std::min(keyEnd + 1, word.size())));
		if (key == "MESSAGE") { // the only value with blanks: it runs to the end of the line
			// From MESSAGE="Not found" the word is MESSAGE="Not, and the rest is put back behind
			// it, quotes included. Emptying the rest also ends the loop.
			value.append(" ").append(std::exchange(rest, {}));
		}
		// Of two equal keys the later one counts.
		reply.values.insert_or_assign(key, std::move(value));
	}
	return reply;
}

std::optional<uint32_t> GetPayloadSize(const SamReply& reply)
{
	const auto found = reply.values.find("SIZE");
	if (found == reply.values.end()) {
		return 0;
	}
	const std::optional<uint32_t> size = ReadNumber<uint32_t>(found->second);
	return size && *size <= MAX_PAYLOAD ? size : std::nullopt;
}

I2PError GetSessionResult(std::string_view word)
{
	return Find(word, {
	                      {"OK", I2PError::Ok},
	                      {"DUPLICATED_DEST", I2PError::DuplicatedDestination},
	                      {"DUPLICATED_ID", I2PError::DuplicatedID},
	                      {"I2P_ERROR", I2PError::I2PFailure},
	                      {"INVALID_KEY", I2PError::InvalidKey},
	                  });
}

I2PError GetStreamResult(std::string_view word)
{
	return Find(word, {
	                      {"OK", I2PError::Ok},
	                      {"CANT_REACH_PEER", I2PError::CantReachPeer},
	                      {"I2P_ERROR", I2PError::I2PFailure},
	                      {"INVALID_KEY", I2PError::InvalidKey},
	                      {"INVALID_ID", I2PError::SessionGone},
	                      {"TIMEOUT", I2PError::Timeout},
	                  });
}

I2PError GetNamingResult(std::string_view word)
{
	return Find(word, {
	                      {"OK", I2PError::Ok},
	                      {"INVALID_KEY", I2PError::InvalidKey},
	                      {"KEY_NOT_FOUND", I2PError::KeyNotFound},
	                  });
}
