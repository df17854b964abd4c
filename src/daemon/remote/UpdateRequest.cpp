// The request by which a remote control keeps its lists up to date. It comes every few seconds.

#include <algorithm>
#include <utility>

#include <wx/intl.h>

#include "daemon/files/KnownFile.h"
#include "daemon/remote/ECFriendTag.h"
#include "daemon/remote/ECServerSocket.h"
#include "daemon/remote/ECServerTag.h"
#include "daemon/remote/ECSharedFileTag.h"
#include "daemon/remote/FileSurroundings.h"
#include "daemon/remote/Requests.h"
#include "daemon/remote/UpdateReply.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerList.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/peers/FriendList.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

void AddFiles(CECPacket& reply, CUpdateReply& update, CECServerSocket& connection)
{
	const CTransfers& transfers = connection.GetServices().transfers;
	const CFileSurroundings surroundings(transfers);
	std::vector<CKnownFile*> files = transfers.sharedfiles->CopyFileList();
	std::ranges::sort(files, {}, &CKnownFile::GetECID);
	connection.GetFileEncoders().UpdateEncoders(files);

	if (static bool isTold = false;
	    files.size() > CUpdateReply::MAX_OBJECTS && !std::exchange(isTold, true)) {
		AddLogLine(CFormat(_("Remote controls can show only %u of your %u files.")) %
		               CUpdateReply::MAX_OBJECTS % files.size(),
		    LOG_CRITICAL);
	}
	for (const CKnownFile* const file : files) {
		const uint32_t id = file->GetECID();
		const bool isNew = !connection.GetKnownObjects().Contains(id);
		update.Add(reply, EC_TAG_KNOWNFILE, id, [&](CECValueMap& known) {
			if (connection.GetKnownObjects().IsUnchanged(id, surroundings.GetStateOf(*file))) {
				return CECTag(EC_TAG_KNOWNFILE, id);
			}
			CECTag tag = CEC_SharedFile_Tag(*file, surroundings, EC_DETAIL_INC_UPDATE, &known);
			CKnownFile_Encoder& encoder = connection.GetFileEncoders().GetEncoder(id);
			if (isNew) {
				encoder.ResetEncoder(); // nothing that it has told before is remembered there
			}
			encoder.Encode(*file, tag);
			return tag;
		});
	}
}

CECTag ListServers(CUpdateReply& update, const CServerList& servers)
{
	CECTag list = CECEmptyTag(EC_TAG_SERVER);
	for (const CServer* const server : servers.CopySnapshot()) {
		update.Add(list, EC_TAG_SERVER, server->GetECID(),
		    [&](CECValueMap& known) { return CEC_Server_Tag(*server, known); });
	}
	return list;
}

CECTag ListFriends(CUpdateReply& update, const CFriendList& friends)
{
	CECTag list = CECEmptyTag(EC_TAG_FRIEND);
	for (const auto& entry : friends.GetFriends()) {
		update.Add(list, EC_TAG_FRIEND, entry->GetECID(),
		    [&](CECValueMap& known) { return CEC_Friend_Tag(*entry, known); });
	}
	return list;
}

} // namespace

Reply OnGetUpdate(const CECPacket& request, CECServerSocket& connection)
{
	if (request.GetDetailLevel() != EC_DETAIL_INC_UPDATE) {
		return std::nullopt;
	}
	const CTransfers& transfers = connection.GetServices().transfers;
	CUpdateReply update(connection.GetKnownObjects());
	CECPacket reply(EC_OP_SHARED_FILES);
	// first, since these few need not wait until all files are known
	CECTag servers = ListServers(update, *transfers.servers.serverlist);
	CECTag friends = ListFriends(update, *transfers.friendlist);
	AddFiles(reply, update, connection);
	reply.AddTag(CECEmptyTag(EC_TAG_CLIENT));
	reply.AddTag(std::move(servers));
	reply.AddTag(std::move(friends));
	connection.GetKnownObjects().EndReply();
	return reply;
}
