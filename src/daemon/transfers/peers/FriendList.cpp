/*
 * Keeps the friends in memory and on disk, and ties each of them to the client that stands for
 * him. The tie has two ends, the entry's m_linkedClient and the client's m_friend, which Link sets
 * and Unlink clears together. Peers come in through Recognise, which compares destination or
 * proven key; Link then takes over into the record what they have told. Saving turns the list into
 * bytes first and hands those to m_saver, so Write never touches m_friends.
 */
#include "daemon/transfers/peers/FriendList.h"

#include <algorithm>
#include <ctime>
#include <utility>

#include <wx/intl.h>

#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/UploadQueue.h"
#include "data/MemFile.h"
#include "libs/common/Bytes.h"
#include "libs/common/DamagedFile.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Log.h"
#include "libs/platform/File.h"
#include "libs/platform/ReplaceFile.h"

namespace {

constexpr uint8_t FILE_HEADER = 0x0E;

/// Anybody can say a friend's user hash. So he must come from the friend's destination, or prove that he has
/// the key that was proven there.
bool IsSame(const FriendRecord& record, const CUpDownClient& client)
{
	const CSecureIdentification& identification = client.GetIdentification();
	// Unset values are ruled out first, or two missing destinations or two missing keys would
	// count as equal.
	return (record.dest.IsValid() && record.dest == client.GetUserDest()) ||
	       (!record.publicKey.empty() && identification.CoversDestination() &&
	           record.publicKey == identification.GetProvenKey());
}

/// He may not have told everything yet.
void Update(FriendRecord& record, const CUpDownClient& client)
{
	// A field is overwritten only with something that has been told, so an empty hash, name or key
	// can't wipe out what is known.
	const auto update = [](auto& known, const auto& news, bool isTold) {
		if (isTold) {
			known = news;
		}
	};
	const std::vector<uint8_t> publicKey = client.GetIdentification().GetProvenKey();
	update(record.userHash, client.GetUserHash(), !client.GetUserHash().IsEmpty());
	update(record.name, client.GetUserName(), !client.GetUserName().empty() && !record.isNameGiven);
	update(record.dest, client.GetDest(), client.GetDest().IsValid());
	update(record.publicKey, publicKey, !publicKey.empty());
}

} // namespace

CFriendList::CFriendList(CTransfers& transfers)
    : m_transfers(transfers), m_path(transfers.configDir + "zqfriends.met")
{
}

CFriendList::~CFriendList()
{
	// Clients point back to their entries, and those pointers must be cleared before the entries
	// are destroyed.
	for (const auto& entry : m_friends) {
		if (entry->m_linkedClient.IsLinked()) {
			Unlink(*entry->m_linkedClient);
		}
	}
}

void CFriendList::LoadList()
{
	std::string content;
	const std::error_code error = platform::ReadWholeFile(m_path.GetNative(), content);
	// No file simply means no friends yet: nothing is logged, and there is no old file to keep.
	if (error == std::errc::no_such_file_or_directory) {
		return;
	}
	wxString fault =
	    _("Failed to open friend list file 'zqfriends.met' for reading!") + (" " + ErrorText(error));
	if (!error) {
		try {
			Load(content);
			return;
		} catch (const CInvalidPacket& e) {
			fault = "Invalid entry in friend list, file may be corrupt: " + e.what();
		} catch (const CVarkException& e) {
			fault = "IO error while reading 'zqfriends.met': " + e.what();
		}
	}
	AddLogLine(LogCategory::General, fault, LOG_CRITICAL);
	// Load adds each record as soon as it is read, so if the third of five is broken, the first
	// two stay in the list. The next save would replace the file with just those two, hence the
	// flag that makes Write keep the old one first.
	m_mustKeepOldFile = true;
}

void CFriendList::Load(const std::string& content)
{
	CMemFile file(AsBytes(content));
	// An empty file counts as an empty list, not as a damaged one.
	if (file.Eof()) {
		return;
	}
	if (file.ReadUInt8() != FILE_HEADER) {
		throw CInvalidPacket("unknown header");
	}
	for (uint32_t left = file.ReadUInt32(); left > 0; --left) {
		m_friends.push_back(std::make_unique<CFriend>(ReadFriend(file)));
	}
}

void CFriendList::SaveList()
{
	CMemFile file;
	file.WriteUInt8(FILE_HEADER);
	file.WriteUInt32(static_cast<uint32_t>(m_friends.size()));
	for (const auto& entry : m_friends) {
		// All records are written out here, and the lambda below owns the result, so later changes
		// to friends can't get into a save that is already under way.
		WriteFriend(file, entry->GetRecord());
	}
	(void)m_saver.Save(
	    [this, content = std::string(AsCharacters(file.GetData()))] { return Write(content); });
}

bool CFriendList::Write(const std::string& content)
{
	// As long as the old file can't be kept, nothing is written. The flag stays set, so the next
	// save tries again.
	if (m_mustKeepOldFile && !KeepDamagedFile(m_path)) {
		return false;
	}
	m_mustKeepOldFile = false;
	const std::error_code error = platform::ReplaceFile(m_path.GetNative(), content);
	if (error) {
		AddLogLine(LogCategory::General, "IO failure while saving 'zqfriends.met': " + ErrorText(error),
		    LOG_CRITICAL);
	}
	return !error;
}

CFriend& CFriendList::AddFriend(const FriendRecord& record)
{
	// Only a valid destination can show that somebody is in the list. Two records without one make
	// two entries.
	const auto known = std::ranges::find_if(m_friends,
	    [&](const auto& entry) { return record.dest.IsValid() && entry->m_record.dest == record.dest; });
	CFriend& entry =
	    known == m_friends.end() ? *m_friends.emplace_back(std::make_unique<CFriend>(record)) : **known;
	if (record.isNameGiven) {
		entry.m_record.name = record.name;
		entry.m_record.isNameGiven = true;
	} else if (entry.m_record.name.empty()) {
		// isNameGiven stays false, so the real name replaces this one as soon as the peer tells
		// it.
		entry.m_record.name = "?";
	}
	SaveList();
	if (CUpDownClient* client = m_transfers.clientlist->FindClientByDest(record.dest)) {
		Recognise(*client); // he may be connected
	}
	return entry;
}

void CFriendList::AddFriend(CUpDownClient& client)
{
	if (!client.IsFriend()) {
		FriendRecord record;
		Update(record, client);
		// The other AddFriend may have linked him already by way of Recognise. Link then leaves
		// the tie as it is and only refreshes the record.
		Link(AddFriend(record), client);
	}
}

void CFriendList::RemoveFriend(CFriend& entry)
{
	// The destination is copied because the entry may be destroyed while erase_if still compares
	// others with it.
	const auto isHim = [&entry, dest = entry.m_record.dest](const std::unique_ptr<CFriend>& candidate) {
		return candidate.get() == &entry || (dest.IsValid() && candidate->m_record.dest == dest);
	};
	for (const auto& candidate : m_friends) {
		if (isHim(candidate) && candidate->m_linkedClient.IsLinked()) {
			Unlink(*candidate->m_linkedClient);
		}
	}
	std::erase_if(m_friends, isHim);
	SaveList();
}

CFriend* CFriendList::FindFriendByECID(uint32_t id) const
{
	const auto found = std::ranges::find(m_friends, id, [](const auto& entry) { return entry->GetECID(); });
	return found == m_friends.end() ? nullptr : found->get();
}

void CFriendList::Recognise(CUpDownClient& client)
{
	// An old tie may not hold any more, as when he now comes from elsewhere without a matching
	// key. It is cut before the search, which takes the first match in the order of the list.
	if (client.m_friend != nullptr && !IsSame(client.m_friend->m_record, client)) {
		Unlink(client);
	}
	const auto found = std::ranges::find_if(
	    m_friends, [&](const auto& entry) { return IsSame(entry->GetRecord(), client); });
	if (found != m_friends.end()) {
		Link(**found, client);
	}
}

void CFriendList::Link(CFriend& entry, CUpDownClient& client)
{
	if (entry.m_linkedClient.Get() != &client) {
		Unlink(client); // the user may have added him twice
		if (entry.m_linkedClient.IsLinked()) {
			if (entry.m_record.hasSlot) { // he has one, however many destinations he comes from
				m_transfers.uploadqueue->TakeSlotAway(*entry.m_linkedClient);
			}
			Unlink(*entry.m_linkedClient);
		}
		entry.m_linkedClient = client.GetRef();
		client.m_friend = &entry;
	}
	const FriendRecord before = entry.m_record;
	Update(entry.m_record, client);
	const bool isNews = !(entry.m_record == before);
	// Set after the comparison, so that merely being seen isn't news and doesn't cause a save. The
	// limit is asked only when there is news; what it turns down stays in memory until some later
	// save.
	entry.m_record.lastSeen = static_cast<uint32_t>(std::time(nullptr));
	if (isNews && m_savedNews.Take(m_transfers.Now())) {
		SaveList();
	}
}

void CFriendList::Unlink(CUpDownClient& client)
{
	if (CFriend* entry = std::exchange(client.m_friend, nullptr)) {
		entry->m_linkedClient = {};
	}
}

void CFriendList::SetFriendSlot(CFriend& entry, bool on)
{
	if (on) {
		// Everybody loses the slot first, which keeps it to one friend at most. Switching it off
		// touches this entry alone.
		RemoveAllFriendSlots();
	}
	entry.m_record.hasSlot = on;
	SaveList();
	m_transfers.uploadqueue->AddUpNextClient();
}

void CFriendList::RemoveAllFriendSlots()
{
	for (const auto& entry : m_friends) {
		entry->m_record.hasSlot = false;
	}
}

CClientRef CFriendList::GetClientOf(CFriend& entry)
{
	if (!entry.m_linkedClient.IsLinked()) {
		const CClientRef client = m_transfers.clientlist->GetClientAt(entry.m_record.dest);
		// A client without a name borrows the friend's, until his hello replaces m_info as a
		// whole.
		if (client->m_info.userName.empty()) {
			client->m_info.userName = entry.m_record.name;
		}
		Link(entry, *client);
	}
	return entry.m_linkedClient;
}
