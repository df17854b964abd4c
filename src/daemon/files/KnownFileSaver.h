#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <span>
#include <system_error>
#include <vector>

#include "app/VarkThread.h"
#include "daemon/files/KnownFile.h"
#include "data/MD4Hash.h"
#include "data/MemFile.h"
#include "libs/common/LoopTimer.h"
#include "libs/common/Path.h"

/// All of them, in the order of their records. None ever goes.
struct KnownFiles {
	std::vector<std::unique_ptr<CKnownFile>> duplicates; ///< in the order in which others took their place
	std::map<CMD4Hash, std::unique_ptr<CKnownFile>> current;
};

/// Writes the records of all known files without holding up the main thread: it builds them in small steps
/// between other events, and a thread of its own puts them on the disk. Main thread only.
class CKnownFileSaver {
public:
	static constexpr uint8_t FILE_HEADER = 0x0F;

	/// @param files may change between any two steps
	/// @param longestPause between the beginnings of two saves; short lists are saved sooner
	CKnownFileSaver(CPath path, const KnownFiles& files, std::chrono::milliseconds longestPause);

	/// Saves as soon as the pause allows it, and again after a pause when that fails.
	void Save();
	/// Saves at once and returns when that is done. False when it failed.
	bool Finish();
	/// What is stored was not read whole: a copy is kept when it is replaced.
	void KeepOldFile() { m_mustKeepOldFile = true; }

private:
	/// In pieces, since a single buffer of 100 MB would be moved again and again while it grows.
	struct Records {
		void Add(const CKnownFile& file);

		std::list<CMemFile> pieces;
		uint32_t count = 0;
	};
	struct Content {
		/// Of the whole file, one after another.
		void ForEachPiece(const std::function<void(std::span<const uint8_t>)>& work) const;

		Records duplicates;
		Records current;
	};

	void GoOn();
	[[nodiscard]] std::chrono::milliseconds GetPause() const;
	void Begin();
	[[nodiscard]] bool Build(std::chrono::milliseconds limit);
	bool Write(const Content& content);
	[[nodiscard]] bool IsStored(const Content& content) const;
	[[nodiscard]] std::error_code Replace(const Content& content) const;

	CPath m_path;
	const KnownFiles& m_files;
	std::chrono::milliseconds m_longestPause;
	std::chrono::milliseconds m_earliestStart{0};
	std::shared_ptr<Content> m_content;
	decltype(KnownFiles::current)::const_iterator m_next; ///< the first one without a record
	bool m_isWanted = false;                              ///< a save must still begin
	std::atomic<bool> m_mustKeepOldFile{false};
	std::atomic<bool> m_hasFailed{false}; ///< the last save
	CVarkThread m_writer;
	CLoopTimer m_nextStep{[this] { GoOn(); }};
};
