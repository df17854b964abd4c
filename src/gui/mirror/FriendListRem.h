#pragma once

#include "gui/mirror/Friend.h"
#include "gui/mirror/RemoteContainer.h"

class CMirror;
class CUpDownClient;

/// The user's friends, and what he does with them.
class CFriendListRem : public CRemoteContainer<CFriend> {
public:
	explicit CFriendListRem(CMirror& mirror) : m_mirror(mirror) {}

	/// Null when the peer is no friend.
	[[nodiscard]] const CFriend* FindByClient(uint64_t client) const;

	/// @param userHash may be empty
	void AddFriend(const CMD4Hash& userHash, const CI2PAddress& dest, const wxString& name);
	void AddFriend(const CUpDownClient& client);
	void RemoveFriend(const CFriend& entry);
	/// He gets files before all others. One friend at a time.
	void SetFriendSlot(const CFriend& entry, bool hasSlot);

	/// @return how many friends are new
	std::size_t ProcessUpdate(const CECTag& friends, MirrorChanges& changes);

private:
	CMirror& m_mirror;
};
