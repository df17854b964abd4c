#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

/// What a plain HTTP address names. Nothing in it can end a line of a request.
struct HttpUrl {
	std::string host; ///< with the port when there is one
	std::string path; ///< begins with "/"

	[[nodiscard]] std::string GetText() const { return "http://" + host + path; }
};

/// Nothing for another protocol or an address with blanks or control characters.
[[nodiscard]] std::optional<HttpUrl> ParseHttpUrl(std::string_view text);

/// Where a redirection leads; the location may leave out the protocol and host of the page that named it.
[[nodiscard]] std::optional<HttpUrl> ResolveLocation(const HttpUrl& from, std::string_view location);

/// The request as a proxy takes it. It is the same from everybody: a site could give each of us another time
/// of the last change, and would know us again by a question for something newer.
[[nodiscard]] std::string FormatHttpRequest(const HttpUrl& url);

/// Such as "Sun, 06 Nov 1994 08:49:37 GMT", the one form in use.
[[nodiscard]] std::optional<std::chrono::sys_seconds> ParseHttpDate(std::string_view text);

/// The part of an answer before its content.
struct HttpHead {
	int status = 0;
	std::optional<uint64_t> length; ///< of the content
	std::optional<std::chrono::sys_seconds> modified;
	std::string location;
	bool isPlain = true; ///< the content follows as it is, in one piece
};

/// Nothing when this is no answer of an HTTP server.
/// @param text up to the empty line
[[nodiscard]] std::optional<HttpHead> ParseHttpHead(std::string_view text);
