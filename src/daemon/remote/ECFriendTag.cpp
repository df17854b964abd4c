/*
 * Describes one friend by name, hash, destination and peer id, passing each value through the map
 * so that unchanged ones can be left out.
 */
#include "daemon/remote/ECFriendTag.h"

#include "daemon/transfers/peers/Friend.h"

CEC_Friend_Tag::CEC_Friend_Tag(const CFriend& entry, uint32_t client, CECValueMap& known)
    : CECTag(EC_TAG_FRIEND, entry.GetECID())
{
	const FriendRecord& record = entry.GetRecord();
	AddTagIfChanged(EC_TAG_FRIEND_NAME, record.name, &known);
	AddTagIfChanged(EC_TAG_FRIEND_HASH, record.userHash, &known);
	AddTagIfChanged(EC_TAG_FRIEND_DEST, record.dest, &known);
	AddTagIfChanged(EC_TAG_FRIEND_CLIENT, client, &known);
}
