// Somebody may be a source of several downloads, but is asked for one of them at a time.

#include <algorithm>
#include <utility>

#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "data/PartSize.h"

namespace {

/// Its sources take all blocks at once, and nothing is left for another one.
bool IsTaken(const CPartFile& file)
{
	constexpr uint64_t SHARE = 3 * ZQBLOCKSIZE;
	return file.GetData().GetMissing().GetGapSize() <= file.GetSourceCount() * SHARE;
}

} // namespace

std::vector<CPartFile*> DownloadSide::GetWantedFiles() const
{
	std::vector<CPartFile*> files;
	if (m_reqfile != nullptr) {
		files.push_back(m_reqfile);
	}
	for (const auto& [id, other] : m_otherFiles) {
		files.push_back(other.file);
	}
	return files;
}

bool DownloadSide::AddRequestForAnotherFile(CPartFile& file)
{
	if (!m_otherFiles.try_emplace(file.GetECID(), OtherFile{.file = &file, .leftAt = {}}).second) {
		return false;
	}
	file.Sources().AddBusyElsewhere(m_client);
	if (m_downloadState == DS_TOOMANYCONNS && m_aboutFile.losses > 0) { // he may never find that one again
		(void)SwapToAnotherFile({.target = &file});
	}
	return true;
}

bool DownloadSide::RemoveRequestForAnotherFile(CPartFile& file)
{
	file.Sources().RemoveBusyElsewhere(m_client);
	return m_otherFiles.erase(file.GetECID()) != 0;
}

void DownloadSide::ClearOtherRequestedFiles()
{
	for (const auto& [id, other] : std::exchange(m_otherFiles, {})) {
		other.file->Sources().RemoveBusyElsewhere(m_client);
	}
}

bool DownloadSide::IsSuspended(const OtherFile& other) const
{
	constexpr std::chrono::minutes SUSPENSION{15};
	return other.leftAt && m_client.GetTransfers().Now() - *other.leftAt < SUSPENSION;
}

/// Whoever had nothing for it may have something by now: others who owed the rest may have gone.
bool DownloadSide::MayHaveNeededParts(const OtherFile& other) const
{
	return other.hasNeededParts || !IsSuspended(other);
}

bool DownloadSide::IsValidSwapTarget(const OtherFile& other, const SwapOptions& options) const
{
	const bool isWorthIt = // for a guess he doesn't leave a file from which he has something
	    m_downloadState == DS_NONEEDEDPARTS ? MayHaveNeededParts(other) : other.hasNeededParts;
	return (options.ignoreSuspension || !IsSuspended(other)) && (options.ignoreNoNeeded || isWorthIt) &&
	       (options.target == nullptr || options.target == other.file) && other.file->IsReadyForData();
}

/// The most urgent one. Files from which he has something come before all others. Several sources of many
/// pictures turn to different ones.
CPartFile* DownloadSide::FindSwapTarget(const SwapOptions& options) const
{
	constexpr int NEEDED_PARTS = 10;
	CPartFile* best = nullptr;
	int bestPriority = -1;
	for (const auto& [id, other] : m_otherFiles) {
		if (IsValidSwapTarget(other, options)) {
			const bool hasSomething = MayHaveNeededParts(other) && other.losses == 0;
			const int priority = 2 * (other.file->GetDownPriority() + (hasSomething ? NEEDED_PARTS : 0)) +
			                     (IsTaken(*other.file) ? 0 : 1); // among equals
			if (priority > bestPriority) {
				best = other.file;
				bestPriority = priority;
			}
		}
	}
	return best;
}

bool DownloadSide::SwapToAnotherFile(const SwapOptions& options)
{
	if (m_reqfile == nullptr || m_downloadState == DS_DOWNLOADING) {
		return false;
	}
	CPartFile& old = *m_reqfile;
	CPartFile* const target = FindSwapTarget(options);
	if (target == nullptr || !old.RemoveSource(m_client)) {
		return false;
	}
	if (!options.removeCompletely) {
		m_otherFiles[old.GetECID()] = {.file = &old,
		    .hasNeededParts = m_downloadState != DS_NONEEDEDPARTS,
		    .leftAt = m_client.GetTransfers().Now(),
		    .losses = m_aboutFile.losses};
		old.Sources().AddBusyElsewhere(m_client);
	}
	const OtherFile next = m_otherFiles.extract(target->GetECID()).mapped();
	target->Sources().RemoveBusyElsewhere(m_client);
	SetDownloadState(DS_NONE);
	m_remoteQueueRank = m_oldRemoteQueueRank = 0;
	SetRequestFile(target);
	if (next.losses > 0) { // he still has to find it again
		m_aboutFile.losses = next.losses;
		AskLater(*next.leftAt);
	}
	target->Sources().Add(m_client);
	return true;
}

void DownloadSide::Leave(CPartFile& file)
{
	if (&file != m_reqfile) {
		if (RemoveRequestForAnotherFile(file)) {
			file.Sources().AddDead(m_client);
		}
		return;
	}
	file.Sources().AddDead(m_client);
	if (m_downloadState == DS_DOWNLOADING) {
		CancelTransfer(DS_NONE);
	}
	if (!SwapToAnotherFile({.ignoreNoNeeded = true, .ignoreSuspension = true, .removeCompletely = true})) {
		m_client.GetTransfers().downloadqueue->DropSource(m_client);
	}
}

void DownloadSide::OnFileNotFound(CPartFile& file)
{
	m_aboutFile.isReaskPending = m_aboutFile.isReaskPending && &file != m_reqfile;
	if (&file == m_reqfile && m_downloadState == DS_DOWNLOADING) {
		file.Sources().AddDead(m_client); // but what he sends is welcome
		return;
	}
	if (&file != m_reqfile || !CountLoss()) {
		Leave(file);
	} else if (!SwapToAnotherFile({.ignoreNoNeeded = true, .ignoreSuspension = true})) {
		AskLater(m_client.GetTransfers().Now());
		m_connection.isHashSetPending = false;
	}
	AskForOtherThan(file);
}

/// Of the file that we want from him. Whoever has made its link may have told a wrong one: that is no reason
/// to shun him, who may have other files for us.
void DownloadSide::OnOtherSize()
{
	CPartFile& file = *m_reqfile;
	Leave(file);
	AskForOtherThan(file);
}

void DownloadSide::AskForOtherThan(const CPartFile& file)
{
	if (m_reqfile != nullptr && m_reqfile != &file && m_aboutFile.losses == 0 && m_client.IsConnected()) {
		(void)AskForDownload(); // he may have a slot for us
	}
}

/// Whoever had the file may find it again: when its user has given it another name, or has changed its date,
/// he has to hash it first. The same may have happened to all files of a folder, or before our first question
/// to somebody whom the user's link names. Returns whether he is worth another question.
bool DownloadSide::CountLoss()
{
	const bool hasLostOthers =
	    std::ranges::any_of(m_otherFiles, [](const auto& entry) { return entry.second.losses > 0; });
	const CLinkSources& links = m_client.GetTransfers().downloadqueue->linkSources;
	const bool isNamedByUser = m_client.GetSourceFrom() == SourceOrigin::Link ||
	                           links.IsNamed(m_reqfile->GetFileHash(), m_client.GetDest());
	if (m_partStatus.size() == 0 && m_aboutFile.losses == 0 && !hasLostOthers && !isNamedByUser) {
		return false;
	}
	SetPartStatus({});
	m_aboutFile.isCompleteSource = false;
	return ++m_aboutFile.losses <= PAUSES_AFTER_LOSS.size();
}

void DownloadSide::ForgetLosses(CPartFile& file)
{
	const auto other = m_otherFiles.find(file.GetECID());
	if (&file == m_reqfile && std::exchange(m_aboutFile.losses, 0) > 0) {
		m_aboutFile.lastAsked.reset();
	} else if (other != m_otherFiles.end() && std::exchange(other->second.losses, 0) > 0) {
		other->second.leftAt.reset();
		if (m_aboutFile.losses > 0) { // else he is busy with a file that he has
			(void)SwapToAnotherFile({.target = &file});
		}
	}
}
