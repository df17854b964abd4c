#include "daemon/transfers/uploads/WrittenFiles.h"

#include <algorithm>

using std::chrono::milliseconds;

void CWrittenFiles::Add(const CPath& path, milliseconds now)
{
	constexpr std::chrono::minutes FIRST_PAUSE{1};
	constexpr std::chrono::minutes LONGEST_PAUSE{10};
	File& file = m_files[path];
	if (!file.nextLook) {
		file.pause = std::clamp<milliseconds>(2 * file.pause, FIRST_PAUSE, LONGEST_PAUSE);
		file.nextLook = now + file.pause;
		m_looks.insert(*file.nextLook);
	}
}

void CWrittenFiles::Remove(const CPath& path)
{
	if (const auto file = m_files.find(path); file != m_files.end()) {
		StopWaiting(file->second);
		m_files.erase(file);
	}
}

void CWrittenFiles::BeginLook(milliseconds now, bool isForAll)
{
	std::erase_if(
	    m_files, [](const auto& entry) { return !entry.second.nextLook; }); // gone since the last one
	for (auto& [path, file] : m_files) {
		if (isForAll || *file.nextLook <= now) {
			StopWaiting(file);
		}
	}
}

bool CWrittenFiles::HasTime(const CPath& path) const
{
	const auto file = m_files.find(path);
	return file != m_files.end() && file->second.nextLook;
}

std::optional<milliseconds> CWrittenFiles::GetNextLook() const
{
	return m_looks.empty() ? std::nullopt : std::optional(*m_looks.begin());
}

void CWrittenFiles::StopWaiting(File& file)
{
	if (file.nextLook) {
		m_looks.erase(m_looks.find(*file.nextLook));
		file.nextLook.reset();
	}
}
