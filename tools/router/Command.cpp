#include "router/Command.h"

#include <charconv>

namespace {

constexpr std::string_view BLANKS = " \t\r";

/// Takes the next word off the front; blanks inside double quotes belong to it.
std::string TakeWord(std::string_view& rest)
{
	rest.remove_prefix(std::min(rest.find_first_not_of(BLANKS), rest.size()));
	std::string word;
	bool quoted = false;
	std::size_t used = 0;
	for (; used < rest.size() && (quoted || BLANKS.find(rest[used]) == BLANKS.npos); ++used) {
		if (rest[used] == '"') {
			quoted = !quoted;
		} else {
			word += rest[used];
		}
	}
	rest.remove_prefix(used);
	return word;
}

} // namespace

std::string Command::Get(std::string_view key) const
{
	const auto found = values.find(key);
	return found == values.end() ? "" : found->second;
}

std::optional<std::size_t> Command::GetNumber(std::string_view key) const
{
	const std::string text = Get(key);
	const char* end = text.data() + text.size();
	std::size_t number = 0;
	const auto [parsed, error] = std::from_chars(text.data(), end, number);
	return error == std::errc() && parsed == end ? std::optional(number) : std::nullopt;
}

Command ReadCommand(std::string_view line)
{
	Command command;
	command.name = TakeWord(line);
	command.name += " " + TakeWord(line);
	for (std::string word = TakeWord(line); !word.empty(); word = TakeWord(line)) {
		const std::size_t equals = word.find('=');
		const std::string value = equals == word.npos ? "" : word.substr(equals + 1);
		command.values.insert_or_assign(word.substr(0, equals), value);
	}
	return command;
}
