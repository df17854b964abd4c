#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "daemon/transfers/peers/Friend.h"

class CTransfers;

/// The user's friends, kept in "zqfriends.met". One of them at most has the friend slot. Main thread only.
class CFriendList {
public:
	explicit CFriendList(CTransfers& transfers);
	~CFriendList();
	CFriendList(const CFriendList&) = delete;
	CFriendList& operator=(const CFriendList&) = delete;

	void LoadList();
	/// Every change is saved at once.
	void SaveList();

	void AddFriend(FriendRecord record);
	/// Does nothing for somebody who is a friend already.
	void AddFriend(CUpDownClient& client);
	void RemoveFriend(CFriend& entry);
	[[nodiscard]] const std::vector<std::unique_ptr<CFriend>>& GetFriends() const { return m_friends; }
	/// Null when there is none with that remote-control id.
	[[nodiscard]] CFriend* FindFriendByECID(uint32_t id) const;

	/// A peer has said who he is. When that is a friend, and he is the one, they belong together from now on.
	void OnHello(CUpDownClient& client);
	/// The peer goes.
	void OnClientDeleted(CUpDownClient& client);

	/// Does nothing for a friend who isn't there.
	void SetFriendSlot(CFriend& entry, bool on);
	void RemoveAllFriendSlots();

	/// Makes a client for a friend who isn't there.
	CUpDownClient& GetClientOf(CFriend& entry);

private:
	CTransfers& m_transfers;
	std::vector<std::unique_ptr<CFriend>> m_friends; ///< in the order of the file
};
