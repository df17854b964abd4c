#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "app/Saver.h"
#include "daemon/net/FrequencyLimit.h"
#include "daemon/transfers/peers/Friend.h"
#include "libs/common/Path.h"

class CTransfers;

/// The user's friends, kept in "zqfriends.met". One of them at most has the friend slot. Main thread only.
class CFriendList {
public:
	explicit CFriendList(CTransfers& transfers);
	~CFriendList();
	CFriendList(const CFriendList&) = delete;
	CFriendList& operator=(const CFriendList&) = delete;

	void LoadList();
	void SaveList();

	/// All changes by the user are saved at once. Whoever is in the list already only gets a new name, if one
	/// is given.
	CFriend& AddFriend(const FriendRecord& record);
	/// Does nothing for somebody who is a friend already.
	void AddFriend(CUpDownClient& client);
	/// He may be in the list twice, as after he has moved: then both go, or he would soon be a friend again.
	void RemoveFriend(CFriend& entry);
	[[nodiscard]] const std::vector<std::unique_ptr<CFriend>>& GetFriends() const { return m_friends; }
	/// Null when there is none with that remote-control id.
	[[nodiscard]] CFriend* FindFriendByECID(uint32_t id) const;

	/// A peer has told or proven who he is: finds out whether he is a friend.
	void Recognise(CUpDownClient& client);
	/// The peer goes, or is no friend any more.
	static void Unlink(CUpDownClient& client);

	/// He may come later.
	void SetFriendSlot(CFriend& entry, bool on);
	void RemoveAllFriendSlots();

	/// To chat with him or to ask for his files. Makes a client for a friend who isn't there.
	[[nodiscard]] CClientRef GetClientOf(CFriend& entry);

private:
	void Load(const std::string& content);
	[[nodiscard]] bool Write(const std::string& content);
	void Link(CFriend& entry, CUpDownClient& client);

	CTransfers& m_transfers;
	const CPath m_path;
	std::vector<std::unique_ptr<CFriend>> m_friends; ///< in the order of the file
	CFrequencyLimit m_savedNews{10};                 ///< that friends tell of themselves; the end saves all
	bool m_mustKeepOldFile = false; ///< it could not be read whole. The saver's own after LoadList.
	CSaver m_saver;
};
