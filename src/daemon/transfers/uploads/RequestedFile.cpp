/*
 * Finds the file behind a hash that a peer names, a shared one before a download, ties him to it,
 * and works out which parts of it to report.
 */
#include "daemon/transfers/uploads/RequestedFile.h"

#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "data/PartSize.h"

CKnownFile* FindRequestedFile(const CTransfers& transfers, const CMD4Hash& hash)
{
	if (CKnownFile* file = transfers.sharedfiles->GetFileByID(hash)) {
		return file;
	}
	CKnownFile* download = transfers.FindFile(hash);
	// Up to PARTSIZE, that size included, a file is a single part, so an unfinished download of it
	// has no whole part to give.
	return download != nullptr && download->GetFileSize() > PARTSIZE ? download : nullptr;
}

void SetRequestedFile(CUpDownClient& client, CKnownFile& file)
{
	const CTransfers& transfers = client.GetTransfers();
	CPartFile* download =
	    file.IsPartFile() ? transfers.downloadqueue->GetFileByID(file.GetFileHash()) : nullptr;
	if (download != nullptr && download->GetFileSize() > PARTSIZE) {
		transfers.downloadqueue->AddConnectedClientAsSource(*download, client);
	}
	// Objects are compared here, not hashes, so a repeated request for the same object doesn't
	// mark the comment as due again.
	if (client.Upload().GetUploadFile() != &file) {
		client.Upload().SetCommentDirty();
		client.Upload().SetUploadFileID(&file);
	}
}

const CPartFile* AsDownload(const CKnownFile& file)
{
	return file.IsPartFile() ? dynamic_cast<const CPartFile*>(&file) : nullptr;
}

PartStatus GetPartStatus(const CKnownFile& file)
{
	const CPartFile* download = AsDownload(file);
	return download != nullptr ? WithPartCount(download->GetParts().GetProved(), file.GetED2KPartCount())
	                           : PartStatus();
}
