#pragma once

#include <cstdint>
#include <exception>
#include <functional>
#include <mutex>
#include <span>
#include <vector>

#include "daemon/files/AICHHashTree.h"
#include "data/MD4Hash.h"

class CFile;

/// Hashes the parts of a file side by side, on threads of the caller's priority. From a disk, which doesn't
/// like to jump, the parts are read one after the other.
class CPartsHasher {
public:
	/// @param root gets the hashes of the blocks; may be null
	/// @param partHashes gets one for each part; empty when they are not wanted
	CPartsHasher(CFile& file, CAICHHashTree* root, std::span<CMD4Hash> partHashes);

	/// Throws what reading the file throws. False when it was told to stop.
	/// @param shouldStop asked before each part, on any of the threads
	[[nodiscard]] bool Run(const std::function<bool()>& shouldStop, unsigned threads);

private:
	struct Part;

	void Work(const std::function<bool()>& shouldStop);
	[[nodiscard]] bool TakeNext(Part& part, const std::function<bool()>& shouldStop);
	void Read(Part& part);

	CFile& m_file;
	std::mutex m_diskMutex; ///< held while the disk is read
	CAICHHashTree* m_root;
	std::span<CMD4Hash> m_partHashes;
	uint64_t m_size;

	std::mutex m_mutex; ///< guards the upper nodes of the tree and all below
	uint64_t m_position = 0;
	bool m_wasStopped = false;
	std::exception_ptr m_failure;
};
