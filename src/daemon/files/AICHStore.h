#pragma once

#include <cstdint>
#include <mutex>
#include <span>
#include <unordered_map>

#include "data/AICHHash.h"
#include "data/CFile.h"

class CAICHHashTree;

/// "known2_64.met": the block hashes of every file that was hashed here, so that they needn't stay in memory.
/// The only code that touches the file. Any thread.
class CAICHStore {
public:
	enum class LoadResult {
		Loaded,
		Missing, ///< not stored, or so damaged that it is forgotten now
		Failed,  ///< the disk refused; another try may work
	};

	/// @param configDir ends with a separator
	explicit CAICHStore(const wxString& configDir);

	/// Makes the file ready: takes over an older one, cuts off a damaged end and learns what is stored. All
	/// others do the same when they come first. False when the file can't be used now.
	bool Open();

	[[nodiscard]] bool Contains(const CAICHHash& masterHash);
	/// Appends the block hashes of a complete tree, unless they are there already.
	[[nodiscard]] bool Save(const CAICHHashTree& root);
	/// Fills the tree below a root that has its master hash.
	[[nodiscard]] LoadResult Load(CAICHHashTree& root);

private:
	struct FirstBytes {
		std::size_t operator()(const CAICHHash& hash) const;
	};

	[[nodiscard]] bool OpenLocked();
	[[nodiscard]] bool ConvertKnown2ToKnown64();
	void ReadIndex();
	void CutDamagedEnd(uint64_t length);
	void Forget(const CAICHHash& masterHash, uint64_t position);
	/// False, and nothing of it kept, when the disk refuses.
	[[nodiscard]] bool Append(std::span<const uint8_t> record);

	std::mutex m_mutex; ///< guards all below
	CPath m_path;
	CPath m_oldPath;
	CFile m_file;
	std::unordered_map<CAICHHash, uint64_t, FirstBytes> m_positions; ///< of the records, by master hash
};
