#pragma once

#include <cstdint>
#include <memory>

#include "daemon/files/HashedFile.h"
#include "daemon/runtime/ThreadTask.h"

class CAICHStore;
class CFile;

/// Computes the hashes of one file on disk, on half of the processor's cores, and posts a CHashingEvent.
/// After the last one a TASK_EVT_HASHING_BATCH_FINISHED follows.
class CHashingTask : public CThreadTask {
public:
	enum class Purpose {
		SharedFile,
		Download,           ///< all parts are there
		IncompleteDownload, ///< no tree, which would cover the gaps
		MissingTree,        ///< of a known file: nothing but the tree, which the store has lost
	};

	/// @param owner the download or known file, 0 for a new shared file
	CHashingTask(
	    Purpose purpose, const CPath& path, const CPath& filename, CAICHStore& store, uint32_t owner = 0);

	void OnLastTask() override;

protected:
	void Entry() override;
	void OnExit() override;

private:
	[[nodiscard]] HashedFile OpenFile(CFile& file) const;
	[[nodiscard]] HashedFile HashFile();

	Purpose m_purpose;
	CPath m_path;
	CPath m_filename;
	CAICHStore& m_store;
	uint32_t m_owner;
	std::shared_ptr<const HashedFile> m_result;
};
