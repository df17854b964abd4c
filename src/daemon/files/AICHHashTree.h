#pragma once

#include <cstdint>
#include <memory>

#include "data/AICHHash.h"

class CFileDataIO;

/// One node of the tree of SHA-1 hashes over a file, and everything below it. The leaves are the file's
/// blocks, an inner node hashes its two children, the root names the whole file. Sizes and positions count
/// from the node that is asked; nodes come into being when they are looked for. One thread at a time for
/// each subtree.
class CAICHHashTree {
public:
	explicit CAICHHashTree(uint64_t dataSize, bool isLeftChild = true);

	[[nodiscard]] uint64_t GetDataSize() const { return m_nDataSize; }
	[[nodiscard]] bool IsHashValid() const { return m_bHashValid; }
	[[nodiscard]] const CAICHHash& GetHash() const { return m_NodeHash; }
	void SetHash(const CAICHHash& hash);
	void DeleteChildren();

	/// The node that covers exactly these bytes; nothing when no node does.
	/// @param nLevel is raised by one for every node on the way, this one included
	[[nodiscard]] CAICHHashTree* FindHash(uint64_t nStartPos, uint64_t nSize, uint8_t* nLevel = nullptr);

	/// Ends the message of the algorithm and keeps the digest as that of the block.
	void SetBlockHash(uint64_t nSize, uint64_t nStartPos, CAICHHashAlgo& algorithm);
	/// Computes the inner hashes; false when one can't be computed for lack of those below it.
	/// @param bKeepValid leave hashes that are there already, and what is below them
	bool ReCalculateHash(CAICHHashAlgo& algorithm, bool bKeepValid);
	/// Holds every hash below this one against it, and deletes what fails. A hash that nothing connects with
	/// it is as bad as a wrong one.
	[[nodiscard]] bool VerifyHashTree(CAICHHashAlgo& algorithm);

	// In a message a node is named by its way from the root: a leading 1, then 1 for left and 0 for right.
	/// False when the tree has no node of that name.
	[[nodiscard]] bool SetHash(uint32_t wHashIdent, const CAICHHash& hash);
	/// @param wHashIdent the name of the parent, 0 for the root
	void WriteHash(CFileDataIO& file, uint32_t wHashIdent, bool b32Bit) const;
	/// All block hashes from first to last; false when one is missing.
	[[nodiscard]] bool WriteLowestLevelHashs(
	    CFileDataIO& file, uint32_t wHashIdent, bool bHashesOnly, bool b32Bit) const;
	void LoadLowestLevelHashs(CFileDataIO& file);
	/// The hashes that prove the blocks of one part: those beside the way to it, then its blocks. False when
	/// one is missing.
	[[nodiscard]] bool CreatePartRecoveryData(
	    uint64_t nStartPos, uint64_t nSize, CFileDataIO& file, uint32_t wHashIdent, bool b32Bit) const;

private:
	[[nodiscard]] uint64_t UnitSize() const;
	[[nodiscard]] bool IsLowestLevel() const { return m_nDataSize <= UnitSize(); }
	[[nodiscard]] uint64_t LeftSize() const;
	CAICHHashTree& LeftTree();
	CAICHHashTree& RightTree();
	[[nodiscard]] bool IsProvenByChildren(CAICHHashAlgo& algorithm);
	[[nodiscard]] bool HasHashBelow() const;
	[[nodiscard]] uint32_t ExtendIdent(uint32_t parent) const { return parent * 2 + (m_bLeftChild ? 1 : 0); }

	uint64_t m_nDataSize;
	std::unique_ptr<CAICHHashTree> m_pLeftTree;
	std::unique_ptr<CAICHHashTree> m_pRightTree;
	CAICHHash m_NodeHash;
	bool m_bLeftChild;
	bool m_bHashValid = false;
};
