#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <vector>

#include "app/VarkThread.h"
#include "libs/common/LoopTimer.h"
#include "libs/common/Path.h"

class CKnownFile;
class CMemFile;

/// Writes the records of all known files without holding up the main thread: it builds them in small steps
/// between other events, and a thread of its own puts them on the disk. Main thread only.
class CKnownFileSaver {
public:
	using Files = std::vector<const CKnownFile*>;
	static constexpr uint8_t FILE_HEADER = 0x0F;

	/// @param collect gives the files in the order of their records; they must outlive the saver
	/// @param pause between the beginnings of two saves
	CKnownFileSaver(CPath path, std::function<Files()> collect, std::chrono::milliseconds pause);

	/// Saves as soon as the pause allows it, and again after a pause when that fails.
	void Save();
	/// Saves at once and returns when that is done. False when it failed.
	bool Finish();
	/// What is stored was not read whole: a copy is kept when it is replaced.
	void KeepOldFile() { m_mustKeepOldFile = true; }

private:
	void GoOn();
	void Begin();
	[[nodiscard]] bool Build(std::chrono::milliseconds limit);
	bool Write(const CMemFile& content);

	CPath m_path;
	std::function<Files()> m_collect;
	std::chrono::milliseconds m_pause;
	std::chrono::milliseconds m_earliestStart{0};
	Files m_files;
	std::size_t m_next = 0; ///< the first file without a record
	std::shared_ptr<CMemFile> m_content;
	bool m_isWanted = false; ///< a save must still begin
	std::atomic<bool> m_mustKeepOldFile{false};
	std::atomic<bool> m_hasFailed{false}; ///< the last save
	CVarkThread m_writer;
	CLoopTimer m_nextStep{[this] { GoOn(); }};
};
