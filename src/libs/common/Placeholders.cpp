#include "libs/common/Placeholders.h"

#include <algorithm>

namespace {

/// The one that begins there, or the end.
Placeholders::const_iterator FindAt(std::size_t at, const wxString& text, const Placeholders& values)
{
	return std::ranges::find_if(
	    values, [&](const auto& value) { return text.compare(at, value.first.size(), value.first) == 0; });
}

/// Whether a shell reads the next word: behind "sh -c", "bash -lc" and the like, and xterm gives its own
/// shell a command that is a single word.
bool IsScriptNext(const std::vector<wxString>& before, bool isLast)
{
	const auto runs = [&before](const char* program) {
		return std::ranges::any_of(
		    before, [program](const wxString& word) { return word.EndsWith(program); });
	};
	const wxString option = before.empty() ? wxString() : before.back();
	return (option.Matches("-*c") && !option.StartsWith("--") && runs("sh")) ||
	       (option == "-e" && isLast && runs("xterm"));
}

/// Shells read variables in double quotes as they are, and none in single ones.
wxString FillInScript(const wxString& script, const Placeholders& values)
{
	wxString result;
	wxUniChar quote = 0; ///< the open one
	for (std::size_t at = 0; at < script.size();) {
		if (const auto match = FindAt(at, script, values); match != values.end()) {
			const wxString variable = "${" + match->first.substr(1) + "}";
			const wxString before = quote == '\'' ? "'\"" : quote == '"' ? "" : "\"";
			const wxString after = quote == '\'' ? "\"'" : before;
			result += before + variable + after;
			at += match->first.size();
			continue;
		}
		const wxUniChar character = script[at++];
		result += character;
		if (character == '\\' && quote != '\'' && at < script.size()) {
			result += script[at++];
		} else if (character == quote) {
			quote = 0;
		} else if (quote == 0 && (character == '"' || character == '\'')) {
			quote = character;
		}
	}
	return result;
}

} // namespace

wxString FillIn(const wxString& text, const Placeholders& values)
{
	wxString result;
	for (std::size_t at = 0; at < text.size();) {
		const auto match = FindAt(at, text, values);
		if (match == values.end()) {
			result += text[at++];
		} else {
			result += match->second;
			at += match->first.size();
		}
	}
	return result;
}

std::vector<wxString> FillInCommand(const std::vector<wxString>& words, const Placeholders& values)
{
	std::vector<wxString> command;
	bool hasScript = false;
	for (const wxString& word : words) {
		if (IsScriptNext(command, &word == &words.back())) {
			command.push_back(FillInScript(word, values));
			hasScript = true;
			continue;
		}
		const wxString filled = FillIn(word, values);
		const bool looksLikeOption = filled.StartsWith("-") && !word.StartsWith("-");
		command.push_back(looksLikeOption ? "./" + filled : filled);
	}
	if (hasScript) {
		std::vector<wxString> variables{"env"};
		for (const auto& [placeholder, value] : values) {
			variables.push_back(placeholder.substr(1) + "=" + value);
		}
		command.insert(command.begin(), variables.begin(), variables.end());
	}
	return command;
}
