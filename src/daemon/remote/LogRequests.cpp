// Requests that read, empty and extend the logs.

#include "daemon/remote/ECServerSocket.h"
#include "daemon/remote/RemoteCore.h"
#include "daemon/remote/Requests.h"
#include "libs/common/Log.h"
#include "libs/ec/cpp/ECBody.h"

namespace {

/// What fits into one packet beside the headers of the tags.
constexpr std::size_t MAX_LOG_TEXT = MAX_FRAME_BODY - 1024;
// How much of the log is fetched to find its last line.
constexpr std::size_t MAX_LINE = 65536;

void AddLine(LogCategory category, const CECPacket& request)
{
	// The tag only has to be there: its value isn't read.
	const bool critical = request.GetTagByName(EC_TAG_LOG_CRITICAL) != nullptr;
	AddLogLine(category, request.GetTagByNameSafe(EC_TAG_STRING).GetStringData(), {.critical = critical});
}

} // namespace

Reply OnAddLogLine(const CECPacket& request, CECServerSocket& /*connection*/)
{
	AddLine(LogCategory::None, request);
	return CECPacket(EC_OP_NOOP);
}

Reply OnAddDebugLogLine(const CECPacket& request, CECServerSocket& /*connection*/)
{
	// Differs from OnAddLogLine in the category alone. A critical line is marked in the same way.
	AddLine(LogCategory::General, request);
	return CECPacket(EC_OP_NOOP);
}

Reply OnGetLog(const CECPacket& /*request*/, CECServerSocket& connection)
{
	// The limit leaves room for the headers, so that the text fits into one frame.
	return TextReply(EC_OP_LOG, connection.GetServices().core.GetLog(MAX_LOG_TEXT));
}

Reply OnGetDebugLog(const CECPacket& /*request*/, CECServerSocket& connection)
{
	// The same text as in OnGetLog, under another opcode: there is no separate debug log to read
	// here.
	return TextReply(EC_OP_DEBUG_LOG, connection.GetServices().core.GetLog(MAX_LOG_TEXT));
}

Reply OnGetServerLog(const CECPacket& /*request*/, CECServerSocket& connection)
{
	return TextReply(EC_OP_SERVER_LOG, connection.GetServices().core.GetServerLog());
}

Reply OnGetLastLogEntry(const CECPacket& /*request*/, CECServerSocket& connection)
{
	wxString text = connection.GetServices().core.GetLog(MAX_LINE);
	// The newline at the end has to go first, or AfterLast would find nothing behind it. "a\nb\n"
	// becomes "a\nb" and gives "b". A text without any newline comes back whole, so a log of one
	// line works too.
	if (text.EndsWith("\n")) {
		text.RemoveLast();
	}
	return TextReply(EC_OP_LOG, text.AfterLast('\n'));
}

Reply OnResetLog(const CECPacket& /*request*/, CECServerSocket& connection)
{
	connection.GetServices().core.ResetLog();
	return CECPacket(EC_OP_NOOP);
}

Reply OnResetServerLog(const CECPacket& /*request*/, CECServerSocket& connection)
{
	connection.GetServices().core.ResetServerLog();
	return CECPacket(EC_OP_NOOP);
}
