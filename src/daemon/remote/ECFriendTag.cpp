#include "daemon/remote/ECFriendTag.h"

#include "daemon/transfers/peers/Friend.h"
#include "daemon/transfers/peers/UpDownClient.h"

CEC_Friend_Tag::CEC_Friend_Tag(const CFriend& entry, CECValueMap& known)
    : CECTag(EC_TAG_FRIEND, entry.GetECID())
{
	const FriendRecord& record = entry.GetRecord();
	const CClientRef& client = entry.GetLinkedClient();
	AddTagIfChanged(EC_TAG_FRIEND_NAME, record.name, &known);
	AddTagIfChanged(EC_TAG_FRIEND_HASH, record.userHash, &known);
	AddTagIfChanged(EC_TAG_FRIEND_DEST, record.dest.hashCode(), &known);
	AddTagIfChanged(EC_TAG_FRIEND_CLIENT, client.IsLinked() ? client->GetECID() : 0U, &known);
}
