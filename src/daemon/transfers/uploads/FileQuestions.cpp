// Questions that a peer asks about a file before he downloads it from us.

#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "daemon/files/SourceExchange.h"
#include "daemon/net/Accounts.h"
#include "daemon/net/Network.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/messages/FileAnswer.h"
#include "daemon/transfers/messages/FileRequest.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/RequestedFile.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadMessages.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "data/MemFile.h"
#include "data/PartSize.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Log.h"
#include "libs/platform/Clock.h"

namespace {

/// Whoever downloads a complete file from us may give it to others.
std::vector<SourceCandidate> ListDownloaders(const CUpDownClient& asker, const CKnownFile& file)
{
	std::vector<SourceCandidate> downloaders;
	for (const CClientRef& client : asker.GetTransfers().sharedfiles->GetUploadingClients(file)) {
		// The asker needn't hear of himself, and a client without a valid destination would be of
		// no use to him.
		if (client.Get() != &asker && client->GetUserDest().IsValid()) {
			downloaders.push_back({client->AsSource(), client->Upload().GetUpPartStatus()});
		}
	}
	return downloaders;
}

/// From whom we get something of a download, or will.
std::vector<SourceCandidate> ListSources(const CUpDownClient& asker, const CPartFile& download)
{
	std::vector<SourceCandidate> sources;
	// A download that isn't running has no sources to name, so the list stays empty.
	if (!download.IsRunning()) {
		return sources;
	}
	for (const CClientRef& client : download.GetSources()) {
		const DownloadSide& side = client->Download();
		const bool isGood = side.GetDownloadState() == DS_DOWNLOADING ||
		                    (side.GetDownloadState() == DS_ONQUEUE && !side.IsRemoteQueueFull());
		// A source counts when he sends to us now, or when we wait in his queue and it isn't full.
		// An empty part status says nothing about which parts he has, so he is left out too.
		if (isGood && client.Get() != &asker && side.GetPartStatus().size() > 0) {
			sources.push_back({client->AsSource(), side.GetPartStatus()});
		}
	}
	return sources;
}

// Says nothing to the peer when the version is unknown, when TakeSourceRequest refuses, or when
// CreateSrcInfoPacket makes no packet.
void AnswerSourceRequest(CUpDownClient& client, const CKnownFile& file, const SourceQuestion& question)
{
	const CPartFile* download = AsDownload(file);
	// A complete file is never rare here; a download still is with exactly FEW_SOURCES.
	const bool isRare = download != nullptr && download->GetSourceCount() <= SourceQuestion::FEW_SOURCES;
	const bool isVersionKnown = question.version != 0 || client.GetInfo().sourceExchangeVer != 0;
	// The version is checked first, so a question that can't be answered doesn't reach
	// TakeSourceRequest.
	if (!isVersionKnown || !client.Upload().TakeSourceRequest(client.GetTransfers().Now(), isRare)) {
		return;
	}
	// This is a copy, so resizing it below leaves the client's own part status as it was.
	BitVector parts = client.Upload().GetUpPartStatus();
	if (download != nullptr && parts.size() == 0) { // he has told nothing: anything may be of use to him
		parts.setsize(file.GetPartCount(), false);
	}
	const SourceRequest request{.parts = parts,
	    .supportsSourceExchange2 = client.GetInfo().supportsSourceEx2,
	    .sourceExchangeVersion = client.GetInfo().sourceExchangeVer,
	    .requestedVersion = question.version,
	    .requestedOptions = question.options};
	// A download names those we get it from, a complete file those who get it from us; the two
	// lists are never mixed.
	std::optional<CPacket> answer = CreateSrcInfoPacket(file, request,
	    download != nullptr ? ListSources(client, *download) : ListDownloaders(client, file),
	    client.GetTransfers().network.accounts->GetFairAnswer(platform::MonotonicNow()));
	if (answer) {
		client.SendPacket(std::move(*answer), Overhead::SourceExchange);
	}
}

/// Null when he can have it.
const char* FindObstacle(const CUpDownClient& client, const CKnownFile* file, uint64_t wantedSize)
{
	// This has to come first, since the checks below look into the file.
	if (file == nullptr) {
		return "Remote client asked for a non-shared file";
	}
	// A file of exactly OLD_MAX_FILE_SIZE is still open to peers without support for large files.
	if (file->GetFileSize() > OLD_MAX_FILE_SIZE && !client.GetInfo().supportsLargeFiles) {
		return "Remote client asked for a large file but doesn't support them";
	}
	// Size 0 stands for a request that names none. For a file of 1000 bytes, 0 and 1000 pass and
	// 999 is refused.
	return wantedSize != 0 && wantedSize != file->GetFileSize()
	           ? "Remote client asked for a file but specified wrong size"
	           : nullptr;
}

// Ends in silence for a banned peer, in a postponed request, in a refusal, or in an answer.
// Sources travel in a packet of their own, ahead of the one with name, status and hash.
void AnswerFileRequest(CUpDownClient& client, const FileRequest& request)
{
	if (client.Upload().IsBanned()) {
		return;
	}
	client.Upload().earlyRequest.reset(); // its late answer would take him away from this file
	CKnownFile* file = FindRequestedFile(client.GetTransfers(), request.file);
	// While the shared files are still being looked for, a missing one may yet turn up, so the
	// peer isn't refused. AnswerEarlyRequests comes back to the request; each client has room for
	// one, and his next request drops it.
	if (file == nullptr && client.GetTransfers().sharedfiles->IsLooking()) {
		client.Upload().earlyRequest = request;
		return;
	}
	// The reason goes to the log alone: the peer gets the same refusal for each of them.
	if (const char* obstacle = FindObstacle(client, file, request.size)) {
		LOG_DEBUG(LogCategory::RemoteClientProtocol, obstacle);
		client.SendPacket(AboutFile(request.file, OP_EDONKEYPROT, OP_FILEREQANSNOFIL), Overhead::FileRequest);
		return;
	}
	// FindObstacle has ruled out null by now, so the file can be dereferenced from here on.
	SetRequestedFile(client, *file);
	FileAnswer answer;
	answer.file = request.file;
	if (request.name) {
		client.Upload().ProcessExtendedInfo(*request.name);
		answer.name = file->GetFileName().GetPrintable();
	}
	if (request.wantsStatus) {
		answer.status = GetPartStatus(*file);
	}
	// A peer of the first version asks for sources in a message of its own.
	if (request.sources && (request.sources->version != 0 || client.GetInfo().sourceExchangeVer > 1)) {
		// With question version 0, a peer of source exchange version 1 is passed over and one of
		// version 2 is answered. Any other question version gets here regardless of the peer's.
		AnswerSourceRequest(client, *file, *request.sources);
	}
	const CAICHHashSet& hashes = std::as_const(*file).GetAICHHashSet();
	if (request.wantsAICHHash && client.GetInfo().SupportsAICH() && hashes.WasHashedHere()) {
		answer.aichHash = hashes.GetMasterHash();
	}
	// If he wanted nothing but sources, there is nothing left to tell, and no packet with a bare
	// file hash goes out.
	if (answer.name || answer.status || answer.aichHash) {
		CMemFile out;
		WriteFileAnswer(out, answer, client.GetInfo().unicodeSupport);
		client.SendPacket({out, OP_PELDAPROT, OP_MULTIPACKETANSWER}, Overhead::FileRequest);
	}
}

void OnSourceQuestion(CUpDownClient& client, CMemFile& in, const SourceQuestion& question)
{
	// The hash must be all that is left in the message, so the caller has to read any version and
	// options before.
	const CMD4Hash hash = ReadOnlyHash(in, "Invalid size (OP_REQUESTSOURCES)");
	// An unknown file gets no reply here, unlike in AnswerFileRequest.
	if (CKnownFile* file = FindRequestedFile(client.GetTransfers(), hash)) {
		client.Upload().SetUploadFileID(file);
		AnswerSourceRequest(client, *file, question);
	}
}

} // namespace

void OnMultiPacket(CUpDownClient& client, CMemFile& in)
{
	AnswerFileRequest(client, ReadFileRequest(in, false, client.GetInfo().extendedRequestsVer));
}

void OnMultiPacketExt(CUpDownClient& client, CMemFile& in)
{
	AnswerFileRequest(client, ReadFileRequest(in, true, client.GetInfo().extendedRequestsVer));
}

void AnswerEarlyRequests(const CTransfers& transfers)
{
	// Goes through a copy of the map, because a change to the client list while a request is
	// answered would otherwise upset the loop.
	for (const auto& [id, client] : std::map(transfers.clientlist->GetClientMap())) {
		// The request is moved out first: AnswerFileRequest resets earlyRequest at once, and a
		// reference into it would be left dangling. This also clears the requests of peers who are
		// no longer connected.
		const std::optional<FileRequest> request = std::exchange(client->Upload().earlyRequest, {});
		if (request && client->IsConnected()) {
			AnswerFileRequest(*client, *request);
		}
	}
}

void OnRequestSources(CUpDownClient& client, CMemFile& in)
{
	// The empty question has version 0, so it is answered only if the peer has told us his source
	// exchange version.
	OnSourceQuestion(client, in, {});
}

void OnRequestSources2(CUpDownClient& client, CMemFile& in)
{
	// Braces are evaluated from left to right, so the version byte is read before the two bytes of
	// options. With the 16 bytes of the hash after them, the message has 19.
	const SourceQuestion question{.version = in.ReadUInt8(), .options = in.ReadUInt16()};
	OnSourceQuestion(client, in, question);
}

void OnAICHFileHashReq(CUpDownClient& client, CMemFile& in)
{
	const CMD4Hash hash = in.ReadHash();
	const CKnownFile* file = client.GetTransfers().sharedfiles->GetFileByID(hash);
	// Needs the same support and the same locally made hashes as the AICH part of
	// AnswerFileRequest; otherwise the peer hears nothing.
	if (file != nullptr && client.GetInfo().SupportsAICH() && file->GetAICHHashSet().WasHashedHere()) {
		CMemFile out;
		// The file's hash goes first, so that he can tell which question this answers.
		out.WriteHash(hash);
		file->GetAICHHashSet().GetMasterHash().Write(out);
		client.SendPacket({out, OP_PELDAPROT, OP_AICHFILEHASHANS}, Overhead::Other);
	}
}
