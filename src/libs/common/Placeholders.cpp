#include "libs/common/Placeholders.h"

#include <algorithm>
#include <array>
#include <span>
#include <string_view>

namespace {

/// The one that begins there, or the end.
Placeholders::const_iterator FindAt(std::size_t at, const wxString& text, const Placeholders& values)
{
	return std::ranges::find_if(
	    values, [&](const auto& value) { return text.compare(at, value.first.size(), value.first) == 0; });
}

bool IsShell(const wxString& word)
{
	constexpr std::array<std::string_view, 10> SHELLS{
	    "ash", "bash", "csh", "dash", "fish", "ksh", "mksh", "sh", "tcsh", "zsh"};
	return std::ranges::find(SHELLS, word.AfterLast('/').utf8_string()) != SHELLS.end();
}

/// Whether a shell reads the next word: behind "sh -c", "bash -lc", "sh -c -e" and the like, and xterm gives
/// its own shell a command that is a single word.
bool IsScriptNext(std::span<const wxString> before, bool isLast)
{
	const auto isOption = [](const wxString& word) { return word.StartsWith("-") || word.StartsWith("+"); };
	const auto announcesScript = [&](const wxString& word) {
		return isOption(word) && !word.StartsWith("--") && word.Contains("c");
	};
	const auto isTerminal = [](const wxString& word) { return word.EndsWith("xterm"); };
	const auto options = std::find_if(before.rbegin(), before.rend(), IsShell).base();
	const auto announcement = std::find_if(options, before.end(), announcesScript);
	const bool isForShell = options != before.begin() && announcement != before.end() && isOption(*options);
	if (isForShell) { // and not for the program in a file that it runs
		return std::all_of(announcement, before.end(), isOption); // else it has been there already
	}
	return isLast && !before.empty() && before.back() == "-e" && std::ranges::any_of(before, isTerminal);
}

/// Follows the quotes of a script. In "$(...)" and "`...`" they begin anew, also inside others.
class CShellQuotes {
public:
	void Read(wxUniChar character, wxUniChar before)
	{
		const wxUniChar last = m_open.empty() ? wxUniChar(0) : m_open.back();
		if (last == '\'') {
			if (character == last) {
				m_open.pop_back();
			}
		} else if ((character == last && character != '(') || (character == ')' && last == '(')) {
			m_open.pop_back();
		} else if (character == '"' || character == '`' || (character == '\'' && last != '"') ||
		           (character == '(' && (last != '"' || before == '$'))) {
			m_open.push_back(character);
		}
	}
	/// The quote in which the next character stands, or nothing.
	[[nodiscard]] wxString Get() const
	{
		const bool isQuoted = !m_open.empty() && (m_open.back() == '"' || m_open.back() == '\'');
		return isQuoted ? wxString(m_open.back()) : wxString();
	}

private:
	std::vector<wxUniChar> m_open;
};

/// "ssh" gives its words to a shell of another machine, and "su" to that of another user. Neither has our
/// variables. "rsync -e ssh" takes the names of files as they are.
bool IsForOtherShell(std::span<const wxString> before)
{
	constexpr std::array<std::string_view, 4> PROGRAMS{"rsync", "runuser", "ssh", "su"};
	const auto first = std::ranges::find_if(before, [&](const wxString& word) {
		return std::ranges::find(PROGRAMS, word.AfterLast('/').utf8_string()) != PROGRAMS.end();
	});
	return first != before.end() && first->AfterLast('/') != "rsync";
}

/// All shells read a variable in double quotes as it is.
wxString AsVariable(const Placeholders::value_type& value)
{
	return "\"$" + value.first.substr(1) + "\"";
}

wxString AsQuotedText(const Placeholders::value_type& value)
{
	wxString text = value.second;
	text.Replace("'", "'\\''");
	return "'" + text + "'";
}

/// Each value stands between two parts of the user's script, with quotes of its own.
wxString FillInScript(const wxString& script, const Placeholders& values,
    wxString (*write)(const Placeholders::value_type& value))
{
	wxString result;
	CShellQuotes quotes;
	wxUniChar before = 0;
	for (std::size_t at = 0; at < script.size();) {
		if (const auto match = FindAt(at, script, values); match != values.end()) {
			result += quotes.Get() + write(*match) + quotes.Get();
			at += match->first.size();
			continue;
		}
		const wxUniChar character = script[at++];
		result += character;
		if (character == '\\' && quotes.Get() != "'" && at < script.size()) {
			result += script[at++];
		} else {
			quotes.Read(character, before);
		}
		before = character;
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
		const std::span before(words.data(), &word); // as the user wrote them: a file may be called "ssh"
		if (IsForOtherShell(before)) {
			command.push_back(FillInScript(word, values, AsQuotedText));
			continue;
		}
		if (IsScriptNext(before, &word == &words.back())) {
			command.push_back(FillInScript(word, values, AsVariable));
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
