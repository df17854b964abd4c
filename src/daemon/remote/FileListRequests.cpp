// Requests for whole lists of files. Who keeps his lists up to date sends update requests instead.

#include "daemon/remote/ECPartFileTag.h"
#include "daemon/remote/ECServerSocket.h"
#include "daemon/remote/FileSurroundings.h"
#include "daemon/remote/ListReply.h"
#include "daemon/remote/Requests.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/uploads/SharedFileList.h"

namespace {

/// @param Tag that describes such a file
template <typename Tag, typename File>
Reply ListFiles(
    const CECPacket& request, CECServerSocket& connection, CListReply reply, const std::vector<File*>& files)
{
	const ECDetailLevel detail = request.GetDetailLevel();
	// Such a request gets no list here. It ends before an encoder is touched, so what counts as
	// told stays as it was.
	if (detail == EC_DETAIL_INC_UPDATE) {
		return std::nullopt;
	}
	// At EC_DETAIL_UPDATE the encoders add only what has changed. At the other levels that get
	// here they are reset file by file, and all is told.
	const bool isAll = detail != EC_DETAIL_UPDATE;
	const CTransfers& transfers = connection.GetServices().transfers;
	const CFileSurroundings surroundings(transfers);
	// Both kinds of list use the same encoders of the connection: what the list of downloads has
	// told isn't told again as an update in the list of shared files.
	CFileEncoderMap& encoders = connection.GetTold().listedFileStatus;
	encoders.UpdateEncoders(transfers);
	for (const File* const file : files) {
		if (!reply.IsWanted(file->GetECID())) {
			continue;
		}
		Tag tag(*file, surroundings, detail);
		const CPartFile* const download = transfers.downloadqueue->GetFileByID(file->GetFileHash());
		// A shared file can be a download as well, and then its gaps and requests are told in
		// either list. Comparing the pointers makes sure that it is the same object, not just one
		// with the same hash.
		if (download == file) {
			encoders.EncodeDownload(*download, tag, isAll);
		} else {
			encoders.Encode(*file, tag, isAll);
		}
		if (!reply.Add(std::move(tag))) {
			break;
		}
	}
	return std::move(reply).Take();
}

} // namespace

Reply OnGetDloadQueue(const CECPacket& request, CECServerSocket& connection)
{
	return ListFiles<CEC_PartFile_Tag>(request, connection, {EC_OP_DLOAD_QUEUE, request, EC_TAG_PARTFILE},
	    connection.GetServices().transfers.downloadqueue->CopyFileList());
}

Reply OnGetSharedFiles(const CECPacket& request, CECServerSocket& connection)
{
	return ListFiles<CEC_SharedFile_Tag>(request, connection, {EC_OP_SHARED_FILES, request, EC_TAG_KNOWNFILE},
	    connection.GetServices().transfers.sharedfiles->CopyFileList());
}
