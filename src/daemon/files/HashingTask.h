#pragma once

#include <functional>
#include <optional>

#include "daemon/files/HashedFile.h"
#include "daemon/runtime/ThreadTask.h"

class CAICHStore;
class CFile;

/// Computes the hashes of one file on disk, on half of the processor's cores.
class CHashingTask : public CThreadTask {
public:
	enum class Purpose {
		SharedFile,
		Download,           ///< all parts are there
		IncompleteDownload, ///< no tree, which would cover the gaps
		MissingTree,        ///< of a known file: nothing but the tree, which the store has lost
	};

	/// Gets the result, or nothing when the file could not be hashed.
	using OnEnd = std::function<void(const std::optional<HashedFile>&)>;

	/// @param onEnd runs on the main thread, in every case
	/// @param onLast runs there after it when no more files wait to be hashed
	/// @param onBusy runs there before it when somebody is still writing the file
	CHashingTask(Purpose purpose, const CPath& path, const CPath& filename, CAICHStore& store, OnEnd onEnd,
	    std::function<void()> onLast = {}, std::function<void()> onBusy = {}, int priority = 0);

	[[nodiscard]] unsigned GetMaxAtOnce() const override;
	void OnLastTask() override;

protected:
	void Entry() override;
	void OnExit() override;

private:
	[[nodiscard]] HashedFile OpenFile(CFile& file) const;
	void WaitUntilOld(const CPath& path) const;
	[[nodiscard]] HashedFile HashFile();

	Purpose m_purpose;
	CPath m_path;
	CPath m_filename;
	CAICHStore& m_store;
	OnEnd m_onEnd;
	std::function<void()> m_onLast;
	std::function<void()> m_onBusy;
	bool m_isBusy = false;
	std::optional<HashedFile> m_result;
};
