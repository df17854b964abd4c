// Requests about downloads. A download is named by its hash.

#include <optional>

#include <wx/intl.h>

#include "daemon/remote/ECServerSocket.h"
#include "daemon/remote/Requests.h"
#include "daemon/servers/SearchList.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"
#include "libs/common/StringFunctions.h"
#include "prefs/Preferences.h"

namespace {

constexpr std::size_t MAX_SHOWN_LINK = 300; ///< behind its name and hash stand whole destinations of sources

/// The number that comes with a download or a link, in eight bits.
uint8_t GetValue(const CECTag& tag)
{
	// Takes the first child whatever its name is, and 0 when there is none. Larger numbers lose
	// their upper bits: 258 becomes 2.
	return tag.GetChildren().empty() ? uint8_t{0} : static_cast<uint8_t>(tag.GetChildren().front().GetInt());
}

/// A category that doesn't exist is none. Whoever tells its title gets that one, wherever it stands now.
uint8_t GetCategory(const CECTag& tag, const CTransfers& transfers)
{
	const uint8_t category = GetValue(tag);
	// A value other than 0 proves that there is a first child, so front() is reached only when it
	// exists.
	const CECTag* const title =
	    category == 0 ? nullptr : tag.GetChildren().front().GetTagByName(EC_TAG_CATEGORY_KNOWN_TITLE);
	if (title != nullptr) {
		return static_cast<uint8_t>(transfers.preferences.FindCategory(category, title->GetStringData()));
	}
	// With 4 categories, 3 is accepted and 4 becomes 0.
	return category < transfers.preferences.GetCatCount() ? category : uint8_t{0};
}

/// A command for all downloads of a category names it with each of them: a remote control may not know yet
/// who is in which.
bool IsWhereItIsMeant(const CPartFile& file, const CECTag& tag, const CPreferences& preferences)
{
	const CECTag* const category = tag.GetTagByName(EC_TAG_CATEGORY);
	// Without the tag the command isn't bound to a category. With it, number and title must both
	// fit, because a number alone may stand for another category by now.
	return category == nullptr ||
	       (file.GetCategory() == category->GetInt() &&
	           preferences.GetCategory(file.GetCategory()).title ==
	               category->GetTagByNameSafe(EC_TAG_CATEGORY_KNOWN_TITLE).GetStringData());
}

/// Has each of them asked for another download.
/// @return why none of them is; empty when one is, or when there is nobody
wxString Swap(const std::set<CClientRef>& sources, const DownloadSide::SwapOptions& options)
{
	wxString obstacle;
	bool isAnySwapped = false;
	for (const CClientRef& source : sources) {
		// Fetched before the swap, which may change what the source is asked for.
		const CPartFile* present = source->Download().GetRequestFile();
		if (source->Download().SwapToAnotherFile(options)) {
			// One success is enough: the obstacles of the other sources are then not reported.
			isAnySwapped = true;
		} else if (source->Download().GetDownloadState() == DS_DOWNLOADING && present != nullptr) {
			// Replaces the general message below, which is set only when there is none yet. If one
			// source has no other download and the next is sending, the user reads about the one
			// that is sending, since he can do something about that.
			obstacle = CFormat(_("The source is sending '%s' now. Pause that to have it asked for another "
			                     "file.")) %
			           present->GetFileName().GetPrintable();
		} else if (obstacle.empty()) {
			obstacle = _("The source has no other download that runs.");
		}
	}
	return isAnySwapped ? wxString() : obstacle;
}

void SetPriority(CPartFile& file, uint8_t priority)
{
	// Other numbers leave the priority alone, so the cast below never gets a value that the remote
	// control has made up.
	if (priority <= PRIORITY_HIGH || priority == PRIORITY_AUTO) {
		file.SetDownPriority(static_cast<FilePriority>(priority));
	}
}

void Delete(CPartFile& file, CDownloadQueue& queue)
{
	// Done while the file still exists. A paused one took no turn among the running downloads, so
	// nothing is started in its place.
	if (file.IsPartFile() && !file.IsDeletePending() && file.GetStatus() != PartFileStatus::Paused) {
		queue.StartNextFile(file);
	}
	file.Delete();
}

/// Returns why it wasn't done; empty when it was.
wxString DoCommand(uint8_t command, CPartFile& file, const CECTag& tag, const CTransfers& transfers)
{
	switch (command) {
	case EC_OP_PARTFILE_SWAP_A4AF_HERE:
		// Swap walks over a copy, because each swap may change the lists of the file itself. A
		// file that isn't running has nobody moved to it, and this isn't reported as a failure.
		return file.IsRunning() ? Swap(std::set(file.Sources().GetBusyElsewhere()),
		                              {.ignoreNoNeeded = true, .ignoreSuspension = true, .target = &file})
		                        : wxString();
	case EC_OP_PARTFILE_SWAP_A4AF_AWAY:
		// No target is named, so each source may go to whichever other download suits it. The
		// default options also leave out the exceptions that the command above makes.
		return file.IsRunning() ? Swap(std::set(file.GetSources()), {}) : wxString();
	case EC_OP_PARTFILE_TOGGLE_A4AF_AUTO:
		file.SetAutoSwapA4AF(!file.IsAutoSwapA4AF());
		return {};
	case EC_OP_PARTFILE_PAUSE:
		file.PauseFile();
		return {};
	case EC_OP_PARTFILE_RESUME:
		return file.ResumeFile() ? wxString()
		                         : CFormat(_("There is no room on the disk for '%s' yet.")) %
		                               file.GetFileName().GetPrintable();
	case EC_OP_PARTFILE_STOP:
		file.StopFile();
		return {};
	case EC_OP_PARTFILE_SET_PRIO:
		SetPriority(file, GetValue(tag));
		return {};
	case EC_OP_PARTFILE_SET_CAT:
		file.SetCategory(GetCategory(tag, transfers));
		return {};
	case EC_OP_PARTFILE_DELETE:
		Delete(file, *transfers.downloadqueue);
		return {};
	default:
		// The texts returned here reach the remote control as they are, by way of
		// OnPartFileCommand.
		return "OOPS! OpCode processing error!";
	}
}

} // namespace

Reply OnAddLink(const CECPacket& request, CECServerSocket& connection)
{
	const CTransfers& transfers = connection.GetServices().transfers;
	Reply reply;
	for (const CECTag& link : request.GetChildren()) {
		const wxString text = link.GetStringData();
		// Only the log line is shortened; AddLink gets the whole text.
		AddLogLine(
		    CFormat(_("ExternalConn: adding link '%s'.")) % Shorten(text, MAX_SHOWN_LINK), LOG_CRITICAL);
		const bool isTaken = transfers.downloadqueue->AddLink(text, GetCategory(link, transfers));
		reply = isTaken ? CECPacket(EC_OP_NOOP) : TextReply(EC_OP_FAILED, "Invalid link or already on list.");
	}
	return reply;
}

Reply OnDownloadSearchResult(const CECPacket& request, CECServerSocket& connection)
{
	const CTransfers& transfers = connection.GetServices().transfers;
	for (const CECTag& tag : request.GetChildren()) {
		const CECTag* const size = tag.GetTagByName(EC_TAG_PARTFILE_SIZE_FULL); // not everybody names it
		// Without a size the hash alone has to find the result. With one, both are passed to the
		// search.
		const CSearchFile* const result = transfers.servers.searchlist->results.FindResult(
		    tag.GetMD4Data(), size == nullptr ? std::nullopt : std::optional(size->GetInt()));
		// A result may have gone since the remote control saw it. It is passed over, and the
		// others are still added.
		if (result != nullptr) {
			transfers.downloadqueue->AddSearchResult(*result, GetCategory(tag, transfers));
		}
	}
	return CECPacket(EC_OP_STRINGS);
}

Reply OnPartFileCommand(const CECPacket& request, CECServerSocket& connection)
{
	const CTransfers& transfers = connection.GetServices().transfers;
	wxString failure;
	for (const CECTag& tag : request.GetChildren()) {
		const CMD4Hash hash = tag.GetMD4Data();
		CPartFile* const file = transfers.downloadqueue->GetFileByID(hash);
		// An unknown hash ends the request at once, but what was done before it stays done. Of
		// three downloads with the second unknown, the first has had its command and the third
		// gets none.
		if (file == nullptr) {
			AddLogLine(CFormat(_("Remote PartFile command failed: FileHash not found: %s")) % hash.Encode());
			return TextReply(EC_OP_FAILED, CFormat(_("FileHash not found: %s")) % hash.Encode());
		}
		if (!IsWhereItIsMeant(*file, tag, transfers.preferences)) {
			return TextReply(
			    EC_OP_FAILED, CFormat("'%s' isn't in this category any more. Nothing was done with it.") %
			                      file->GetFileName().GetPrintable());
		}
		// A command that fails doesn't stop the loop, unlike the two tests above; the last reason
		// is the one reported. The file isn't touched after this call, since the command may have
		// deleted it.
		if (const wxString reason = DoCommand(request.GetOpCode(), *file, tag, transfers); !reason.empty()) {
			failure = reason;
		}
	}
	return failure.empty() ? CECPacket(EC_OP_NOOP) : TextReply(EC_OP_FAILED, failure);
}

Reply OnRenameFile(const CECPacket& request, CECServerSocket& connection)
{
	const CTransfers& transfers = connection.GetServices().transfers;
	const CMD4Hash hash = request.GetTagByNameSafe(EC_TAG_KNOWNFILE).GetMD4Data();
	// Shared files are looked through first, and downloads only when the hash isn't found there.
	CKnownFile* file = transfers.sharedfiles->GetFileByID(hash); // and no copy that lies elsewhere
	if (file == nullptr) {
		file = transfers.downloadqueue->GetFileByID(hash);
	}
	if (file == nullptr) {
		return TextReply(EC_OP_FAILED, "File not found.");
	}
	const wxString name = request.GetTagByNameSafe(EC_TAG_PARTFILE_NAME).GetStringData();
	// The name comes from outside, so it is checked before it is made into a path.
	if (!IsFileName(name)) {
		return TextReply(EC_OP_FAILED, "Invalid file name.");
	}
	return transfers.sharedfiles->RenameFile(*file, CPath(name))
	           ? CECPacket(EC_OP_NOOP)
	           : TextReply(EC_OP_FAILED, "Unable to rename file.");
}

Reply OnClearCompleted(const CECPacket& request, CECServerSocket& connection)
{
	CDownloadQueue& queue = *connection.GetServices().transfers.downloadqueue;
	const std::set<uint32_t> ids = GetIds(request, EC_TAG_ECID);
	// Works on a copy, because clearing a download takes it out of the queue's own list.
	for (CPartFile* const file : queue.CopyFileList(true)) {
		// Without ids nothing is cleared, whereas OnGetUploadQueue takes an empty set to mean
		// everything.
		if (ids.contains(file->GetECID())) {
			queue.ClearCompletedDownload(*file); // does nothing for others
		}
	}
	return CECPacket(EC_OP_NOOP);
}

Reply OnSwapClientToFile(const CECPacket& request, CECServerSocket& connection)
{
	const CTransfers& transfers = connection.GetServices().transfers;
	CUpDownClient* const client =
	    transfers.clientlist->FindClientByECID(request.AssignIfExist<uint32_t>(EC_TAG_CLIENT));
	CPartFile* const file =
	    transfers.downloadqueue->GetFileByID(request.GetTagByNameSafe(EC_TAG_PARTFILE).GetMD4Data());
	// Both pointers are tested before Swap uses them, as either may have gone since the user
	// chose. The set holds this one source, so the text that comes back is about it, and an empty
	// one means that it was swapped.
	const wxString obstacle =
	    client == nullptr || file == nullptr
	        ? _("The source or the download has gone.")
	        : Swap({client->GetRef()}, {.ignoreNoNeeded = true, .ignoreSuspension = true, .target = file});
	return obstacle.empty() ? CECPacket(EC_OP_NOOP) : TextReply(EC_OP_FAILED, obstacle);
}
