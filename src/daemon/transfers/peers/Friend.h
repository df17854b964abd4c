#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include <wx/string.h>

#include "daemon/transfers/peers/ClientRef.h"
#include "data/MD4Hash.h"
#include "libs/ec/cpp/ECID.h"
#include "libs/i2p/I2PAddress.h"

class CFileDataIO;

/// What is stored of a friend. Times are seconds since 1970, 0 for never.
struct FriendRecord {
	CMD4Hash userHash; ///< empty until he has told it
	CI2PAddress dest;  ///< not valid until we have met
	wxString name;
	uint32_t lastSeen = 0;
	uint32_t lastChatted = 0;
	std::vector<uint8_t> publicKey{}; ///< that he has proven to own at his destination; empty before that
	bool isNameGiven = false;         ///< by the user: it stays, whatever the friend calls himself
	bool hasSlot = false;             ///< he gets the next upload slot, also when he comes back

	[[nodiscard]] bool operator==(const FriendRecord&) const = default;
};

/// Throws what the reader throws, and CInvalidPacket for a record that makes no sense.
[[nodiscard]] FriendRecord ReadFriend(CFileDataIO& file);
void WriteFriend(CFileDataIO& file, const FriendRecord& record);

/// A peer whom the user has made his friend, whether he is there or not.
class CFriend : public CECID {
public:
	explicit CFriend(FriendRecord record) : m_record(std::move(record)) {}

	[[nodiscard]] const FriendRecord& GetRecord() const { return m_record; }
	/// Not linked while he isn't there.
	[[nodiscard]] const CClientRef& GetLinkedClient() const { return m_linkedClient; }

private:
	friend class CFriendList;

	FriendRecord m_record;
	CClientRef m_linkedClient;
};
