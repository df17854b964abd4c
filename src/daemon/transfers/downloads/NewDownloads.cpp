// How downloads come into the queue: by links and search results.

#include <utility>

#include <wx/intl.h>

#include "daemon/files/KnownFile.h"
#include "daemon/servers/SearchFile.h"
#include "daemon/servers/SearchList.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerList.h"
#include "daemon/servers/ServerListUpdate.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/messages/FileAnswer.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "data/MagnetURI.h"
#include "data/MemFile.h"
#include "data/NamedSource.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

namespace {

/// Whether a tag of a search result tells something that will still be true of the file.
bool IsUseful(const CTag& tag)
{
	// A tag passes by both its name and its type. A known name with the wrong type or an empty
	// value is dropped, and so is a name that isn't listed, such as one for the number of sources.
	switch (tag.GetNameId()) {
	case TAG_MEDIA_ARTIST:
	case TAG_MEDIA_ALBUM:
	case TAG_MEDIA_TITLE:
	case TAG_MEDIA_CODEC:
	case TAG_FILETYPE:
	case TAG_FILEFORMAT:
		return tag.IsStr() && !tag.GetStr().empty();
	// A length of zero comes in two spellings, "0: 0" and "0:0", and says as little as an empty
	// one.
	case TAG_MEDIA_LENGTH:
		return tag.IsStr() && !tag.GetStr().empty() && tag.GetStr() != "0: 0" && tag.GetStr() != "0:0";
	case TAG_MEDIA_BITRATE:
		return tag.GetType() == TAGTYPE_UINT32 && tag.GetInt() != 0;
	default:
		return false;
	}
}

// Gives the file the root hash that the link carries and marks it as verified, so the link is
// believed over a different hash known before. A complete file is left as it is.
void TakeTreeHash(CPartFile& file, const CED2KFileLink& link)
{
	CAICHHashSet& hashes = file.GetAICHHashSet();
	// With the same hash as before there is nothing to change, and the record isn't written again
	// when a link is clicked twice.
	if (link.HasValidAICHHash() && file.IsPartFile() &&
	    (!hashes.IsMasterHashValid() || hashes.GetMasterHash() != link.GetAICHHash())) {
		hashes.SetMasterHash(link.GetAICHHash(), AICHSET_VERIFIED);
		file.SavePartFile();
	}
}

} // namespace

// Turns the text into a link object and hands it to AddLinkObject. What goes wrong on the way ends
// as a line in the log and false, not as an exception of these three kinds.
bool CDownloadQueue::AddLink(const wxString& link, uint8_t category)
{
	wxString text = link;
	// A magnet link goes the way of an eD2k link once it is converted. An empty text means that it
	// has no such form.
	if (link.StartsWith("magnet:")) {
		text = CMagnetURI(link).ToED2KLink();
		if (text.empty()) {
			AddLogLine(CFormat(_("Cannot convert magnet link to eD2k: %s")) % link, LOG_CRITICAL);
			return false;
		}
	}
	if (!text.StartsWith("ed2k://")) {
		AddLogLine(CFormat(_("Unknown protocol of link: %s")) % link, LOG_CRITICAL);
		return false;
	}
	wxString error;
	try {
		// The link object is a temporary that is gone after this statement, while the callback may
		// run much later. So the callback holds copies of the text and the category and parses the
		// text anew. The closing slash is added when it is lacking.
		return AddLinkObject(*CreateLinkFromUrl(text.EndsWith("/") ? text : text + "/"), category,
		    [this, link, category] { AddLink(link, category); });
	} catch (const wxString& reason) {
		error = reason;
	} catch (const CVarkException& reason) {
		error = reason.what();
	} catch (const std::exception& reason) {
		error = reason.what();
	}
	AddLogLine(CFormat(_("Invalid eD2k link! ERROR: %s")) % error, LOG_CRITICAL);
	return false;
}

bool CDownloadQueue::AddLinkObject(
    const CED2KLink& link, uint8_t category, const std::function<void()>& addAgain)
{
	// The casts aren't checked at run time, so GetKind has to name the real type of the object.
	switch (link.GetKind()) {
	case CED2KLink::Kind::ServerList:
		// True means here that the update was asked for. Its outcome isn't known yet.
		m_transfers.servers.listupdate->UpdateServerMetFromURL(
		    static_cast<const CED2KServerListLink&>(link).GetAddress());
		return true;
	case CED2KLink::Kind::Server:
		return AddServerLink(static_cast<const CED2KServerLink&>(link));
	case CED2KLink::Kind::File:
		return AddED2KFileLink(static_cast<const CED2KFileLink&>(link), category, addAgain);
	}
	return false;
}

// A link gives no name for the server, so its address in text form is shown in the list.
bool CDownloadQueue::AddServerLink(const CED2KServerLink& link)
{
	auto server = std::make_unique<CServer>(link.GetAddress());
	server->SetListName(link.GetAddress().GetHashCodeText());
	return m_transfers.servers.serverlist->AddServer(std::move(server), true);
}

// The link leads either to a download that is there already, which gains the hash and the sources,
// or to a new one. False means that no download can use the link now, though addAgain may still be
// called later.
bool CDownloadQueue::AddED2KFileLink(
    const CED2KFileLink& link, uint8_t category, const std::function<void()>& addAgain)
{
	CPartFile* file = nullptr;
	if (IsFileExisting(link.GetHash(), link.GetSize(), addAgain)) {
		// IsFileExisting is also true for a shared file that isn't among the downloads, hence the
		// check for null. A download that is being deleted must not gain sources.
		file = GetFileByID(link.GetHash());
		if (file == nullptr || file->IsDeletePending()) {
			return false;
		}
		TakeTreeHash(*file, link);
	} else {
		auto download = std::make_unique<CPartFile>(m_transfers);
		download->SetFileHash(link.GetHash());
		download->SetFileName(CPath(link.GetName()));
		download->SetFileSize(link.GetSize());
		// Bad part hashes don't stop the download. It begins without those of the link, and the
		// log tells of it.
		if (link.GetHashSet() != nullptr && !download->TakeHashSet(ReadHashSet(*link.GetHashSet()).parts)) {
			AddLogLine(LogCategory::PartFile, "eD2K link contained invalid hashset: " + link.GetLink(),
			    LOG_CRITICAL);
		}
		// This has to come before AddDownload, which takes the object away and leaves the pointer
		// here null.
		TakeTreeHash(*download, link);
		file = AddDownload(std::move(download), category);
		if (file == nullptr) {
			return false;
		}
	}
	// Both ways meet here with a file that is in the queue. A download that couldn't begin has
	// returned before, so its link isn't kept.
	AddFoundSources(*file);
	linkSources.Add(link);
	return true;
}

void CDownloadQueue::AddSearchResult(const CSearchFile& result, uint8_t category)
{
	// The result may be gone when this is called, so it captures hash and size instead of a
	// reference and looks the result up again. If the search was closed meanwhile, nothing
	// happens.
	const auto addAgain = [this, hash = result.GetFileHash(), size = result.GetFileSize(), category] {
		if (const CSearchFile* found = m_transfers.servers.searchlist->results.FindResult(hash, size)) {
			AddSearchResult(*found, category);
		}
	};
	if (IsFileExisting(result.GetFileHash(), result.GetFileSize(), addAgain)) {
		// Choosing a result again isn't useless: the search may have found new sources since the
		// download began.
		if (CPartFile* present = GetFileByID(result.GetFileHash())) {
			AddFoundSources(*present);
		}
		return;
	}
	auto download = std::make_unique<CPartFile>(m_transfers);
	download->SetFileHash(result.GetFileHash());
	download->SetFileName(result.GetFileName());
	download->SetFileSize(result.GetFileSize());
	// The tags come from strangers, so those that pass IsUseful are taken and the others are just
	// logged.
	for (const CTag& tag : result.GetTags()) {
		const bool isUseful = IsUseful(tag);
		if (isUseful) {
			download->AddTagUnique(tag);
		}
		LOG_DEBUG(LogCategory::PartFile, CFormat("CPartFile::CPartFile(CSearchFile*): %s tag %s") %
		                                     (isUseful ? "added" : "ignored") % tag.DescribeValue());
	}
	CPartFile* const file = AddDownload(std::move(download), category);
	if (file == nullptr) {
		return;
	}
	AddFoundSources(*file);
}

/// Whom searches have named as long as their results are there.
void CDownloadQueue::AddFoundSources(CPartFile& file)
{
	// A download that is complete may still be in the queue, and it needs nobody.
	if (!file.IsPartFile()) {
		return;
	}
	std::vector<NamedSource> sources;
	for (const auto& [client, server] :
	    m_transfers.servers.searchlist->results.FindSources(file.GetFileHash())) {
		sources.push_back({.dest = client, .server = server});
	}
	AddSources(file, sources, SourceOrigin::SearchResult);
}

/// Tells the user when it is. A shared file that was deleted on the disk can be downloaded again: the disk is
/// asked whether it is there.
/// @param size with which it was to be added: liars offer files with a wrong one, which nobody has
/// @param addAgain called later when it has gone
bool CDownloadQueue::IsFileExisting(
    const CMD4Hash& hash, uint64_t size, const std::function<void()>& addAgain) const
{
	// Downloads are asked before the shared files, as an unfinished one may be shared too and
	// needs another message.
	if (const CPartFile* file = FindUnfinished(hash)) {
		const bool isGoing = file->IsDeletePending();
		const wxString reason =
		    isGoing
		        ? _("The file '%s' is still being deleted. Try again when it has gone from the downloads.")
		        : _("You are already trying to download the file '%s'");
		wxString text = CFormat(reason) % file->GetFileName().GetPrintable();
		// The hash is the same, but the size may differ: with 700 bytes in the queue and 900 in
		// the link, both numbers are shown. The download in the queue stays as it is.
		if (!isGoing && file->GetFileSize() != size) {
			text +=
			    ". " + (CFormat(_("But it has another size there (%u bytes instead of %u), and only one of "
			                      "them is right. If nobody has yours, cancel it first.")) %
			               file->GetFileSize() % size);
		}
		AddLogLine(text, LOG_CRITICAL);
		return true;
	}
	const CKnownFile* file = m_transfers.sharedfiles->FindOwnFile(hash);
	if (file == nullptr || file->ArePartHashesOf(size)) {
		return false;
	}
	AddLogLine(CFormat(_("You already have the file '%s'") + ". " +
	                   _("If it has gone from the disk, it is downloaded again.")) %
	               file->GetFileName().GetPrintable(),
	    LOG_CRITICAL);
	// The answer comes later through addAgain. Until then the file counts as existing, so the
	// caller makes no download now.
	m_transfers.sharedfiles->LookFor(*file, addAgain);
	return true;
}

/// Null when not even the configuration folder has room for it.
CPartFile* CDownloadQueue::AddDownload(std::unique_ptr<CPartFile> file, uint8_t category)
{
	// The reference stays good when the pointer is moved into the queue below, as the object
	// itself doesn't move.
	CPartFile& added = *file;
	if (category < m_transfers.preferences.GetCatCount()) {
		added.SetCategory(category);
	} else {
		LOG_DEBUG(LogCategory::DownloadQueue, "Tried to add download into invalid category.");
	}
	// The first download of an empty queue runs even when new ones are to be paused.
	if (CPreferences::AddNewFilesPaused && !m_files.empty()) {
		added.StopFile();
	}
	// Begin comes before Insert, so a download that fails here was never in the queue. It is
	// destroyed on return, with nothing to undo there.
	if (const std::error_code error = added.Begin()) {
		AddLogLine(
		    CFormat(_("'%s' can't be downloaded: the next start would not know of it, as nothing can be "
		              "written to '%s' (%s)")) %
		        added.GetFileName().GetPrintable() % m_transfers.configDir % ErrorText(error),
		    LOG_CRITICAL);
		return nullptr;
	}
	Insert(std::move(file));
	SetBusy(added);     // its disk can begin
	m_lastSort.reset(); // many may come before the next tick
	m_transfers.servers.searchlist->results.UpdateSearchFileByHash(added.GetFileHash());
	AddLogLine(CFormat(_("Downloading %s")) % added.GetFileName().GetPrintable(), LOG_CRITICAL);
	return &added;
}
