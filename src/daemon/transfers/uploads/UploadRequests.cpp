// What a peer sends to get a file from us, and our short answers.

#include "daemon/files/KnownFile.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/messages/BlockMessages.h"
#include "daemon/transfers/messages/FileAnswer.h"
#include "daemon/transfers/messages/FileRequest.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/RequestedFile.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadMessages.h"
#include "daemon/transfers/uploads/UploadQueue.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

// Unlike TakeSlotAway, this sends him nothing, since he is the one who ended it. The line is
// logged even if he had no slot.
void EndUpload(CUpDownClient& client, const char* reason)
{
	client.GetTransfers().uploadqueue->RemoveFromUploadQueue(client);
	LOG_DEBUG(LogCategory::Client, client.GetUserName() + reason);
}

} // namespace

void OnSetReqFileID(CUpDownClient& client, CMemFile& in)
{
	if (client.Upload().IsBanned()) {
		return;
	}
	const CMD4Hash hash = ReadOnlyHash(in, "Invalid OP_FILEREQUEST packet size");
	CMemFile out;
	// Both answers start with the hash: the refusal is the hash alone, the status has the parts
	// behind it.
	out.WriteHash(hash);
	CKnownFile* file = FindRequestedFile(client.GetTransfers(), hash);
	if (file == nullptr && client.GetTransfers().sharedfiles->IsLooking()) {
		return; // he asks again: if he heard that we don't have it, he would shun us for long
	}
	if (file == nullptr) {
		client.SendPacket({out, OP_EDONKEYPROT, OP_FILEREQANSNOFIL}, Overhead::FileRequest);
		return;
	}
	SetRequestedFile(client, *file);
	WritePartStatus(out, GetPartStatus(*file));
	client.SendPacket({out, OP_EDONKEYPROT, OP_FILESTATUS}, Overhead::FileRequest);
}

void OnRequestFileName(CUpDownClient& client, CMemFile& in)
{
	if (client.Upload().IsBanned()) {
		return;
	}
	const CMD4Hash hash = in.ReadHash();
	// Read before the file is looked for, so that a broken message throws even when we don't have
	// the file.
	const OwnCopy copy = ReadOwnCopy(in, client.GetInfo().extendedRequestsVer);
	CKnownFile* file = FindRequestedFile(client.GetTransfers(), hash);
	// No refusal from here: OnSetReqFileID is what tells him that we lack the file.
	if (file == nullptr) {
		return;
	}
	// Has to come first, because ProcessExtendedInfo uses m_uploadFile without a check for null.
	SetRequestedFile(client, *file);
	client.Upload().ProcessExtendedInfo(copy);
	CMemFile out;
	out.WriteHash(hash);
	out.WriteString(file->GetFileName().GetPrintable(), client.GetInfo().GetEncoding());
	client.SendPacket({out, OP_EDONKEYPROT, OP_REQFILENAMEANSWER}, Overhead::FileRequest);
	client.Upload().SendCommentInfo(*file);
}

void OnHashSetRequest(CUpDownClient& client, CMemFile& in)
{
	const CMD4Hash hash = ReadOnlyHash(in, "Invalid OP_HASHSETREQUEST packet size");
	const CKnownFile* file = client.GetTransfers().FindFile(hash);
	if (file == nullptr) {
		LOG_DEBUG(LogCategory::RemoteClientProtocol,
		    CFormat("Hashset requested for unknown file: %s") % hash.Encode());
		return;
	}
	if (file->GetHashList().empty()) {
		LOG_DEBUG(LogCategory::RemoteClientProtocol, "Requested hashset could not be found");
		return;
	}
	CMemFile out;
	WriteHashSet(out, {.file = hash, .parts = file->GetHashList()});
	client.SendPacket({out, OP_EDONKEYPROT, OP_HASHSETANSWER}, Overhead::FileRequest);
}

void OnStartUploadReq(CUpDownClient& client, CMemFile& in)
{
	const wxString name = client.GetUserDest().GetHashCodeText();
	if (!client.CheckHandshakeFinished()) {
		LOG_DEBUG(
		    LogCategory::RemoteClientProtocol, CFormat("But %s did not pass CheckHandshakeFinished") % name);
		return;
	}
	// Counts for banned peers, too. The queue measures silence from this time: after 15 minutes
	// the score is 0, and after an hour, or 15 minutes when the queue is full, the place is lost.
	client.Upload().SetLastUpRequest();
	if (client.Upload().IsBanned()) {
		LOG_DEBUG(LogCategory::RemoteClientProtocol, CFormat("But %s did not pass IsBanned") % name);
		return;
	}
	// A message of any other length ends in the null check below and is dropped without an
	// exception.
	const bool isHash = in.GetAvailable() == MD4HASH_LENGTH;
	CKnownFile* file = isHash ? client.GetTransfers().sharedfiles->GetFileByID(in.ReadHash()) : nullptr;
	if (file == nullptr) {
		return;
	}
	// The queue takes the wanted file from the client, so it must be set before AddClientToQueue.
	SetRequestedFile(client, *file);
	client.Upload().SendCommentInfo(*file);
	LOG_DEBUG(LogCategory::RemoteClientProtocol, CFormat("add %s to queue") % name);
	client.GetTransfers().uploadqueue->AddClientToQueue(client);
}

void OnRequestParts(CUpDownClient& client, CMemFile& in)
{
	client.Upload().AddReqBlocks(ReadBlockRequest(in));
}

void OnTaggedRequestParts(CUpDownClient& client, CMemFile& in)
{
	client.Upload().AddReqBlocks(ReadTaggedBlockRequest(in));
}

// Whatever the message holds is ignored: his slot ends, for whichever file it was.
void OnCancelTransfer(CUpDownClient& client, CMemFile& /*in*/)
{
	EndUpload(client, ": Upload session ended due canceled transfer.");
}

void OnEndOfDownload(CUpDownClient& client, CMemFile& in)
{
	const CKnownFile* file = client.Upload().GetUploadFile();
	// The length is checked before reading, so a short message is ignored and doesn't throw. A
	// hash of some other file, such as one he wanted earlier, leaves the slot alone.
	if (file != nullptr && in.GetLength() >= MD4HASH_LENGTH && in.ReadHash() == file->GetFileHash()) {
		EndUpload(client, ": Upload session ended due ended transfer.");
	}
}

void UploadSide::SetLastUpRequest()
{
	m_lastUpRequest = m_client.GetTransfers().Now();
}

void UploadSide::ProcessExtendedInfo(const OwnCopy& copy)
{
	// Takes his former parts out of the file's counts. This needs the old status, so it must
	// precede the reset, or a peer who reports twice would be counted twice.
	m_uploadFile->UpdateUploadPartCounts(m_upPartStatus, false);
	m_upPartStatus = {};
	m_upCompleteSourcesCount = 0;
	const bool isAboutFile =
	    copy.parts && (copy.parts->size() == 0 || copy.parts->size() == m_uploadFile->GetED2KPartCount());
	if (!isAboutFile) {
		return;
	}
	// He has nothing yet: all bits are false, so there is nothing to add to the counts.
	if (copy.parts->size() == 0) {
		m_upPartStatus.setsize(m_uploadFile->GetPartCount(), false);
		return;
	}
	// He sends GetED2KPartCount bits, but the status is kept with GetPartCount bits.
	m_upPartStatus = WithPartCount(*copy.parts, m_uploadFile->GetPartCount());
	m_uploadFile->UpdateUploadPartCounts(m_upPartStatus, true);
	m_upCompleteSourcesCount = copy.completeSources.value_or(0);
	if (m_upCompleteSourcesCount != 0) {
		m_client.GetTransfers().sharedfiles->UpdateCopies(*m_uploadFile);
	}
}

// An empty opinion is owed only to somebody who knows an earlier one. If he got a rating of 4 and
// it is then reset to 0 without a comment, he is sent the empty one once, and m_knowsComment
// becomes false.
bool UploadSide::OwesComment(const CKnownFile& file) const
{
	const PeerInfo& info = m_client.GetInfo();
	return m_commentDirty && info.extProtocol && info.acceptCommentVer != 0 &&
	       (m_knowsComment || file.GetFileRating() != 0 || !file.GetFileComment().empty());
}

void UploadSide::SendCommentInfo(const CKnownFile& file)
{
	if (!OwesComment(file)) {
		return;
	}
	const FileOpinion opinion{.rating = file.GetFileRating(), .comment = file.GetFileComment()};
	// Further requests send nothing until OnCommentChanged sets this again.
	m_commentDirty = false;
	m_knowsComment = opinion.rating != 0 || !opinion.comment.empty();
	CMemFile out;
	WriteFileOpinion(out, opinion, m_client.GetInfo().unicodeSupport);
	m_client.SendPacket({out, OP_PELDAPROT, OP_FILEDESC}, Overhead::Other);
}

void UploadSide::OnCommentChanged()
{
	// Stays set when he isn't connected, so that his next request brings the new comment.
	m_commentDirty = true;
	if (m_uploadFile != nullptr && m_client.IsConnected()) {
		SendCommentInfo(*m_uploadFile);
	}
}

void UploadSide::SendRankingInfo()
{
	// Ranks start at 1, and 0 means that he doesn't wait.
	if (!m_client.GetInfo().extProtocol || !m_client.IsConnected() || place.rank == 0) {
		return;
	}
	CMemFile out;
	out.WriteUInt16(place.rank);
	// The packet always has 12 bytes: rank 7 goes out as a two-byte 7 and ten zero bytes.
	out.WriteUInt32(0);
	out.WriteUInt32(0);
	out.WriteUInt16(0);
	m_client.SendPacket({out, OP_PELDAPROT, OP_QUEUERANKING}, Overhead::Other);
}
