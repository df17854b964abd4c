#pragma once

#include <cstddef>
#include <ranges>
#include <unordered_map>

#include "gui/mirror/PartFile.h"
#include "gui/mirror/RemoteContainer.h"
#include "libs/ec/cpp/PartFileEncoderData.h"

/// The daemon's shared files and downloads.
class CKnownFilesRem : public CRemoteContainer<CKnownFile> {
public:
	/// Null when there is no such download.
	[[nodiscard]] const CPartFile* FindDownload(uint64_t id) const;
	/// For loops: "const CPartFile&" one after another, in any order. They are few among many shared files.
	[[nodiscard]] auto GetDownloads() const
	{
		return m_downloads | std::views::transform(
		                         [](const auto& entry) -> const CPartFile& { return *entry.second.file; });
	}

	/// What peers wanted of all files since the daemon's start, and got.
	struct Totals {
		uint64_t requests = 0;
		uint64_t accepts = 0;
		uint64_t uploaded = 0; ///< bytes
	};
	[[nodiscard]] Totals GetTotals() const;

	void EndAnew(MirrorChanges::Ids& touched);
	/// @return how many files are new
	std::size_t ProcessUpdate(const CECTag& answer, MirrorChanges& changes);

private:
	/// How a download has ended so far. It can fail first.
	enum class End : uint8_t { None, Failed, Complete };

	struct Download {
		const CPartFile* file = nullptr;
		End end = End::None; ///< as it was told
	};

	[[nodiscard]] static End GetEnd(const CPartFile& file);
	/// Returns those that have ended now.
	MirrorChanges::Ids UpdateDownloads(const MirrorChanges::Ids& touched);

	std::unordered_map<uint64_t, Download> m_downloads;
	/// Only of files whose parts anybody has or wants. The daemon codes a status as its difference from the
	/// last one.
	std::unordered_map<uint64_t, PartFileEncoderData> m_decoders;
};
