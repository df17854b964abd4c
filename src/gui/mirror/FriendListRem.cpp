/*
 * Keeps the friends as the daemon reports them and sends the user's wishes about them. The two
 * directions are separate: a command leaves the local entries alone, and ProcessUpdate() brings in
 * what has become of it.
 */
#include "gui/mirror/FriendListRem.h"

#include <algorithm>

#include "gui/mirror/Mirror.h"
#include "gui/mirror/TakeTag.h"

namespace {

// A tag that is missing leaves its field as it was, so an answer may hold changes alone. A friend
// who goes away therefore needs a client tag of 0, or he would still seem online.
void TakeFriend(const CECTag& tag, CFriend& entry)
{
	tag.AssignIfExist(EC_TAG_FRIEND_NAME, entry.name);
	tag.AssignIfExist(EC_TAG_FRIEND_HASH, entry.userHash);
	TakeDest(tag, EC_TAG_FRIEND_DEST, entry.dest);
	tag.AssignIfExist(EC_TAG_FRIEND_CLIENT, entry.client);
}

/// The command stands in front, and says by its children whom it is about.
void SendCommand(CMirror& mirror, CECTag command)
{
	mirror.Do({EC_OP_FRIEND, {std::move(command)}});
}

} // namespace

const CFriend* CFriendListRem::FindByClient(uint64_t client) const
{
	const auto friends = GetAll();
	const auto found =
	    std::ranges::find_if(friends, [&](const CFriend& entry) { return entry.client == client; });
	// Friends who are away all have client 0, so without the first test a search for 0 would
	// return one of them.
	return client == 0 || found == friends.end() ? nullptr : &*found;
}

void CFriendListRem::AddFriend(const CMD4Hash& userHash, const CI2PAddress& dest, const wxString& name)
{
	CECTag command = CECEmptyTag(EC_TAG_FRIEND_ADD);
	command.AddTag(CECTag(EC_TAG_FRIEND_HASH, userHash));
	command.AddTag(CECTag(EC_TAG_FRIEND_DEST, dest));
	command.AddTag(CECTag(EC_TAG_FRIEND_NAME, name));
	SendCommand(m_mirror, std::move(command));
}

void CFriendListRem::AddFriend(const CUpDownClient& client)
{
	// The client's number is enough here; hash, destination and name aren't sent.
	CECTag command = CECEmptyTag(EC_TAG_FRIEND_ADD);
	command.AddTag(CECTag(EC_TAG_CLIENT, client.id));
	SendCommand(m_mirror, std::move(command));
}

void CFriendListRem::RemoveFriend(const CFriend& entry)
{
	CECTag command = CECEmptyTag(EC_TAG_FRIEND_REMOVE);
	command.AddTag(CECTag(EC_TAG_FRIEND, entry.id));
	SendCommand(m_mirror, std::move(command));
}

void CFriendListRem::SetFriendSlot(const CFriend& entry, bool hasSlot)
{
	// The command tag itself holds the new state, 1 or 0, and its child names the friend.
	CECTag command(EC_TAG_FRIEND_FRIENDSLOT, hasSlot ? 1U : 0U);
	command.AddTag(CECTag(EC_TAG_FRIEND, entry.id));
	SendCommand(m_mirror, std::move(command));
}

std::size_t CFriendListRem::ProcessUpdate(const CECTag& friends, MirrorChanges& changes)
{
	return TakeAnswer(friends, changes.friends, EC_TAG_FRIEND, TakeFriend);
}
