/*
 * Takes addresses, dates and the heads of answers apart and writes the request, without touching
 * the network itself. ResolveLocation builds a full address and sends it through ParseHttpUrl, so
 * a redirection meets the same checks as an address typed by the user. The parsers shorten a view
 * from the front with TakeUntil, and answer unusable text with an empty optional.
 */
#include "app/HttpMessage.h"

#include <algorithm>
#include <cctype>
#include <ctime>
#include <iomanip>
#include <locale>
#include <sstream>

#include "libs/common/Hex.h"
#include "libs/common/Number.h"
#include "libs/common/StringFunctions.h"

namespace {

constexpr std::string_view PROTOCOL = "http://";

bool EqualsIgnoringCase(std::string_view a, std::string_view b)
{
	// std::tolower is undefined for negative values, hence the unsigned parameters.
	return std::ranges::equal(a, b,
	    [](unsigned char left, unsigned char right) { return std::tolower(left) == std::tolower(right); });
}

/// Takes everything up to the separator, which is dropped, off the front of the text.
std::string_view TakeUntil(std::string_view& text, char separator)
{
	// Without a separator find gives npos: the whole text is taken and nothing remains.
	const std::size_t end = std::min(text.find(separator), text.size());
	const std::string_view taken = text.substr(0, end);
	text.remove_prefix(std::min(end + 1, text.size()));
	return taken;
}

/// Bytes that are no ASCII characters may only travel as "%XX".
std::string EscapeNonAscii(std::string_view text)
{
	std::string result;
	for (const char c : text) {
		const auto byte = static_cast<unsigned char>(c);
		if (byte < 0x80) {
			result += c;
		} else {
			result += '%' + ToHex({&byte, 1});
		}
	}
	return result;
}

} // namespace

std::optional<HttpUrl> ParseHttpUrl(std::string_view text)
{
	text = Strip(text); // pasted addresses often have a blank or a line break there
	const bool isClean = std::ranges::none_of(text, [](unsigned char c) { return c <= ' ' || c == 0x7F; });
	if (!isClean || !EqualsIgnoringCase(text.substr(0, PROTOCOL.size()), PROTOCOL)) {
		return std::nullopt;
	}
	text.remove_prefix(PROTOCOL.size());
	text = TakeUntil(text, '#');
	const std::size_t hostEnd = std::min(text.find_first_of("/?"), text.size());
	HttpUrl url{std::string(text.substr(0, hostEnd)), EscapeNonAscii(text.substr(hostEnd))};
	if (!url.path.starts_with('/')) {
		url.path.insert(0, 1, '/');
	}
	return url.host.empty() ? std::nullopt : std::optional(url);
}

std::optional<HttpUrl> ResolveLocation(const HttpUrl& from, std::string_view location)
{
	const std::string host = std::string(PROTOCOL) + from.host;
	if (location.find("://") < location.find_first_of("/?#")) { // or an address is part of a query
		return ParseHttpUrl(location);
	}
	if (location.starts_with("//")) {
		return ParseHttpUrl("http:" + std::string(location));
	}
	if (location.starts_with('/')) {
		return ParseHttpUrl(host + std::string(location));
	}
	// The query is cut off first, as it may contain slashes: "/a/b?c=/d" leaves "/a/", and
	// "x.html" then leads to "/a/x.html".
	const std::string directory =
	    from.path.substr(0, from.path.substr(0, from.path.find('?')).rfind('/') + 1);
	return location.empty() ? std::nullopt : ParseHttpUrl(host + directory + std::string(location));
}

std::string FormatHttpRequest(const HttpUrl& url)
{
	// Version 1.0: the answer comes in one piece and the connection ends behind it.
	return "GET " + url.GetText() + " HTTP/1.0\r\nHost: " + url.host + "\r\nConnection: close\r\n\r\n";
}

std::optional<std::chrono::sys_seconds> ParseHttpDate(std::string_view text)
{
	constexpr std::size_t LENGTH = std::string_view("Sun, 06 Nov 1994 08:49:37 GMT").size();
	std::istringstream in{std::string(text)};
	// The names of days and months are English, whatever the program's locale is.
	in.imbue(std::locale::classic());
	std::tm fields{};
	in >> std::get_time(&fields, "%a, %d %b %Y %H:%M:%S GMT");
	// std::tm counts years from 1900 and months from 0: 94 and 10 are November 1994.
	const std::chrono::year_month_day date(std::chrono::year(fields.tm_year + 1900),
	    std::chrono::month(static_cast<unsigned>(fields.tm_mon) + 1),
	    std::chrono::day(static_cast<unsigned>(fields.tm_mday)));
	const std::chrono::sys_seconds time = std::chrono::sys_days(date) + std::chrono::hours(fields.tm_hour) +
	                                      std::chrono::minutes(fields.tm_min) +
	                                      std::chrono::seconds(fields.tm_sec);
	// The length refuses text behind the date, which get_time leaves unread, and ok() refuses days
	// such as 31 February.
	return in && text.size() == LENGTH && date.ok() ? std::optional(time) : std::nullopt;
}

std::optional<HttpHead> ParseHttpHead(std::string_view text)
{
	HttpHead head;
	std::string_view firstLine = TakeUntil(text, '\n');
	const std::string_view version = TakeUntil(firstLine, ' ');
	// "HTTP/1.1 200 OK" has lost its version by now, and the first three characters of "200 OK"
	// are the status.
	const std::optional<int> status = ReadNumber<int>(Strip(firstLine).substr(0, 3));
	if (!version.starts_with("HTTP/") || !status) {
		return std::nullopt;
	}
	head.status = *status;
	while (!text.empty()) {
		std::string_view line = TakeUntil(text, '\n');
		const std::string_view name = TakeUntil(line, ':');
		const std::string_view value = Strip(line);
		if (EqualsIgnoringCase(name, "Location")) {
			head.location = value;
		} else if (EqualsIgnoringCase(name, "Content-Length")) {
			head.length = ReadNumber<uint64_t>(value);
			// An unreadable length spoils the whole answer, while an unreadable date only leaves
			// `modified` empty.
			if (!head.length) {
				return std::nullopt;
			}
		} else if (EqualsIgnoringCase(name, "Last-Modified")) {
			head.modified = ParseHttpDate(value);
		} else if (EqualsIgnoringCase(name, "Transfer-Encoding")) {
			// Under another coding, such as "chunked", the bytes that follow would not be the file
			// itself.
			head.isPlain = EqualsIgnoringCase(value, "identity");
		}
	}
	return head;
}
