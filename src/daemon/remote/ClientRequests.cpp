// Requests about peers.

#include "daemon/remote/ECClientTag.h"
#include "daemon/remote/ECServerSocket.h"
#include "daemon/remote/Requests.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/FriendList.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/UploadQueue.h"

namespace {

/// Somebody whom we know, or whom the user describes. False when it is neither.
bool AddFriend(const CECTag& command, const CTransfers& transfers)
{
	// A client tag settles the matter: if that peer has gone, the answer is false, and a
	// description in the same command is not looked at.
	if (const CECTag* const id = command.GetTagByName(EC_TAG_CLIENT)) {
		CUpDownClient* const client =
		    transfers.clientlist->FindClientByECID(static_cast<uint32_t>(id->GetInt()));
		if (client != nullptr) {
			transfers.friendlist->AddFriend(*client);
		}
		return client != nullptr;
	}
	FriendRecord record;
	// Hash, destination and name must all be sent, and the destination must be valid. The name may
	// be empty, but its tag may not be missing.
	if (!command.AssignIfExist(EC_TAG_FRIEND_HASH, record.userHash) ||
	    !command.AssignIfExist(EC_TAG_FRIEND_DEST, record.dest) || !record.dest.IsValid() ||
	    !command.AssignIfExist(EC_TAG_FRIEND_NAME, record.name)) {
		return false;
	}
	// Remote controls send a part of the destination when the user has typed no name.
	record.isNameGiven = !record.name.empty() && record.name != record.dest.GetHashCodeText();
	transfers.friendlist->AddFriend(record);
	return true;
}

/// The friend that the command is about, or null.
CFriend* FindFriend(const CECTag& command, const CFriendList& friends)
{
	const CECTag* const id = command.GetTagByName(EC_TAG_FRIEND);
	// Null stands for a missing tag as well as for an id that no friend has; the callers answer
	// both with a failure.
	return id == nullptr ? nullptr : friends.FindFriendByECID(static_cast<uint32_t>(id->GetInt()));
}

CECPacket DoneReply(bool done)
{
	return done ? CECPacket(EC_OP_NOOP) : TextReply(EC_OP_FAILED, "OOPS! OpCode processing error!");
}

} // namespace

Reply OnGetUploadQueue(const CECPacket& request, CECServerSocket& connection)
{
	const ECDetailLevel detail = request.GetDetailLevel();
	// An empty set means that the whole queue is wanted.
	const std::set<uint32_t> wanted = GetIds(request, EC_TAG_CLIENT);
	// Kept with the connection, so each remote control has its own record of what it was told.
	CObjTagMap& known = connection.GetTold().uploads;
	CECPacket reply(EC_OP_UPLOAD_QUEUE);
	for (const CClientRef& client : connection.GetServices().transfers.uploadqueue->GetUploadingList()) {
		const uint32_t id = client->GetECID();
		if (wanted.empty() || wanted.contains(id)) {
			// Only an incremental update gets the values told before for this peer. At other
			// detail levels the record is neither used nor changed.
			reply.AddTag(CEC_UpDownClient_Tag(
			    *client, detail, detail == EC_DETAIL_INC_UPDATE ? &known.GetValueMap(id) : nullptr));
		}
	}
	if (detail == EC_DETAIL_INC_UPDATE) {
		// Passes on whether the whole queue was covered. If only ids 5 and 9 were asked for, the
		// absence of id 7 doesn't mean that its upload has ended.
		known.EndReply(wanted.empty());
	}
	return reply;
}

Reply OnFriend(const CECPacket& request, CECServerSocket& connection)
{
	const CTransfers& transfers = connection.GetServices().transfers;
	CFriendList& friends = *transfers.friendlist;
	// One command is carried out for each request. The tags are tried in this order, and the first
	// one found decides: a request with both an add and a remove only adds.
	if (const CECTag* const command = request.GetTagByName(EC_TAG_FRIEND_ADD)) {
		return DoneReply(AddFriend(*command, transfers));
	}
	if (const CECTag* const command = request.GetTagByName(EC_TAG_FRIEND_REMOVE)) {
		CFriend* const entry = FindFriend(*command, friends);
		if (entry != nullptr) {
			friends.RemoveFriend(*entry);
		}
		// After the removal the pointer is only compared with null, since the friend may no longer
		// exist.
		return DoneReply(entry != nullptr);
	}
	if (const CECTag* const command = request.GetTagByName(EC_TAG_FRIEND_FRIENDSLOT)) {
		CFriend* const entry = FindFriend(*command, friends);
		if (entry != nullptr) {
			// Any number but 0 gives the slot, 0 takes it away.
			friends.SetFriendSlot(*entry, command->GetInt() != 0);
		}
		return DoneReply(entry != nullptr);
	}
	if (request.GetTagByName(EC_TAG_FRIEND_SHARED) != nullptr) {
		return TextReply(EC_OP_FAILED, "Request shared files list not implemented yet.");
	}
	// Reached when the request carries none of the tags above.
	return DoneReply(false);
}
