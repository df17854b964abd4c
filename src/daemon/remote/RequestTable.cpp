/*
 * Turns the opcode of a request into a call of the handler that carries it out, and whatever comes
 * of that call into a reply packet. ProcessRequest2 has CallHandler look the opcode up in a fixed
 * table; the handler gets the packet with its arguments and the connection it came from. A reply
 * is passed on as it is, a standard or program exception becomes EC_OP_FAILED with its text, and
 * no reply at all becomes the answer for an invalid opcode. The helpers at the end are shared with
 * the handlers, which read simple arguments and build replies of one text with them.
 */
#include "daemon/remote/RequestTable.h"

#include <map>

#include <wx/intl.h>

#include "daemon/remote/Requests.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

using Handler = Reply (*)(const CECPacket&, CECServerSocket&);

// Filled during static initialization and constant from then on, so look-ups need no lock. Each
// opcode may stand here once: of two entries with the same key the map keeps one and drops the
// other without a word. Several opcodes may share a handler, which can still tell them apart by
// the opcode in the packet.
const std::map<uint8_t, Handler> HANDLERS = {
    {EC_OP_SHUTDOWN, OnShutdown},
    {EC_OP_GET_CONNSTATE, OnGetConnState},
    {EC_OP_CONNECT, OnConnect},
    {EC_OP_DISCONNECT, OnDisconnect},
    {EC_OP_I2P_CONNECT, OnI2PConnect},
    {EC_OP_I2P_DISCONNECT, OnI2PDisconnect},
    {EC_OP_I2P_RECONNECT, OnI2PReconnect},

    {EC_OP_KAD_START, OnKadStart},
    {EC_OP_KAD_STOP, OnKadStop},
    {EC_OP_KAD_UPDATE_FROM_URL, OnKadUpdateFromURL},
    {EC_OP_KAD_BOOTSTRAP_FROM_DEST, OnKadBootstrapFromDest},
    {EC_OP_GET_KAD_NODES, OnGetKadNodes},

    {EC_OP_IPFILTER_RELOAD, OnIPFilterReload},
    {EC_OP_IPFILTER_UPDATE, OnIPFilterUpdate},

    {EC_OP_GET_SERVER_LIST, OnGetServerList},
    {EC_OP_SERVER_CONNECT, OnServerConnect},
    {EC_OP_SERVER_DISCONNECT, OnServerDisconnect},
    {EC_OP_SERVER_REMOVE, OnServerRemove},
    {EC_OP_SERVER_ADD, OnServerAdd},
    {EC_OP_SERVER_UPDATE_FROM_URL, OnServerUpdateFromURL},
    {EC_OP_SERVER_SET_STATIC_PRIO, OnServerSetStaticPrio},

    {EC_OP_SEARCH_START, OnSearchStart},
    {EC_OP_SEARCH_STOP, OnSearchStop},
    {EC_OP_SEARCH_RESULTS, OnSearchResults},
    {EC_OP_SEARCH_PROGRESS, OnSearchProgress},

    {EC_OP_GET_UPDATE, OnGetUpdate},

    {EC_OP_ADD_LINK, OnAddLink},
    {EC_OP_DOWNLOAD_SEARCH_RESULT, OnDownloadSearchResult},
    {EC_OP_GET_DLOAD_QUEUE, OnGetDloadQueue},
    {EC_OP_PARTFILE_SPARE_12, OnPartFileCommand},
    {EC_OP_PARTFILE_SPARE_13, OnPartFileCommand},
    {EC_OP_PARTFILE_SPARE_14, OnPartFileCommand},
    {EC_OP_PARTFILE_SWAP_A4AF_HERE, OnPartFileCommand},
    {EC_OP_PARTFILE_TOGGLE_A4AF_AUTO, OnPartFileCommand},
    {EC_OP_PARTFILE_SWAP_A4AF_AWAY, OnPartFileCommand},
    {EC_OP_PARTFILE_PAUSE, OnPartFileCommand},
    {EC_OP_PARTFILE_RESUME, OnPartFileCommand},
    {EC_OP_PARTFILE_STOP, OnPartFileCommand},
    {EC_OP_PARTFILE_SET_PRIO, OnPartFileCommand},
    {EC_OP_PARTFILE_DELETE, OnPartFileCommand},
    {EC_OP_PARTFILE_SET_CAT, OnPartFileCommand},
    {EC_OP_RENAME_FILE, OnRenameFile},
    {EC_OP_CLEAR_COMPLETED, OnClearCompleted},
    {EC_OP_SWAP_CLIENT_TO_FILE, OnSwapClientToFile},

    {EC_OP_GET_SHARED_FILES, OnGetSharedFiles},
    {EC_OP_RELOAD_SHARED_FILES, OnReloadSharedFiles},
    {EC_OP_SHARED_SET_PRIO, OnSharedSetPrio},
    {EC_OP_SHARED_SET_COMMENT_RATING, OnSharedSetCommentRating},

    {EC_OP_GET_UPLOAD_QUEUE, OnGetUploadQueue},
    {EC_OP_FRIEND, OnFriend},

    {EC_OP_ADD_LOG_LINE, OnAddLogLine},
    {EC_OP_ADD_DEBUG_LOG_LINE, OnAddDebugLogLine},
    {EC_OP_GET_LOG, OnGetLog},
    {EC_OP_GET_DEBUG_LOG, OnGetDebugLog},
    {EC_OP_GET_SERVER_LOG, OnGetServerLog},
    {EC_OP_GET_LAST_LOG_ENTRY, OnGetLastLogEntry},
    {EC_OP_RESET_LOG, OnResetLog},
    {EC_OP_RESET_DEBUG_LOG, OnResetLog}, // there is one log for both
    {EC_OP_RESET_SERVER_LOG, OnResetServerLog},

    {EC_OP_GET_STATISTICS, OnGetStatistics},
    {EC_OP_GET_STATSGRAPHS, OnGetStatsGraphs},
    {EC_OP_GET_STATSTREE, OnGetStatsTree},

    {EC_OP_GET_PREFERENCES, OnGetPreferences},
    {EC_OP_SET_PREFERENCES, OnSetPreferences},
    {EC_OP_CREATE_CATEGORY, OnCreateCategory},
    {EC_OP_UPDATE_CATEGORY, OnUpdateCategory},
    {EC_OP_DELETE_CATEGORY, OnDeleteCategory},
};

// Gives nullopt both for an opcode that isn't in the table and for a handler that declines the
// request. The caller can't tell the two apart and answers them alike.
Reply CallHandler(const CECPacket& request, CECServerSocket& connection)
{
	const auto handler = HANDLERS.find(request.GetOpCode());
	return handler == HANDLERS.end() ? std::nullopt : handler->second(request, connection);
}

} // namespace

// Exceptions of the handlers end here, so a handler may simply throw to refuse a request. What it
// had changed before that stays changed, since nothing is rolled back.
CECPacket ProcessRequest2(const CECPacket& request, CECServerSocket& connection)
{
	LOG_DEBUG(LogCategory::ExternalConnect,
	    CFormat("External Connection: ProcessRequest2 with opcode %x") % request.GetOpCode());
	try {
		if (Reply reply = CallHandler(request, connection)) {
			// Moving the optional makes the star yield an rvalue, so the packet with its tree of
			// tags is moved out and not copied.
			return *std::move(reply);
		}
	} catch (const CVarkException& problem) {
		return TextReply(EC_OP_FAILED, problem.what());
	} catch (const std::exception& problem) {
		// These texts are plain bytes, taken as UTF-8 here. wxWidgets makes an empty string of
		// bytes that aren't valid UTF-8, and the reply is then a failure without a reason.
		return TextReply(EC_OP_FAILED, wxString::FromUTF8(problem.what()));
	}
	// Also reached when a handler in the table gave no reply, so this line in the log doesn't
	// prove that the opcode is missing there.
	AddLogLine(CFormat(_("External Connection: invalid opcode received: %#x")) % request.GetOpCode());
	return TextReply(EC_OP_FAILED, "Invalid opcode (wrong protocol version?)");
}

wxString FirstText(const CECTag& request)
{
	const auto& children = request.GetChildren();
	// A request without children gives an empty text; front() must not be called on an empty list.
	return children.empty() ? wxString() : children.front().GetStringData();
}

std::set<uint32_t> GetIds(const CECTag& request, ECTagName name)
{
	// The set drops duplicates and sorts, so an object that is named twice is handled once, and in
	// the order of the ids rather than that of the request. Ids 7, 3, 7 come out as 3, 7.
	std::set<uint32_t> ids;
	for (const CECTag& child : request.GetChildren()) {
		if (child.GetTagName() == name) {
			ids.insert(static_cast<uint32_t>(child.GetInt()));
		}
	}
	return ids;
}

CECPacket TextReply(ECOpCode opcode, const wxString& text)
{
	CECPacket reply(opcode);
	reply.AddTag(CECTag(EC_TAG_STRING, text));
	return reply;
}
