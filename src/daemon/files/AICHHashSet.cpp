/*
 * Decides which master hash of a file to believe and exchanges the hashes that prove single parts
 * against it. Announcements pass through UntrustedHashReceived, which keeps one vote per sender
 * and puts the leading hash into the root of the tree. Once that hash is trusted, ReadRecoveryData
 * accepts block hashes from another client if they lead up to it. CreateRecoveryData is the other
 * side and writes the same format from the stored tree, so the two have to change together.
 */
#include "daemon/files/AICHHashSet.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include <wx/debug.h>

#include "data/MD4.h"
#include "data/MemFile.h"
#include "data/PartSize.h"
#include "data/SHA.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/i2p/I2PAddress.h"

namespace {

/// So many senders, and that share of all, make a hash trusted.
constexpr std::size_t MIN_SENDERS = 10;
constexpr std::size_t MIN_PERCENTAGE = 92;

/// 0 behind the end of the file.
uint64_t GetPartSize(const CAICHHashTree& root, uint64_t partStart)
{
	const uint64_t fileSize = root.GetDataSize();
	// The inner minimum keeps the subtraction from wrapping: with a file of 10 bytes and a start
	// at 20 it gives 10 - 10 = 0.
	return std::min(PARTSIZE, fileSize - std::min(fileSize, partStart));
}

/// How many hashes prove the blocks of a part: those beside the way to it, and its blocks.
std::size_t CountRecoveryHashes(CAICHHashTree& root, uint64_t partStart)
{
	const uint64_t partSize = GetPartSize(root, partStart);
	uint8_t level = 0;
	if (partSize == 0 || root.FindHash(partStart, partSize, &level) == nullptr) {
		return 0;
	}
	// FindHash counts the root as level 1, and each level below it adds one sibling. A part of 20
	// blocks found on level 3 needs 2 + 20 = 22 hashes.
	return level - 1 + CountBlocks(partSize);
}

bool HasBlocks(CAICHHashTree& root, uint64_t partStart)
{
	const uint64_t partSize = GetPartSize(root, partStart);
	for (uint64_t at = 0; at < partSize; at += ZQBLOCKSIZE) {
		const CAICHHashTree* block = root.FindHash(partStart + at, std::min(ZQBLOCKSIZE, partSize - at));
		if (block == nullptr || !block->IsHashValid()) {
			return false;
		}
	}
	return true;
}

using NamedHashes = std::vector<std::pair<uint32_t, CAICHHash>>;

/// The hashes of a message with the names of their nodes; none when there are not as many as expected.
NamedHashes ReadNamedHashes(CMemFile& in, std::size_t expected)
{
	bool is32Bit = false;
	std::size_t count = in.ReadUInt16();
	// A count of 0 in front announces the long form, whose node names have 32 bits. The real count
	// follows it, if there are bytes left to read.
	if (count == 0 && in.GetAvailable() >= 2) {
		is32Bit = true;
		count = in.ReadUInt16();
	}
	const std::size_t entrySize = CAICHHash::HASHSIZE + (is32Bit ? 4 : 2);
	// Checked before the loop, so that a count larger than the message can't make it read past the
	// end.
	if (count != expected || in.GetAvailable() < static_cast<int64_t>(count * entrySize)) {
		return {};
	}
	NamedHashes hashes;
	for (std::size_t i = 0; i < count; ++i) {
		const uint32_t ident = is32Bit ? in.ReadUInt32() : in.ReadUInt16();
		hashes.emplace_back(ident, CAICHHash(in));
	}
	return hashes;
}

/// False when a name is none of the tree's, or that of the root.
bool SetHashes(CAICHHashTree& root, const NamedHashes& hashes)
{
	// Name 1 is the root: accepting it would let the sender replace the very hash that his data
	// are measured against. The hashes before a refused one stay set in the tree.
	return std::ranges::all_of(hashes,
	    [&](const auto& entry) { return entry.first != 1 && root.SetHash(entry.first, entry.second); });
}

} // namespace

bool CAICHHashVote::AddSender(const CI2PAddress& sender)
{
	return m_Senders.insert(CalculateMD4(sender.GetRaw())).second;
}

void CAICHHashVote::RemoveSender(const CI2PAddress& sender)
{
	m_Senders.erase(CalculateMD4(sender.GetRaw()));
}

void CAICHHashSet::SetFileSize(uint64_t size)
{
	CAICHHashTree root(size);
	if (m_Root.IsHashValid()) {
		root.SetHash(m_Root.GetHash());
	}
	m_Root = std::move(root);
}

void CAICHHashSet::SetMasterHash(const CAICHHash& hash, EAICHStatus status)
{
	m_Root.SetHash(hash);
	m_Root.DeleteChildren();
	m_nStatus = status;
}

bool CAICHHashSet::IsPartDataAvailable(uint64_t partStart)
{
	wxCHECK_MSG(m_nStatus >= AICHSET_TRUSTED, false, "No master hash to trust.");
	return HasBlocks(m_Root, partStart);
}

bool CAICHHashSet::HasRecoveryData(uint64_t partStart) const
{
	const uint64_t fileSize = m_Root.GetDataSize();
	// A file of a single block has no tree below its master hash, so there is nothing to send for
	// it.
	return m_nStatus == AICHSET_COMPLETE && fileSize > ZQBLOCKSIZE && partStart < fileSize &&
	       partStart % PARTSIZE == 0;
}

bool CAICHHashSet::ReadRecoveryData(uint64_t partStart, CMemFile& in, const wxString& fileName)
{
	wxCHECK_MSG(IsTrusted(), false, "Recovery data need a master hash to trust.");
	const auto fail = [&](const char* reason) {
		LOG_DEBUG(LogCategory::SHAHashSet,
		    CFormat("Failed to read RecoveryData for '%s' - %s") % fileName % reason);
		return false;
	};

	// Everything is proven in a tree of its own first, so a forgery can't harm what is known already.
	CAICHHashTree tree(m_Root.GetDataSize());
	tree.SetHash(m_Root.GetHash());
	// The count is taken from the temporary tree because FindHash creates the nodes on its way.
	const NamedHashes hashes = ReadNamedHashes(in, CountRecoveryHashes(tree, partStart));
	if (hashes.empty()) {
		return fail("Received datasize/amounts of hashs was invalid");
	}
	if (!SetHashes(tree, hashes)) {
		return fail("Error when trying to read hash into tree");
	}
	CSHA algorithm;
	if (!tree.VerifyHashTree(algorithm)) {
		return fail("Verifying received hashtree failed");
	}
	// VerifyHashTree is content with a node that has nothing below it, so a message could pass it
	// with hashes that stop above the blocks.
	if (!HasBlocks(tree, partStart)) {
		return fail("Error while verifying presence of all lowest level hashes");
	}
	// The real tree may hold other parts already. Verifying it again also computes the nodes
	// between the new blocks and the hashes above them.
	return SetHashes(m_Root, hashes) && m_Root.VerifyHashTree(algorithm);
}

CAICHHashVote& CAICHHashSet::GetVote(const CAICHHash& hash)
{
	// The reference holds only until m_aVotes changes. A new vote has no sender yet, so the caller
	// must add one at once.
	const auto vote = std::ranges::find(m_aVotes, hash, &CAICHHashVote::GetHash);
	if (vote != m_aVotes.end()) {
		return *vote;
	}
	if (m_aVotes.size() >= MAX_VOTES) {
		m_aVotes.erase(std::ranges::min_element(m_aVotes, {}, &CAICHHashVote::GetCount));
	}
	return m_aVotes.emplace_back(hash);
}

void CAICHHashSet::UntrustedHashReceived(
    const CAICHHash& hash, const CI2PAddress& sender, bool trustAll, const wxString& fileName)
{
	// A hash from the user's link, one computed here or a damaged set is not open to votes.
	if (m_nStatus != AICHSET_EMPTY && m_nStatus != AICHSET_UNTRUSTED && m_nStatus != AICHSET_TRUSTED) {
		return;
	}
	// Only his last word counts: with many hashes a single liar could outvote all others.
	std::erase_if(m_aVotes, [&](CAICHHashVote& vote) {
		if (vote.GetHash() != hash) {
			vote.RemoveSender(sender);
		}
		return vote.GetCount() == 0;
	});
	const bool isAdded = GetVote(hash).AddSender(sender);

	// In a tie the earlier vote in the list wins.
	const CAICHHashVote& best = *std::ranges::max_element(m_aVotes, {}, &CAICHHashVote::GetCount);
	const std::size_t total = std::accumulate(m_aVotes.begin(), m_aVotes.end(), std::size_t{0},
	    [](std::size_t sum, const CAICHHashVote& each) { return sum + each.GetCount(); });
	// Rounded down: 11 of 12 senders give 91 and are too few, 12 of 13 give 92 and suffice. The
	// total can't be 0, as the sender has just been counted.
	const std::size_t percentage = best.GetCount() * 100 / total;
	const bool isTrusted = trustAll || (best.GetCount() >= MIN_SENDERS && percentage >= MIN_PERCENTAGE);
	LOG_DEBUG(LogCategory::SHAHashSet,
	    CFormat(isTrusted ? "AICH Hash received (%sadded), We have now %u hash(es) from %u unique IP(s). "
	                        "We trust the Hash %s from %u client(s) (%u%%). File: %s"
	                      : "AICH Hash received (%sadded), We have now %u hash(es) from %u unique IP(s). "
	                        "Best Hash %s from %u clients (%u%%) - but we don't trust it yet. File: %s") %
	        (isAdded ? "" : "not ") % m_aVotes.size() % total % best.GetHash().GetString() % best.GetCount() %
	        percentage % fileName);

	// Trust can be lost again: when a 14th sender disagrees with 12 of 13, the share falls to 85.
	// With trustAll the leading hash is trusted, which need not be the one just received.
	m_nStatus = isTrusted ? AICHSET_TRUSTED : AICHSET_UNTRUSTED;
	// An unchanged hash is not set again, because SetMasterHash would throw away the block hashes
	// below it.
	if (!IsMasterHashValid() || GetMasterHash() != best.GetHash()) {
		SetMasterHash(best.GetHash(), m_nStatus);
	}
}

RecoveryData CreateRecoveryData(
    const CAICHHash& masterHash, uint64_t fileSize, uint64_t partStart, CAICHStore& store)
{
	CAICHHashTree tree(fileSize);
	tree.SetHash(masterHash);
	const CAICHStore::LoadResult result = store.Load(tree);
	if (result != CAICHStore::LoadResult::Loaded) {
		return {.result = result, .bytes = {}};
	}
	CMemFile out;
	const bool is32Bit = fileSize > OLD_MAX_FILE_SIZE;
	if (is32Bit) {
		out.WriteUInt16(0);
	}
	// Has to match the number of hashes written next, as ReadNamedHashes refuses any other count.
	out.WriteUInt16(static_cast<uint16_t>(CountRecoveryHashes(tree, partStart)));
	const bool isWritten =
	    tree.CreatePartRecoveryData(partStart, GetPartSize(tree, partStart), out, 0, is32Bit);
	wxASSERT_MSG(isWritten, "A loaded tree has all hashes.");
	// The short form ends with an empty list of long names. With 22 hashes it reads 22, hashes, 0,
	// and the long form 0, 22, hashes.
	if (!is32Bit) {
		out.WriteUInt16(0);
	}
	return {.result = result, .bytes = {out.GetData().begin(), out.GetData().end()}};
}
