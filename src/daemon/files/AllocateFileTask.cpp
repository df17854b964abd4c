#include "daemon/files/AllocateFileTask.h"

#include <cerrno>
#include <utility>

#include "app/MainThread.h"
#include "libs/platform/Disk.h"

namespace {

/// Lets the system fill the file, where it can't just set the space aside.
std::error_code WriteLastByte(platform::File& file, uint64_t size)
{
	const std::error_code error = file.Seek(size - 1);
	return error ? error : file.Write("", 1);
}

} // namespace

CAllocateFileTask::CAllocateFileTask(
    const CPath& dataFile, uint64_t size, uint64_t reserve, std::function<void(int)> onEnd)
    : CThreadTask("Allocating in " + dataFile.GetPath().GetPrintable(), dataFile.GetPrintable(), 2),
      m_dataFile(dataFile), m_size(size), m_reserve(reserve), m_onEnd(std::move(onEnd)), m_result(EIO)
{
}

void CAllocateFileTask::Entry()
{
	m_result = m_size == 0 ? 0 : Allocate().value();
}

std::error_code CAllocateFileTask::Allocate() const
{
	const int64_t space = m_dataFile.GetPath().GetFreeSpace();
	if (space >= 0 && static_cast<uint64_t>(space) < m_size + m_reserve) {
		return std::make_error_code(std::errc::no_space_on_device);
	}
	platform::File file;
	std::error_code error = file.Open(m_dataFile.GetNative(), platform::File::Mode::ReadWrite);
	if (!error) {
		error = platform::ReserveSpace(file, m_size);
		if (error == std::errc::operation_not_supported) {
			error = WriteLastByte(file, m_size);
		}
	}
	const std::error_code closed = file.Close();
	return error ? error : closed;
}

void CAllocateFileTask::OnExit()
{
	RunOnMainThread([onEnd = m_onEnd, result = m_result] { onEnd(result); });
}
