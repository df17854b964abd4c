/*
 * Turns one friend record into bytes and back: four fixed fields, then a tag list for what may be
 * absent. Reader and writer must keep the same order of the fixed fields, whereas tags are told
 * apart by their ids, and unknown ones are skipped.
 */
#include "daemon/transfers/peers/Friend.h"

#include "data/TagList.h"
#include "libs/common/StringFunctions.h"

namespace {

constexpr uint8_t NAME_TAG = 0x01;
// Old versions skip these.
constexpr uint8_t KEY_TAG = 0x02;
constexpr uint8_t NAME_GIVEN_TAG = 0x03;
constexpr uint8_t SLOT_TAG = 0x04;

} // namespace

FriendRecord ReadFriend(CFileDataIO& file)
{
	FriendRecord record;
	record.userHash = file.ReadHash();
	record.dest = file.ReadAddress();
	record.lastSeen = file.ReadUInt32();
	record.lastChatted = file.ReadUInt32();
	for (const CTag& tag : file.ReadTagList(true)) {
		// WriteFriend stores the name twice, so the second copy is passed over once the first has
		// given a name that isn't empty.
		if (tag.GetNameId() == NAME_TAG && record.name.empty()) {
			record.name = OneLine(tag.GetStr());
		} else if (tag.GetNameId() == KEY_TAG) {
			record.publicKey = tag.GetBlob();
		} else if (tag.GetNameId() == NAME_GIVEN_TAG) {
			// The tag counts by being there, whatever its value; for false WriteFriend leaves it
			// out.
			record.isNameGiven = true;
		} else if (tag.GetNameId() == SLOT_TAG) {
			record.hasSlot = true;
		}
	}
	return record;
}

void WriteFriend(CFileDataIO& file, const FriendRecord& record)
{
	file.WriteHash(record.userHash);
	file.WriteAddress(record.dest);
	file.WriteUInt32(record.lastSeen);
	file.WriteUInt32(record.lastChatted);
	TagList tags;
	if (!record.name.empty()) { // twice: old readers take the second one
		tags.assign(2, CTagString(NAME_TAG, record.name));
	}
	if (!record.publicKey.empty()) {
		tags.push_back(CTagBlob(KEY_TAG, record.publicKey));
	}
	if (record.isNameGiven) {
		tags.push_back(CTagIntSized(NAME_GIVEN_TAG, 1, 8));
	}
	if (record.hasSlot) {
		tags.push_back(CTagIntSized(SLOT_TAG, 1, 8));
	}
	file.WriteTagList(tags);
}
