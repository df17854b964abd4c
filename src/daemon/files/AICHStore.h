#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <unordered_map>

#include <wx/string.h>

#include "data/AICHHash.h"
#include "libs/platform/File.h"

class CAICHHashTree;

/// "known2_64.met": the block hashes of every file that was hashed here, so that they needn't stay in memory.
/// The only code that touches the file. Any thread.
class CAICHStore {
public:
	enum class LoadResult {
		Loaded,
		NotFound,
		Damaged, ///< the stored hashes don't lead to the master hash
		Failed,  ///< the disk refused; another try may work
	};

	/// @param configDir ends with a separator
	explicit CAICHStore(const wxString& configDir);

	/// Takes over an older store, cuts a damaged end off and learns what is stored. False when the file can't
	/// be used at all.
	bool Synchronise();

	[[nodiscard]] bool Contains(const CAICHHash& masterHash);
	/// Appends the block hashes of a complete tree; those of a file that is stored already stay as they are.
	[[nodiscard]] bool Save(const CAICHHashTree& root);
	/// Fills the tree below a root that has its master hash.
	[[nodiscard]] LoadResult Load(CAICHHashTree& root);
};
