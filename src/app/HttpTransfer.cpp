/*
 * Downloads one file through an HTTP proxy, on the thread of the caller. Fetch makes a new Answer,
 * and so a new connection, for each address in a chain of redirections; its constructor reads the
 * head, and Save then writes the content block by block to a replacement file. Obstacles travel as
 * a thrown Failure, which FetchByHttp turns into a log line and a failed outcome. One deadline
 * covers the whole chain.
 */
#include "app/HttpTransfer.h"

#include <algorithm>
#include <array>
#include <atomic>

#include <wx/intl.h>

#include "app/HttpMessage.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/ReplaceFile.h"
#include "libs/platform/TcpStream.h"

namespace {

constexpr int MAX_REDIRECTIONS = 5;
// Tested before a block is added, so the collected text can exceed these 65536 bytes by one block
// at most.
constexpr std::size_t MAX_HEAD = std::size_t{64} << 10;

/// Why a transfer ended without a file. An empty reason is not logged: the user knows it.
struct Failure {
	wxString reason;
	bool isProxyOff = false;
};

// Returns only on success. A cancellation becomes a Failure without a reason, so it is not logged.
void Check(const std::error_code& error, const wxString& what)
{
	if (error == std::errc::operation_canceled) {
		throw Failure{};
	}
	if (error) {
		throw Failure{what + ": " + ErrorText(error)};
	}
}

/// One answer: its head, and the content that is read behind it.
class Answer {
public:
	using Clock = std::chrono::steady_clock;

	/// @param end of our time for it
	Answer(const HttpProxy& proxy, const HttpUrl& url, const std::stop_token& stop,
	    std::chrono::milliseconds patience, Clock::time_point end)
	    : m_connection(stop, patience), m_end(end)
	{
		const std::error_code error = m_connection.Connect(proxy.host.utf8_string(), proxy.port);
		// A cancellation says nothing about the proxy, so it is left to Check and doesn't set
		// isProxyOff.
		if (error && error != std::errc::operation_canceled) {
			throw Failure{
			    _("Unable to connect to the web proxy of the I2P router") + (": " + ErrorText(error)), true};
		}
		Check(error, {});
		Check(m_connection.Send(FormatHttpRequest(url)), _("Unable to connect to HTTP download server"));
		ReadHead();
		LOG_DEBUG(LogCategory::HTTP, CFormat("URL: %s, Response: %i") % url.GetText() % head.status);
	}

	/// The next bytes of the content; empty at its end.
	std::string_view Read()
	{
		// The block that ended the head may hold the first bytes of the content; they go out
		// before more is received.
		if (m_ahead.empty()) {
			ReadBlock();
		}
		// The view points into m_block, so it holds only until the next call overwrites the block.
		return std::exchange(m_ahead, {});
	}

	HttpHead head;

private:
	void ReadHead()
	{
		std::string text;
		std::size_t end = text.npos;
		while (end == text.npos) {
			ReadBlock();
			// An empty block means that the connection ended before the head did.
			if (m_ahead.empty() || text.size() > MAX_HEAD) {
				throw Failure{_("Invalid response from HTTP download server")};
			}
			text += m_ahead;
			// All the text is searched again, because the empty line may be split between two
			// blocks.
			end = FindEmptyLine(text);
		}
		const std::optional<HttpHead> parsed = ParseHttpHead(std::string_view(text).substr(0, end));
		if (!parsed) {
			throw Failure{_("Invalid response from HTTP download server")};
		}
		head = *parsed;
		// Keeps only the content in the last block. With 1000 bytes of text, a head of 880 and a
		// last block of 300, the first 180 bytes are dropped and 120 stay.
		m_ahead.remove_prefix(m_ahead.size() - (text.size() - end));
	}

	/// The position behind the first empty line.
	static std::size_t FindEmptyLine(const std::string& text)
	{
		const std::size_t strict = text.find("\r\n\r\n");
		const std::size_t lax = text.find("\n\n");
		// npos is the largest value, so the minimum is the earlier of the two line endings, or
		// npos when there is neither. Adding to npos would wrap around to a small number.
		return std::min(strict == text.npos ? strict : strict + 4, lax == text.npos ? lax : lax + 2);
	}

	void ReadBlock()
	{
		// Tested before each block, so a server that keeps sending a trickle comes to an end too.
		if (Clock::now() >= m_end) {
			Check(std::make_error_code(std::errc::timed_out), _("Unable to read from HTTP download server"));
		}
		std::size_t count = 0;
		Check(m_connection.Receive(m_block.data(), m_block.size(), count),
		    _("Unable to read from HTTP download server"));
		m_ahead = {m_block.data(), count};
	}

	platform::TcpStream m_connection;
	Clock::time_point m_end;
	std::array<char, 32768> m_block{};
	std::string_view m_ahead; ///< of the block, not used yet
};

void CheckSize(uint64_t size, uint64_t limit)
{
	if (size > limit) {
		throw Failure{CFormat(_("The file is larger than the %u bytes that are allowed")) % limit};
	}
}

/// A name of its own for every transfer, also for two with the same target.
std::string PartialName(const CPath& target)
{
	// Atomic, because transfers may run on several threads at once.
	static std::atomic<unsigned> transfers = 0;
	return target.AppendExt(CFormat(".new%u") % transfers++).GetNative();
}

void WriteContent(Answer& answer, platform::Replacement& file, uint64_t maxSize)
{
	const std::optional<uint64_t> size = answer.head.length;
	// Refuses a declared size before anything is written. Without one, the count in the loop keeps
	// to the limit.
	CheckSize(size.value_or(0), maxSize);
	uint64_t received = 0;
	// An empty `size` equals no number, so the loop then runs until the connection ends. With a
	// size it stops there, without waiting for the server to close.
	while (received != size) {
		const std::string_view bytes = answer.Read();
		if (bytes.empty()) {
			break;
		}
		received += bytes.size();
		CheckSize(received, maxSize);
		Check(file.Write(bytes.data(), bytes.size()), _("Critical error while writing downloaded file"));
	}
	// It may also be more than declared, as the last block is counted whole.
	if (size && received != *size) {
		throw Failure{CFormat(_("Expected %d bytes, but downloaded %d bytes")) % *size % received};
	}
	AddLogLine(CFormat(_("Downloaded %d bytes")) % received);
}

void Save(Answer& answer, const HttpRequest& request)
{
	// The target is replaced only by Commit, which an exception from WriteContent skips.
	platform::Replacement file(request.target.GetNative(), PartialName(request.target));
	if (file.Open(platform::ACCESS_PRIVATE)) {
		throw Failure{
		    CFormat(_("Unable to create destination file %s for download!")) % request.target.GetPrintable()};
	}
	WriteContent(answer, file, request.maxSize);
	Check(file.Commit(), _("Critical error while writing downloaded file"));
}

/// With this in a URL some routers write the name of the site into the address book of their user, also in
/// the place of the right one. His browser would then find whoever has made the URL.
void CheckNames(const HttpUrl& url)
{
	if (url.path.find("i2paddresshelper") != url.path.npos) {
		throw Failure{_("The URL would change the address book of the I2P router. Leave out what begins with "
		                "'i2paddresshelper'")};
	}
}

HttpOutcome Fetch(const HttpRequest& request, const HttpProxy& proxy, const std::stop_token& stop)
{
	// Set once, so that redirections don't extend the time.
	const Answer::Clock::time_point end = Answer::Clock::now() + request.longest;
	std::optional<HttpUrl> url = ParseHttpUrl(request.url.utf8_string());
	// Round 0 is the original address, so there are up to six requests.
	for (int redirections = 0; redirections <= MAX_REDIRECTIONS; ++redirections) {
		if (!url) {
			throw Failure{
			    _("Invalid URL for HTTP download or HTTP redirection (did you forget 'http://' ?)")};
		}
		// Inside the loop, so that the goal of a redirection is checked like the first address.
		CheckNames(*url);
		Answer answer(proxy, *url, stop, request.patience, end);
		switch (answer.head.status) {
		case 200:
			if (!answer.head.isPlain) {
				throw Failure{_("Invalid response from HTTP download server")};
			}
			// Two empty dates would compare equal, so without a known date the file is fetched.
			if (request.modified && answer.head.modified == request.modified) {
				return {HttpResult::NotNewer, {}}; // hardly more than the head has come
			}
			Save(answer, request);
			return {HttpResult::Downloaded, answer.head.modified};
		case 301:
		case 302:
		case 303:
		case 307:
		case 308:
			if (answer.head.location.empty()) {
				throw Failure{_("ERROR: Redirection code received with no URL")};
			}
			// A relative location counts from the address just asked. An unusable one leaves `url`
			// empty, which the next round reports.
			url = ResolveLocation(*url, answer.head.location);
			break;
		default:
			throw Failure{CFormat(_("The URL %s returned: %i - Error (%i)!")) % url->GetText() %
			              answer.head.status % 0};
		}
	}
	throw Failure{_("Too many HTTP redirections")};
}

} // namespace

HttpOutcome FetchByHttp(const HttpRequest& request, const HttpProxy& proxy, const std::stop_token& stop)
{
	try {
		return Fetch(request, proxy, stop);
	} catch (const Failure& failure) {
		if (!failure.reason.empty()) {
			AddLogLine(CFormat(_("Download of %s failed: %s")) % request.url % failure.reason);
		}
		return {HttpResult::Failed, {}, failure.isProxyOff};
	}
}
