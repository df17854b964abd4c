#pragma once

#include <chrono>
#include <cstdint>
#include <set>
#include <vector>

#include <wx/string.h>

#include "daemon/files/AICHHashTree.h"
#include "daemon/files/AICHStore.h"
#include "data/MD4Hash.h"

class CI2PAddress;
class CMemFile;

enum EAICHStatus : uint8_t {
	AICHSET_ERROR = 0,     ///< its stored hashes are damaged or lost
	AICHSET_EMPTY = 1,     ///< no master hash
	AICHSET_UNTRUSTED = 2, ///< a master hash that too few clients announced
	AICHSET_TRUSTED = 3,   ///< a master hash that enough clients announced
	AICHSET_VERIFIED = 4,  ///< a master hash from the user's link
	AICHSET_COMPLETE = 5,  ///< hashed here: all block hashes are known
};

/// One announced master hash and who announced it.
class CAICHHashVote {
public:
	explicit CAICHHashVote(const CAICHHash& hash) : m_Hash(hash) {}

	/// False when this sender is counted already.
	bool AddSender(const CI2PAddress& sender);
	void RemoveSender(const CI2PAddress& sender);
	[[nodiscard]] const CAICHHash& GetHash() const { return m_Hash; }
	[[nodiscard]] std::size_t GetCount() const { return m_Senders.size(); }

private:
	CAICHHash m_Hash;
	std::set<CMD4Hash> m_Senders; ///< digests of their addresses
};

/// A file's master hash, how far it can be trusted, and the hash tree below it while it is needed.
/// The file names in the arguments are for log lines.
class CAICHHashSet {
public:
	/// Clients may announce only so many different master hashes for one file.
	static constexpr std::size_t MAX_VOTES = 100;

	/// The master hash stays, the tree below it doesn't fit any more.
	void SetFileSize(uint64_t size);
	/// Nothing is known of the tree below it.
	void SetMasterHash(const CAICHHash& hash, EAICHStatus status);
	[[nodiscard]] const CAICHHash& GetMasterHash() const { return m_Root.GetHash(); }
	[[nodiscard]] bool IsMasterHashValid() const { return m_Root.IsHashValid(); }
	[[nodiscard]] EAICHStatus GetStatus() const { return m_nStatus; }
	void SetStatus(EAICHStatus status) { m_nStatus = status; }
	/// The user's link or enough clients have named the master hash: what others say of the blocks can be
	/// held against it.
	[[nodiscard]] bool IsTrusted() const
	{
		return IsMasterHashValid() && (m_nStatus == AICHSET_TRUSTED || m_nStatus == AICHSET_VERIFIED);
	}
	/// Nobody else's word stands behind the master hash: others can be told of it.
	[[nodiscard]] bool WasHashedHere() const { return IsMasterHashValid() && m_nStatus == AICHSET_COMPLETE; }

	[[nodiscard]] CAICHHashTree& GetRoot() { return m_Root; }
	[[nodiscard]] const CAICHHashTree& GetRoot() const { return m_Root; }
	/// Whether all block hashes of the part that begins there are known.
	[[nodiscard]] bool IsPartDataAvailable(uint64_t partStart);

	/// Whether we can prove the blocks of the part that begins there to another client, who may ask for
	/// anything.
	[[nodiscard]] bool HasRecoveryData(uint64_t partStart) const;
	/// Takes what proves the blocks of a part from another client. False, and nothing of it kept, unless it
	/// proves every block of the part. Throws when there is no message at all.
	[[nodiscard]] bool ReadRecoveryData(uint64_t partStart, CMemFile& in, const wxString& fileName);

	/// Counts the master hash that a client announced.
	/// @param trustAll the user's setting to believe every announced hash
	void UntrustedHashReceived(
	    const CAICHHash& hash, const CI2PAddress& sender, bool trustAll, const wxString& fileName);

private:
	/// A new hash takes the place of the least announced one when there are too many.
	CAICHHashVote& GetVote(const CAICHHash& hash);

	CAICHHashTree m_Root{0};
	std::vector<CAICHHashVote> m_aVotes;
	EAICHStatus m_nStatus = AICHSET_EMPTY;
};

/// What proves the blocks of one part of a complete file.
struct RecoveryData {
	/// When they are missing from the store, the hashes of the file are worth nothing: AICHSET_ERROR.
	CAICHStore::LoadResult result;
	std::vector<uint8_t> bytes; ///< as another client takes them
	std::chrono::microseconds work{0};
};

/// Reads and verifies the tree of the whole file, which takes long for a large one: see CRecoveryDataTask.
/// Any thread.
[[nodiscard]] RecoveryData CreateRecoveryData(
    const CAICHHash& masterHash, uint64_t fileSize, uint64_t partStart, CAICHStore& store);
