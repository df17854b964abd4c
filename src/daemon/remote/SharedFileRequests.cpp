// Requests about the files that we share.

#include <set>

#include <wx/confbase.h>

#include "daemon/files/KnownFile.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/remote/ECServerSocket.h"
#include "daemon/remote/Requests.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "data/CodeTexts.h"
#include "prefs/Preferences.h"

Reply OnReloadSharedFiles(const CECPacket& /*request*/, CECServerSocket& connection)
{
	const CTransfers& transfers = connection.GetServices().transfers;
	// The folders come first, because the reload of the files after it has to work with the new
	// list.
	transfers.preferences.ReloadSharedFolders(); // somebody may have changed the list by hand
	transfers.sharedfiles->Reload();
	return CECPacket(EC_OP_NOOP);
}

Reply OnSharedSetPrio(const CECPacket& request, CECServerSocket& connection)
{
	const CTransfers& transfers = connection.GetServices().transfers;
	// Each child stands for one file: its value is the hash, and its own first child holds the
	// priority. A child without one counts as priority 0.
	for (const CECTag& child : request.GetChildren()) {
		CKnownFile* const file = transfers.sharedfiles->GetFileByID(child.GetMD4Data());
		const auto& values = child.GetChildren();
		const auto priority =
		    static_cast<FilePriority>(values.empty() ? 0 : static_cast<uint8_t>(values.front().GetInt()));
		// A file that is no longer shared or a priority out of range costs only this entry; the
		// others are still carried out.
		if (file == nullptr || priority > PRIORITY_RELEASE) {
			continue;
		}
		// The flag is set for both cases, so choosing a fixed priority also ends the automatic
		// one.
		file->SetAutoUpPriority(priority == PRIORITY_AUTO);
		if (priority == PRIORITY_AUTO) {
			transfers.sharedfiles->UpdateAutoUploadPriority(*file);
		} else {
			file->SetUploadPriority(priority);
		}
		if (CPartFile* const download = transfers.downloadqueue->GetFileByID(file->GetFileHash())) {
			download->SaveUserChange(); // the list of known files doesn't have it
		}
	}
	// Once for the whole request, after the loop, rather than for each file.
	transfers.knownfiles->Save();
	return CECPacket(EC_OP_NOOP);
}

Reply OnSharedSetCommentRating(const CECPacket& request, CECServerSocket& connection)
{
	const CTransfers& transfers = connection.GetServices().transfers;
	const CECTag& named = request.GetTagByNameSafe(EC_TAG_KNOWNFILE);
	CKnownFile* const file = transfers.sharedfiles->GetFileByID(named.GetMD4Data());
	if (file == nullptr) { // he has written it while the file went
		return TextReply(EC_OP_FAILED, "File not found.");
	}
	// some remote controls put them into the tag that names the file
	const bool isInside = named.GetTagByName(EC_TAG_KNOWNFILE_COMMENT) != nullptr ||
	                      named.GetTagByName(EC_TAG_KNOWNFILE_RATING) != nullptr;
	// One of the two tags inside is enough for both to be read from there. If the rating is inside
	// and the comment outside, the outer comment is not looked at.
	const CECTag& opinion = isInside ? named : request;
	const auto rating = static_cast<uint8_t>(opinion.GetTagByNameSafe(EC_TAG_KNOWNFILE_RATING).GetInt());
	// A rating above BEST_RATING keeps the present one, while the comment is replaced all the
	// same.
	file->SetCommentAndRating(opinion.GetTagByNameSafe(EC_TAG_KNOWNFILE_COMMENT).GetStringData(),
	    rating <= BEST_RATING ? rating : file->GetFileRating());
	const std::set<CClientRef> clients =
	    transfers.sharedfiles->GetUploadingClients(*file); // some may go meanwhile
	// Comes after the change, so that the clients being served find the new comment when they are
	// notified.
	for (const CClientRef& client : clients) {
		client->Upload().OnCommentChanged();
	}
	// Makes wxWidgets write pending changes of the configuration now and not at some later time.
	wxConfigBase::Get()->Flush();
	return CECPacket(EC_OP_NOOP);
}
