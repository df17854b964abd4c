#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include "daemon/files/AICHHashSet.h"
#include "daemon/files/FileStatistic.h"
#include "daemon/files/FoundFile.h"
#include "daemon/files/PartAvailability.h"
#include "data/AbstractFile.h"
#include "data/FilePriority.h"
#include "libs/common/Watched.h"
#include "libs/ec/cpp/ECID.h"

class BitVector;
struct HashedFile;
struct PartMet;

/// A file whose content was hashed here: one that is shared, or was downloaded once. Main thread only.
/// Times are seconds since 1970.
class CKnownFile : public CAbstractFile, public CECID {
public:
	CKnownFile();
	explicit CKnownFile(const HashedFile& hashed);
	CKnownFile(const CKnownFile&) = delete;
	CKnownFile& operator=(const CKnownFile&) = delete;

	/// True for a download that isn't complete yet.
	[[nodiscard]] virtual bool IsPartFile() const { return false; }

	/// The directory that holds the file.
	[[nodiscard]] const CPath& GetFilePath() const { return m_shown->path; }
	void SetFilePath(const CPath& path);
	/// When the file was last changed before it was hashed.
	[[nodiscard]] uint32_t GetFileDate() const { return m_date; }
	void SetFileDate(uint32_t date);
	/// Of the file on the disk whose content was hashed.
	[[nodiscard]] const FileOrigin& GetOrigin() const { return m_origin; }
	void SetOrigin(const FileOrigin& origin);
	void SetFileName(const CPath& name) override;
	void SetFileSize(uint64_t size) override;
	/// The file is added there whenever its date, name, size or origin change: for a list that finds it by
	/// them.
	void ReportChangesTo(std::vector<CKnownFile*>& changed) { m_changed = &changed; }

	[[nodiscard]] uint16_t GetPartCount() const;
	/// What other clients count: one more when the last part is full.
	[[nodiscard]] uint16_t GetED2KPartCount() const;
	/// None for a file below one part, whose only part hash is the file hash.
	[[nodiscard]] uint16_t GetED2KPartHashCount() const;
	/// A small file may consist of a larger one's part hashes. Then both have the same hash.
	/// @param size of the larger one
	[[nodiscard]] bool ArePartHashesOf(uint64_t size) const;

	[[nodiscard]] const std::vector<CMD4Hash>& GetHashList() const { return m_hashlist; }
	/// Takes the hashes from a link or another client, when they are all there and belong to the file.
	[[nodiscard]] bool SetPartHashes(std::vector<CMD4Hash> hashes);
	/// Empty for a part whose hash isn't known.
	[[nodiscard]] CMD4Hash GetPartHash(unsigned part) const;

	[[nodiscard]] CAICHHashSet& GetAICHHashSet() { return m_shown.Change().aichSet; }
	[[nodiscard]] const CAICHHashSet& GetAICHHashSet() const { return m_shown->aichSet; }
	/// Whether the master hash can be named to others: it was hashed here or stood in the user's link.
	[[nodiscard]] bool HasUsableAICHHashSet() const;
	/// 32 Base32 characters, or nothing without a usable hash set.
	[[nodiscard]] wxString GetAICHMasterHash() const;

	// The record in known.met. All throw what the stream throws, and CInvalidPacket for a tag that makes no
	// sense.
	void WriteToFile(CFileDataIO& file) const;
	/// False for a record that contradicts itself; the file is then worthless.
	[[nodiscard]] virtual bool LoadFromFile(CFileDataIO& file);
	// What the record of a download has in common with that of a known file: all but what CPartData stores,
	// and what only a download has.
	void StoreIn(PartMet& met) const;
	void TakeFrom(const PartMet& met);
	/// Goes on where the record of the same content under another name or date ends.
	void TakeOverFrom(const CKnownFile& older);

	// The user's comment and rating are kept in the configuration file.
	[[nodiscard]] const wxString& GetFileComment() const override;
	[[nodiscard]] uint8_t GetFileRating() const override;
	void SetCommentAndRating(const wxString& comment, uint8_t rating);

	[[nodiscard]] FilePriority GetUpPriority() const { return m_shown->upPriority; }
	void SetUploadPriority(FilePriority priority);
	[[nodiscard]] bool IsAutoUpPriority() const { return m_shown->autoUpPriority; }
	void SetAutoUpPriority(bool on) { m_shown.Change().autoUpPriority = on; }

	[[nodiscard]] CFileStatistic& GetStatistic() { return m_shown.Change().stats; }
	[[nodiscard]] const CFileStatistic& GetStatistic() const { return m_shown->stats; }

	/// Whether the server was told of the file.
	/// @param server number of the connection to it; 0 is none
	[[nodiscard]] bool IsPublishedToServer(uint32_t server) const { return m_publishedToServer == server; }
	void SetPublishedToServer(uint32_t server) { m_publishedToServer = server; }
	/// True once in 5 hours.
	[[nodiscard]] bool IsKadSourcePublishDue(uint32_t now);
	/// Others know that we have the file, maybe since an earlier run.
	[[nodiscard]] bool IsKadSourcePublished(uint32_t now) const
	{
		return now < m_kadSourcePublished + KAD_SOURCE_INTERVAL;
	}
	/// True once a day, and after a change, for a file with comment or rating.
	[[nodiscard]] bool IsKadNotesPublishDue(uint32_t now);

	// Nobody was told yet, or others must be told anew.
	void ForgetKadSourcePublish() { SetKadSourceDue(0); }
	void SetKadSourceDue(uint32_t time) { m_kadSourcePublished = time - std::min(time, KAD_SOURCE_INTERVAL); }
	void SetKadNotesDue(uint32_t time) { m_kadNotesDue = time; }

	/// Counts the parts of a client that downloads the file, or takes them away again.
	void UpdateUploadPartCounts(const BitVector& parts, bool add);
	/// How many of those clients have each part. Empty before the first one came.
	[[nodiscard]] std::span<const uint16_t> GetPartAvailability() const { return m_shown->partAvailability; }
	/// It is more than a minute ago that the complete copies were counted.
	[[nodiscard]] bool IsEstimateDue(uint32_t now) const { return now > m_completeSourcesDue; }
	/// Estimates anew, when that is due, how many complete copies there are.
	/// @param reported what those clients say of it
	void UpdatePartsInfo(std::vector<uint16_t> reported, uint32_t now);
	/// So many sources do those know to whom the file has just been published.
	void ReportSources(uint32_t total, uint32_t complete);
	[[nodiscard]] uint16_t GetTotalSources() const { return m_shown->totalSources; }
	[[nodiscard]] uint16_t GetCompleteSources() const { return m_shown->copies.likely; }
	[[nodiscard]] uint16_t GetCompleteSourcesLow() const { return m_shown->copies.low; }
	[[nodiscard]] uint16_t GetCompleteSourcesHigh() const { return m_shown->copies.high; }

	/// Another number when anything above may have changed.
	[[nodiscard]] uint32_t CountChanges() const { return m_shown.CountChanges(); }

protected:
	/// @param reported how many complete copies others know of
	[[nodiscard]] virtual CompleteCopies EstimateCopies(std::vector<uint16_t> reported) const;

	std::vector<CMD4Hash> m_hashlist;

private:
	/// What users see of a file, besides its name, size, comment and rating.
	struct Shown {
		CFileStatistic stats;
		CAICHHashSet aichSet;
		CPath path;
		std::vector<uint16_t> partAvailability;
		uint16_t totalSources = 0;
		CompleteCopies copies;
		FilePriority upPriority = PRIORITY_NORMAL;
		bool autoUpPriority = false;
	};

	static constexpr uint32_t KAD_SOURCE_INTERVAL = 5 * 60 * 60;
	static constexpr uint32_t KAD_NOTES_INTERVAL = 24 * 60 * 60;

	void ReportChange();
	void LoadCommentAndRating() const;
	void WriteHashSet(CFileDataIO& file) const;
	void WriteTagsToFile(CFileDataIO& file) const;
	[[nodiscard]] bool LoadHashSet(CFileDataIO& file);
	[[nodiscard]] bool LoadTagsFromFile(CFileDataIO& file);
	[[nodiscard]] bool ApplyTags(TagList& tags);
	[[nodiscard]] bool ApplyTag(const CTag& tag);
	void SetStoredName(const wxString& text);
	void SetStoredPriority(uint8_t priority);

	CWatched<Shown> m_shown;
	uint32_t m_date = 0;
	FileOrigin m_origin;
	std::vector<CKnownFile*>* m_changed = nullptr; ///< belongs to the list that holds the file
	uint32_t m_kadSourcePublished = 0;
	uint32_t m_kadNotesDue = 0;
	uint32_t m_completeSourcesDue = 0;
	uint32_t m_publishedToServer = 0;
	mutable bool m_commentLoaded = false;
};
