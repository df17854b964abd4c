/*
 * Keeps the hashes of a file as a binary tree, in which a node's hash is made from those of its
 * two children and the lowest nodes stand for blocks. Hashes enter at the bottom through
 * SetBlockHash or LoadLowestLevelHashs, or at a named node through SetHash. ReCalculateHash then
 * carries them upwards, while VerifyHashTree works downwards from a hash that is known already.
 * Nodes are created when first visited, so a missing child or an invalid hash only means that
 * nothing is known there yet.
 */
#include "daemon/files/AICHHashTree.h"

#include <bit>

#include <wx/debug.h>

#include "data/PartSize.h"
#include "data/SafeFile.h"
#include "libs/common/Log.h"

namespace {

/// Of the largest file.
constexpr uint8_t MAX_LEVEL = 22;

// Left before right: the other order gives a different hash. The reset drops whatever the
// algorithm held, so it can't be in the middle of a block when this is called.
CAICHHash HashOf(CAICHHashAlgo& algorithm, const CAICHHash& left, const CAICHHash& right)
{
	CAICHHash result;
	algorithm.Reset();
	algorithm.Add(left.GetRawHash(), CAICHHash::HASHSIZE);
	algorithm.Add(right.GetRawHash(), CAICHHash::HASHSIZE);
	algorithm.Finish(result);
	return result;
}

void WriteIdent(CFileDataIO& file, uint32_t ident, bool is32Bit)
{
	if (is32Bit) {
		file.WriteUInt32(ident);
	} else {
		wxASSERT_MSG(ident <= 0xFFFF, "wHashIdent <= 0xFFFF");
		file.WriteUInt16(static_cast<uint16_t>(ident));
	}
}

} // namespace

CAICHHashTree::CAICHHashTree(uint64_t dataSize, bool isLeftChild)
    : m_nDataSize(dataSize), m_bLeftChild(isLeftChild)
{
}

// Above the parts a node is divided between whole parts, and within one part between blocks, so no
// node straddles the border of a part.
uint64_t CAICHHashTree::UnitSize() const
{
	return m_nDataSize > PARTSIZE ? PARTSIZE : ZQBLOCKSIZE;
}

/// The larger half of an odd number of units goes to the outer side.
uint64_t CAICHHashTree::LeftSize() const
{
	const uint64_t unit = UnitSize();
	const uint64_t units = (m_nDataSize + unit - 1) / unit;
	// With 5 units a left child puts (5 + 1) / 2 = 3 of them on its left side, a right child 5 / 2
	// = 2. Changing this changes the hashes of the tree.
	return (units + (m_bLeftChild ? 1 : 0)) / 2 * unit;
}

CAICHHashTree& CAICHHashTree::LeftTree()
{
	if (!m_pLeftTree) {
		m_pLeftTree = std::make_unique<CAICHHashTree>(LeftSize(), true);
	}
	return *m_pLeftTree;
}

CAICHHashTree& CAICHHashTree::RightTree()
{
	if (!m_pRightTree) {
		// Takes what the left side leaves, so a short last unit always ends up on the right.
		m_pRightTree = std::make_unique<CAICHHashTree>(m_nDataSize - LeftSize(), false);
	}
	return *m_pRightTree;
}

void CAICHHashTree::SetHash(const CAICHHash& hash)
{
	m_NodeHash = hash;
	m_bHashValid = true;
}

void CAICHHashTree::DeleteChildren()
{
	m_pLeftTree.reset();
	m_pRightTree.reset();
}

CAICHHashTree* CAICHHashTree::FindHash(uint64_t nStartPos, uint64_t nSize, uint8_t* nLevel)
{
	uint8_t ownLevel = 0;
	uint8_t& level = nLevel != nullptr ? *nLevel : ownLevel;
	CAICHHashTree* node = this;
	// Counts on from the caller's value, which must be 0 for the root to be level 1.
	while (++level <= MAX_LEVEL) {
		if (nStartPos == 0 && nSize == node->m_nDataSize) {
			return node;
		}
		const uint64_t left = node->LeftSize();
		// The size is compared first, so that the subtraction after it can't wrap.
		if (node->IsLowestLevel() || nSize > node->m_nDataSize || nStartPos > node->m_nDataSize - nSize) {
			break;
		}
		if (nStartPos >= left) {
			// From here on the position counts from the start of the right child.
			nStartPos -= left;
			node = &node->RightTree();
		} else if (nStartPos + nSize <= left) {
			node = &node->LeftTree();
		} else {
			break;
		}
	}
	wxFAIL_MSG("No node of the hash tree covers these bytes.");
	return nullptr;
}

// The algorithm must have been fed with exactly the bytes of this block. The nodes above keep
// their old state until ReCalculateHash.
void CAICHHashTree::SetBlockHash(uint64_t nSize, uint64_t nStartPos, CAICHHashAlgo& algorithm)
{
	CAICHHashTree* block = FindHash(nStartPos, nSize);
	if (block == nullptr) {
		LOG_DEBUG(
		    LogCategory::SHAHashSet, "Critical Error: Failed to Insert SHA-HashBlock, FindHash() failed!");
		return;
	}
	wxCHECK_RET(nSize <= ZQBLOCKSIZE, "nSize <= ZQBLOCKSIZE");
	algorithm.Finish(block->m_NodeHash);
	block->m_bHashValid = true;
}

bool CAICHHashTree::ReCalculateHash(CAICHHashAlgo& algorithm, bool bKeepValid)
{
	// A node without children counts as a success even when it has no hash, so callers have to
	// look at m_bHashValid as well.
	if ((bKeepValid && m_bHashValid) || (!m_pLeftTree && !m_pRightTree)) {
		return true;
	}
	if (!m_pLeftTree || !m_pRightTree) {
		LOG_DEBUG(LogCategory::SHAHashSet, "ReCalculateHash failed - Hashtree incomplete");
		return false;
	}
	if (!m_pLeftTree->ReCalculateHash(algorithm, bKeepValid) ||
	    !m_pRightTree->ReCalculateHash(algorithm, bKeepValid)) {
		return false;
	}
	if (m_pLeftTree->m_bHashValid && m_pRightTree->m_bHashValid) {
		SetHash(HashOf(algorithm, m_pLeftTree->m_NodeHash, m_pRightTree->m_NodeHash));
	}
	return m_bHashValid;
}

// Takes the node's own hash as given and holds the children against it, then goes on with each
// child. Where they don't match, everything below that node is dropped and its own hash stays.
bool CAICHHashTree::VerifyHashTree(CAICHHashAlgo& algorithm)
{
	if (m_bHashValid && !HasHashBelow()) {
		return true;
	}
	if (!IsProvenByChildren(algorithm)) {
		DeleteChildren();
		return false;
	}
	// Both sides are visited even if the left one fails, so that wrong hashes on the right are
	// dropped too.
	const bool isLeftGood = m_pLeftTree->VerifyHashTree(algorithm);
	return m_pRightTree->VerifyHashTree(algorithm) && isLeftGood;
}

/// Computes the hashes of the children first, where they are missing.
bool CAICHHashTree::IsProvenByChildren(CAICHHashAlgo& algorithm)
{
	if (!m_bHashValid) {
		LOG_DEBUG(LogCategory::SHAHashSet, "VerifyHashTree - No masterhash available");
		return false;
	}
	// Keeping valid hashes means that only the gaps are computed: received block hashes rise until
	// they meet a node whose hash is known.
	for (CAICHHashTree* child : {m_pLeftTree.get(), m_pRightTree.get()}) {
		if (child == nullptr || !child->ReCalculateHash(algorithm, true) || !child->m_bHashValid) {
			LOG_DEBUG(LogCategory::SHAHashSet, "VerifyHashSet failed - Hashtree incomplete");
			return false;
		}
	}
	return HashOf(algorithm, m_pLeftTree->m_NodeHash, m_pRightTree->m_NodeHash) == m_NodeHash;
}

bool CAICHHashTree::HasHashBelow() const
{
	const auto hasHash = [](const CAICHHashTree* child) {
		return child != nullptr && (child->m_bHashValid || child->HasHashBelow());
	};
	return hasHash(m_pLeftTree.get()) || hasHash(m_pRightTree.get());
}

bool CAICHHashTree::SetHash(uint32_t wHashIdent, const CAICHHash& hash)
{
	if (wHashIdent == 0) {
		LOG_DEBUG(LogCategory::SHAHashSet, "CAICHHashTree::SetHash - found invalid HashIdent (0)");
		return false;
	}
	CAICHHashTree* node = this;
	// The highest set bit stands for the root, and each bit after it picks a side, 1 for left and
	// 0 for right. Name 6 is binary 110: left, then right.
	for (int bit = static_cast<int>(std::bit_width(wHashIdent)) - 2; bit >= 0; --bit) {
		if (node->IsLowestLevel()) {
			// The name leads deeper than the tree goes. Nodes created on the way remain, without a
			// hash.
			return false;
		}
		const bool isLeft = ((wHashIdent >> static_cast<unsigned>(bit)) & 1U) != 0;
		node = isLeft ? &node->LeftTree() : &node->RightTree();
	}
	node->SetHash(hash);
	return true;
}

void CAICHHashTree::WriteHash(CFileDataIO& file, uint32_t wHashIdent, bool b32Bit) const
{
	wxASSERT_MSG(m_bHashValid, "m_bHashValid");
	// The name passed in is that of the parent; this node adds its own step.
	WriteIdent(file, ExtendIdent(wHashIdent), b32Bit);
	m_NodeHash.Write(file);
}

bool CAICHHashTree::WriteLowestLevelHashs(
    CFileDataIO& file, uint32_t wHashIdent, bool bHashesOnly, bool b32Bit) const
{
	// Goes from left to right, the order in which LoadLowestLevelHashs reads. Without names the
	// order alone tells which block a hash belongs to. After false, some hashes may have been
	// written already.
	if (!IsLowestLevel()) {
		const uint32_t ident = ExtendIdent(wHashIdent);
		return m_pLeftTree && m_pRightTree &&
		       m_pLeftTree->WriteLowestLevelHashs(file, ident, bHashesOnly, b32Bit) &&
		       m_pRightTree->WriteLowestLevelHashs(file, ident, bHashesOnly, b32Bit);
	}
	if (!m_bHashValid) {
		return false;
	}
	if (bHashesOnly) {
		m_NodeHash.Write(file);
	} else {
		WriteHash(file, wHashIdent, b32Bit);
	}
	return true;
}

void CAICHHashTree::LoadLowestLevelHashs(CFileDataIO& file)
{
	if (IsLowestLevel()) {
		SetHash(CAICHHash(file));
	} else {
		LeftTree().LoadLowestLevelHashs(file);
		RightTree().LoadLowestLevelHashs(file);
	}
}

bool CAICHHashTree::CreatePartRecoveryData(
    uint64_t nStartPos, uint64_t nSize, CFileDataIO& file, uint32_t wHashIdent, bool b32Bit) const
{
	// The node of the part itself is reached, and its block hashes end the list.
	if (nStartPos == 0 && nSize == m_nDataSize) {
		return WriteLowestLevelHashs(file, wHashIdent, false, b32Bit);
	}
	if (!m_pLeftTree || !m_pRightTree) {
		return false;
	}
	const uint64_t left = LeftSize();
	const bool goesLeft = nStartPos < left;
	const CAICHHashTree& next = goesLeft ? *m_pLeftTree : *m_pRightTree;
	const CAICHHashTree& sibling = goesLeft ? *m_pRightTree : *m_pLeftTree;
	if (!sibling.m_bHashValid) {
		return false;
	}
	const uint32_t ident = ExtendIdent(wHashIdent);
	// Written before going down, so the siblings come from the top to the bottom, one for each
	// level. With its own blocks they are all that is needed to compute the root from this part.
	sibling.WriteHash(file, ident, b32Bit);
	return next.CreatePartRecoveryData(goesLeft ? nStartPos : nStartPos - left, nSize, file, ident, b32Bit);
}
