#include "libs/i2p/KeyRest.h"

#include <algorithm>
#include <map>
#include <optional>
#include <string>

#include "libs/common/Number.h"
#include "libs/common/Path.h"
#include "libs/common/TextFile.h"
#include "libs/platform/Clock.h"

using namespace std::chrono_literals;
using std::chrono::milliseconds;
using std::chrono::seconds;

namespace {

constexpr const char* IN_USE = "in use"; // else the file holds the time when the last session ended

milliseconds g_length = 10s;
std::map<wxString, milliseconds> g_ends;
std::optional<milliseconds> g_earlierEnd; // of all keys that an earlier run has used
unsigned g_sessions = 0;
CPath g_file;

seconds WallClock()
{
	return std::chrono::floor<seconds>(std::chrono::system_clock::now().time_since_epoch());
}

void Remember(const wxString& text)
{
	CTextFile file;
	if (g_file.IsOk() && file.Open(g_file, CTextFile::write)) {
		file.WriteLine(text);
	}
}

/// How long ago the last session of the earlier run ended. One that was killed may have ended just now.
seconds ReadAge()
{
	CTextFile file;
	if (!file.Open(g_file, CTextFile::read)) { // which says why
		return 0s;
	}
	const std::optional<uint32_t> end = ReadNumber<uint32_t>(file.GetNextLine().utf8_string());
	return end ? std::max(WallClock() - seconds(*end), 0s) : 0s;
}

} // namespace

void key_rest::UseFile(const CPath& file)
{
	g_file = file;
	g_earlierEnd = std::nullopt;
	if (file.FileExists()) {
		g_earlierEnd = platform::MonotonicNow() - ReadAge();
	}
}

void key_rest::SetLength(milliseconds length)
{
	g_length = length;
}

void key_rest::Begin(const wxString& privateKey)
{
	g_ends.erase(privateKey);
	if (++g_sessions == 1) {
		Remember(IN_USE);
	}
}

void key_rest::End(const wxString& privateKey)
{
	const milliseconds now = platform::MonotonicNow();
	std::erase_if(g_ends, [now](const auto& entry) { return now - entry.second >= g_length; });
	g_ends[privateKey] = now;
	if (--g_sessions == 0) {
		Remember(std::to_string(WallClock().count()));
	}
}

milliseconds key_rest::GetRest(const wxString& privateKey, milliseconds silence)
{
	const auto found = g_ends.find(privateKey);
	const std::optional<milliseconds> end = found == g_ends.end() ? g_earlierEnd : found->second;
	if (!end) {
		return 0ms;
	}
	return silence > g_length / 5 ? g_length : std::max(*end + g_length - platform::MonotonicNow(), 0ms);
}
