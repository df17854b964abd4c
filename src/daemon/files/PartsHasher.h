#pragma once

#include <cstdint>
#include <exception>
#include <functional>
#include <mutex>
#include <span>
#include <thread>
#include <vector>

#include "daemon/files/AICHHashTree.h"
#include "data/MD4Hash.h"

class CFile;

/// Hashes the parts of a file side by side, on threads of the caller's priority.
class CPartsHasher {
public:
	/// Half of the processor's cores.
	[[nodiscard]] static unsigned SensibleThreads();

	/// @param size for which there is room in the tree and among the hashes; the file may be growing
	/// @param root gets the hashes of the blocks; may be null
	/// @param partHashes gets one for each part; empty when they are not wanted
	CPartsHasher(CFile& file, uint64_t size, CAICHHashTree* root, std::span<CMD4Hash> partHashes);

	/// Throws what reading the file throws. False when it was told to stop.
	/// @param shouldStop asked before each part, on any of the threads
	/// @param threads at most so many; fewer while other files are hashed as well
	[[nodiscard]] bool Run(const std::function<bool()>& shouldStop, unsigned threads);

private:
	struct Part;

	void AddHelper(std::vector<std::jthread>& helpers, const std::function<bool()>& shouldStop);
	/// @param onPart runs before each part is hashed
	void Work(const std::function<bool()>& shouldStop, const std::function<void()>& onPart);
	[[nodiscard]] bool HasMore();
	[[nodiscard]] bool TakeNext(Part& part, const std::function<bool()>& shouldStop);
	void Read(Part& part);

	CFile& m_file;
	CAICHHashTree* m_root;
	std::span<CMD4Hash> m_partHashes;
	uint64_t m_size;

	std::mutex m_mutex; ///< guards the upper nodes of the tree and all below
	uint64_t m_position = 0;
	bool m_wasStopped = false;
	std::exception_ptr m_failure;
};
