/*
 * Writes the waiting pieces of one download into its data file and tells how far it got. The task
 * runs WriteToDisk in the background, which checks the free space before WritePieces opens, fills
 * and closes the file. Errors are logged here; the caller gets only the outcome.
 */
#include "daemon/files/PartWritingTask.h"

#include <system_error>
#include <utility>

#include "daemon/files/PartMetFiles.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/File.h"

namespace {

std::error_code WritePieces(const PartWrite& write, uint64_t& end)
{
	platform::File file;
	std::error_code error = OpenPartData(file, write.dataFile);
	for (auto piece = write.pieces.begin(); !error && piece != write.pieces.end(); ++piece) {
		const auto& [start, bytes] = *piece;
		error = file.Seek(start);
		if (!error) {
			error = file.Write(bytes->data(), bytes->size());
		}
		// The map is sorted by place, so the last success bounds all before it: with 100 bytes
		// each at 0 and 500, and the second refused, this stays 100.
		end = error ? end : start + bytes->size();
	}
	if (const std::error_code closed = file.Close()) { // some disks only tell now what they have refused
		end = 0;
		return closed;
	}
	return error;
}

} // namespace

PartWritten WriteToDisk(const PartWrite& write)
{
	PartWritten result;
	if (write.pieces.empty()) {
		return result;
	}
	const int64_t space = write.dataFile.GetPath().GetFreeSpace();
	// A negative number doesn't count as too little: the write is tried.
	if (space >= 0 && static_cast<uint64_t>(space) < write.neededSpace) {
		result.outcome = PartWritten::Outcome::NoSpace;
		return result;
	}
	if (const std::error_code error = WritePieces(write, result.end)) {
		AddLogLine(LogCategory::PartFile,
		    CFormat("Error while saving part-file: %s (%s)") % write.dataFile.GetPrintable() %
		        ErrorText(error),
		    LOG_CRITICAL);
		result.outcome = PartWritten::Outcome::Failed;
	}
	// Also after a failure, when the first pieces got there.
	if (result.end > 0) {
		result.fileDate = static_cast<uint32_t>(write.dataFile.GetModificationTime());
	}
	return result;
}

// The captured copy shares ownership of the bytes, so they outlive the caller's PartWrite.
CPartWritingTask::CPartWritingTask(const PartWrite& write, std::function<void(const PartWritten&)> onEnd)
    : CDiskTask("Writing in " + write.dataFile.GetPath().GetPrintable(), write.dataFile.GetPrintable(),
          [write] { return WriteToDisk(write); }, std::move(onEnd), {.outcome = PartWritten::Outcome::Failed})
{
}
