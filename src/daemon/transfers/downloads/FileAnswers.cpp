// Answers of a source to our questions about a file.

#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadMessages.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/messages/FileAnswer.h"
#include "daemon/transfers/messages/SourceAnswer.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "data/MemFile.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

// The packet is decoded as a whole before anything acts on it. The three answers are optional and
// go on in a fixed order, name first: for a file of one part the name alone lets ProcessFileInfo
// ask for a slot, as no status is requested for such a file.
void OnMultiPacketAnswer(CUpDownClient& client, CMemFile& in)
{
	const FileAnswer answer = ReadFileAnswer(in, client.GetInfo().unicodeSupport);
	// The answers of somebody who is banned are dropped here, so that none of them leads to a
	// request for a slot.
	if (client.Upload().IsBanned()) {
		return;
	}
	DownloadSide& download = client.Download();
	if (answer.name) {
		download.ProcessFileInfo(answer.file, *answer.name);
	}
	if (answer.status) {
		download.ProcessFileStatus(answer.file, *answer.status);
	}
	if (answer.aichHash) {
		download.ProcessAICHFileHash(answer.file, *answer.aichHash);
	}
}

namespace {

/// @param version of the records; nothing in the first form of such answers
void TakeSources(CUpDownClient& client, CMemFile& in, std::optional<uint8_t> version)
{
	CDownloadQueue& downloads = *client.GetTransfers().downloadqueue;
	CPartFile* file = downloads.GetFileByID(in.ReadHash());
	if (file == nullptr) {
		return;
	}
	const std::vector<NamedSource> sources =
	    ReadSourceAnswer(in, version, client.GetInfo().sourceExchangeVer, file->GetFileName().GetPrintable());
	// TakeSourceAnswer is only called when he names the file that we want from him now. The stamp
	// comes even with an empty list, for the pauses in CanAskForSources count from it.
	if (file == client.Download().GetRequestFile() && client.Download().TakeSourceAnswer()) {
		file->Sources().StampAnswer(client.GetTransfers().Now());
		downloads.AddSources(*file, sources, SourceOrigin::SourceExchange);
	}
}

} // namespace

void OnAnswerSources(CUpDownClient& client, CMemFile& in)
{
	TakeSources(client, in, std::nullopt);
}

void OnAnswerSources2(CUpDownClient& client, CMemFile& in)
{
	// In this form the version stands before the hash, so it has to be read before TakeSources
	// reads on.
	const uint8_t version = in.ReadUInt8();
	TakeSources(client, in, version);
}

void OnFileDesc(CUpDownClient& client, CMemFile& in)
{
	FileOpinion opinion = ReadFileOpinion(in, client.GetInfo().unicodeSupport);
	// OnOpinion uses the requested file without a check of its own, so nobody may get there
	// without one.
	if (client.Download().GetRequestFile() == nullptr) {
		LOG_DEBUG(LogCategory::Client, "Comment packet for unknown file");
		return;
	}
	LOG_DEBUG(LogCategory::Client, CFormat("Rating for file '%s' received: %u") %
	                                   client.Download().GetClientFilename() % opinion.rating);
	LOG_DEBUG(LogCategory::Client, CFormat("Description for file '%s' received: %s") %
	                                   client.Download().GetClientFilename() % opinion.comment);
	client.Download().OnOpinion(std::move(opinion));
}
