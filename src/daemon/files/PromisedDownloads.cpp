#include "daemon/files/PromisedDownloads.h"

#include <filesystem>

#include "daemon/files/PartMet.h"
#include "daemon/files/PartMetFiles.h"
#include "libs/platform/ReplaceFile.h"

CPath CPromisedDownloads::PathOf(const CMD4Hash& hash) const
{
	return m_folder.JoinPaths(CPath(hash.Encode() + ".part.met"));
}

std::error_code CPromisedDownloads::Keep(const PartMet& met) const
{
	std::error_code error;
	std::filesystem::create_directory(m_folder.GetNative(), error);
	if (error) {
		return error;
	}
	const std::vector<uint8_t> content = WritePartMet(met);
	platform::Replacement file(PathOf(met.fileHash).GetNative());
	error = file.Open(platform::ACCESS_PRIVATE);
	if (!error) {
		error = file.Write(content.data(), content.size());
	}
	return error ? error : file.CommitShortLived();
}

void CPromisedDownloads::Forget(const CMD4Hash& hash) const
{
	std::error_code error; // none when it wasn't there
	std::filesystem::remove(PathOf(hash).GetNative(), error);
}

std::vector<PartMet> CPromisedDownloads::Load() const
{
	std::vector<PartMet> found;
	for (const CPath& record : ListPartMets(m_folder)) {
		if (std::optional<PartMet> met = LoadPartMet(record)) {
			found.push_back(std::move(*met));
		}
	}
	return found;
}
