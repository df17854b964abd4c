// Requests that follow the daemon's statistics.

#include "app/Version.h"
#include "daemon/net/BanList.h"
#include "daemon/net/Network.h"
#include "daemon/remote/ECConnStateTag.h"
#include "daemon/remote/ECServerSocket.h"
#include "daemon/remote/Requests.h"
#include "daemon/servers/ServerList.h"
#include "daemon/servers/Servers.h"
#include "daemon/statistics/Statistics.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadQueue.h"
#include "kademlia/kademlia/Kademlia.h"
#include "libs/common/ByteOrder.h"
#include "prefs/Preferences.h"

namespace {

// Together these keep one reply from growing without bound when a remote control has much of the
// log to catch up on. Both limits are checked before a line is read, so the last line may go past
// the limit for the text. Sixteen lines of 65536 characters make exactly 1048576, and a
// seventeenth is left for the next request.
constexpr int MAX_LOG_LINES = 200;
constexpr std::size_t MAX_LOG_TEXT = std::size_t{1} << 20;
// Longer lines are cut in the reply, but count with their full length towards the limit above.
constexpr std::size_t MAX_LINE = 65536;

// Drops the fraction, so 1536.9 becomes 1536. The step through 64 bits matters for large rates:
// converting a double straight to a type that can't hold it is undefined, whereas the narrowing of
// an integer wraps, so 5000000000 becomes 705032704.
uint32_t WholeBytes(double rate)
{
	return static_cast<uint32_t>(static_cast<uint64_t>(rate));
}

// Gives the tag a number of 32 bits whatever the width of size_t on the platform.
CECTag CountTag(ECTagName name, std::size_t count)
{
	return {name, static_cast<uint32_t>(count)};
}

/// What the log has got since this remote control asked last, up to a number of lines.
void AddLogLines(CECPacket& reply, CLogFileReader& logReader)
{
	CECTag lines = CECEmptyTag(EC_TAG_STATS_LOG_LINES);
	wxString line;
	std::size_t length = 0;
	// GetString stands last on purpose: it takes a line from the reader, and a line taken after a
	// limit was reached would never be sent. This way it is the first one of the next reply.
	for (int i = 0; i < MAX_LOG_LINES && length < MAX_LOG_TEXT && logReader.GetString(line); ++i) {
		lines.AddTag(CECTag(EC_TAG_STRING, line.Left(MAX_LINE)));
		length += line.length();
	}
	// With nothing new in the log the tag is left out altogether, not sent empty.
	if (!lines.GetChildren().empty()) {
		reply.AddTag(std::move(lines));
	}
}

// Not free of side effects: it moves the reader of this connection forward, so each line of the
// log goes to a remote control once.
void AddDetails(CECPacket& reply, const RemoteServices& services, CLogFileReader& logReader)
{
	const CStatistics& statistics = services.statistics;
	const CTransfers& transfers = services.transfers;
	reply.AddTag(CECTag(EC_TAG_STATS_UP_OVERHEAD, WholeBytes(statistics.GetUpOverheadRate())));
	reply.AddTag(CECTag(EC_TAG_STATS_DOWN_OVERHEAD, WholeBytes(statistics.GetDownOverheadRate())));
	reply.AddTag(CountTag(EC_TAG_STATS_BANNED_COUNT, transfers.network.bans->GetCount()));
	AddLogLines(reply, logReader);
	reply.AddTag(CECTag(EC_TAG_STATS_TOTAL_SENT_BYTES, statistics.GetAllTimeUploaded()));
	reply.AddTag(CECTag(EC_TAG_STATS_TOTAL_RECEIVED_BYTES, statistics.GetAllTimeDownloaded()));
	reply.AddTag(CountTag(EC_TAG_STATS_SHARED_FILE_COUNT, transfers.sharedfiles->GetCount()));
}

/// By which a remote control sees that what it knows of them is old.
void AddNumbers(CECPacket& reply, CECServerSocket& connection)
{
	const CPreferences& preferences = connection.GetServices().preferences;
	reply.AddTag(CECTag(EC_TAG_SETTINGS_NUMBER, preferences.GetSettingsNumber()));
	reply.AddTag(CECTag(EC_TAG_CATEGORIES_NUMBER, preferences.GetCategoriesNumber()));
	// This number belongs to the connection, while the two before it come from the preferences
	// that all connections share.
	reply.AddTag(CECTag(EC_TAG_SEARCH_NUMBER, connection.GetSearchNumber()));
}

void AddSummary(CECPacket& reply, const RemoteServices& services)
{
	const CStatistics& statistics = services.statistics;
	reply.AddTag(CECTag(EC_TAG_STATS_UL_SPEED, WholeBytes(statistics.GetUploadRate())));
	reply.AddTag(CECTag(EC_TAG_STATS_DL_SPEED, WholeBytes(statistics.GetDownloadRate())));
	// The limits are stored in units of 1024 bytes and sent in bytes, like the speeds above: 50
	// becomes 51200.
	reply.AddTag(CECTag(EC_TAG_STATS_UL_SPEED_LIMIT, CPreferences::MaxUpload * 1024U));
	reply.AddTag(CECTag(EC_TAG_STATS_DL_SPEED_LIMIT, CPreferences::GetDownloadLimit() * 1024U));
	reply.AddTag(CountTag(EC_TAG_STATS_UL_QUEUE_LEN, services.transfers.uploadqueue->GetWaitingCount()));
	reply.AddTag(CECTag(EC_TAG_STATS_FOUND_SOURCES, statistics.GetFoundSourceCount()));
}

// The users and files of both networks are in every reply that gets here. What follows the check
// describes our own Kademlia node, and is left out while it isn't connected.
void AddNetworks(CECPacket& reply, const CTransfers& transfers)
{
	const Kademlia::CKademlia& kademlia = transfers.kademlia;
	const NetworkStatus servers = transfers.servers.serverlist->GetStatus();
	reply.AddTag(CECTag(EC_TAG_STATS_ED2K_USERS, static_cast<uint32_t>(servers.usersOnWorkingServers)));
	reply.AddTag(CECTag(EC_TAG_STATS_KAD_USERS, kademlia.GetKademliaUsers()));
	reply.AddTag(CECTag(EC_TAG_STATS_ED2K_FILES, static_cast<uint32_t>(servers.filesOnWorkingServers)));
	reply.AddTag(CECTag(EC_TAG_STATS_KAD_FILES, kademlia.GetKademliaFiles()));
	if (!kademlia.IsConnected()) {
		return;
	}
	const Kademlia::IndexCounts index = kademlia.GetIndexCounts();
	const auto& ownDest = transfers.network.own.datagramDest.GetRaw();
	reply.AddTag(CECTag(EC_TAG_STATS_KAD_FIREWALLED_UDP, uint8_t{0})); // the router lets everybody through
	reply.AddTag(CECTag(EC_TAG_STATS_KAD_INDEXED_SOURCES, index.sources));
	reply.AddTag(CECTag(EC_TAG_STATS_KAD_INDEXED_KEYWORDS, index.keywords));
	reply.AddTag(CECTag(EC_TAG_STATS_KAD_INDEXED_NOTES, index.notes));
	reply.AddTag(CECTag(EC_TAG_STATS_KAD_INDEXED_LOAD, index.loads));
	// The field has room for 32 bits, far fewer than an I2P destination has, so its first four
	// bytes stand for it. Bytes 1, 2, 3, 4 give 0x01020304, on machines of either byte order.
	reply.AddTag(CECTag(
	    EC_TAG_STATS_KAD_ADDRESS_ID, static_cast<uint32_t>(LoadBigEndian(std::span(ownDest).first(4)))));
	reply.AddTag(CECTag(EC_TAG_STATS_KAD_IN_LAN_MODE, uint8_t{0})); // nobody is near in I2P
}

} // namespace

// The reply is put together by detail level. FULL and INC_UPDATE get the details with the log
// lines; UPDATE and levels above INC_UPDATE get no summary and no networks. The state of the
// connections is in every reply.
Reply OnGetStatistics(const CECPacket& request, CECServerSocket& connection)
{
	const RemoteServices& services = connection.GetServices();
	const ECDetailLevel detail = request.GetDetailLevel();
	CECPacket reply(EC_OP_STATISTICS);
	if (detail == EC_DETAIL_FULL || detail == EC_DETAIL_INC_UPDATE) {
		AddDetails(reply, services, connection.GetLogReader());
		// Only remote controls that want the numbers get them, and only along with the details.
		if (connection.WantsNumbers()) {
			AddNumbers(reply, connection);
		}
	}
	// The comparison relies on the order of the values in ECDetailLevel; a new level has to be put
	// in its place with this in mind.
	if (detail <= EC_DETAIL_INC_UPDATE && detail != EC_DETAIL_UPDATE) {
		AddSummary(reply, services);
		AddNetworks(reply, services.transfers);
	}
	reply.AddTag(CEC_ConnState_Tag(services, detail));
	return reply;
}

// The remote control asks for a number of points, a step and the last time that it has got. The
// time in the reply comes back with its next request, and 17 significant digits are enough to
// restore a double of 64 bits exactly.
Reply OnGetStatsGraphs(const CECPacket& request, CECServerSocket& connection)
{
	const ECDetailLevel detail = request.GetDetailLevel();
	// Levels beyond the known ones fail without a text. The next check is for levels that exist
	// but have no graphs, and says so.
	if (detail > EC_DETAIL_INC_UPDATE) {
		return CECPacket(EC_OP_FAILED);
	}
	if (detail != EC_DETAIL_NORMAL && detail != EC_DETAIL_FULL) {
		return TextReply(EC_OP_FAILED, "Your client is not configured for this detail level.");
	}
	const CStatisticsHistory::Points points = connection.GetServices().statistics.GetHistory().GetPoints(
	    request.AssignIfExist<uint16_t>(EC_TAG_STATSGRAPH_POINTS),
	    request.AssignIfExist<uint16_t>(EC_TAG_STATSGRAPH_STEP),
	    request.AssignIfExist<double>(EC_TAG_STATSGRAPH_LAST));
	// Having no points counts as a failure, so a reply with a last time always has data with it.
	if (points.data.empty()) {
		return TextReply(EC_OP_FAILED, "No points for graph.");
	}
	CECPacket reply(EC_OP_STATSGRAPHS);
	reply.AddTag(CECTag(EC_TAG_STATSGRAPH_DATA, points.data));
	// all digits, since the remote control sends it back and must not get a point twice
	reply.AddTag(CECTag(EC_TAG_STATSGRAPH_LAST, points.last, 17));
	return reply;
}

Reply OnGetStatsTree(const CECPacket& request, CECServerSocket& connection)
{
	CECPacket reply(EC_OP_STATSTREE);
	// The limit comes from the request and is handed to the statistics, which build the whole tree
	// as one tag.
	const auto limit = request.AssignIfExist<uint8_t>(EC_TAG_STATTREE_CAPPING);
	reply.AddTag(connection.GetServices().statistics.CreateTreeTag(limit));
	// The version and the nick go along only at the normal level; at others the reply is the tree
	// alone.
	if (request.GetDetailLevel() == EC_DETAIL_NORMAL) {
		reply.AddTag(CECTag(EC_TAG_SERVER_VERSION, PROGRAM_VERSION));
		reply.AddTag(CECTag(EC_TAG_GENERAL_NICK, CPreferences::Nick));
	}
	return reply;
}
