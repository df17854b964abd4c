#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include <wx/string.h>

#include "daemon/runtime/ThreadTask.h"
#include "data/GapList.h"
#include "libs/common/Path.h"

/// Where the bytes of a file lie that others can have.
struct FileOnDisk {
	/// When its hashes were made. They are worth nothing for another version.
	struct Version {
		uint32_t date = 0;
		uint64_t size = 0;

		[[nodiscard]] bool operator==(const Version&) const = default;
	};

	CPath path;
	std::optional<Version> version; ///< none for a download, which changes all the time

	[[nodiscard]] bool operator==(const FileOnDisk&) const = default;
};

/// A block of a file, or why there is none.
struct ReadBlock {
	enum class Result {
		Good,
		Missing, ///< there is no such file
		Changed, ///< it has another version
		Failed,  ///< the disk refused
	};

	FileOnDisk file;
	Result result = Result::Failed;
	wxString failure;
	int64_t changed = 0; ///< as FileOrigin has it; 0 for a download
	std::vector<uint8_t> bytes;
	std::vector<uint8_t> packed; ///< the same, compressed; empty unless that was asked for
};

/// Reads a block of a file for a peer, and has it compressed for him. Both take longer than the main thread
/// can wait.
class CBlockReadingTask : public CThreadTask {
public:
	using OnEnd = std::function<void(std::shared_ptr<const ReadBlock>)>;

	/// @param reader names the peer and the file: one block at a time
	/// @param onEnd runs on the main thread, in every case
	CBlockReadingTask(
	    const wxString& reader, FileOnDisk file, const ByteRange& block, bool shouldPack, OnEnd onEnd);

	[[nodiscard]] unsigned GetMaxAtOnce() const override;
	[[nodiscard]] bool IsUrgent() const override { return true; }

protected:
	void Entry() override;
	void OnExit() override;

private:
	[[nodiscard]] ReadBlock::Result Read();

	ByteRange m_range;
	bool m_shouldPack;
	OnEnd m_onEnd;
	const std::shared_ptr<ReadBlock> m_block = std::make_shared<ReadBlock>();
};
