// Sources tell the master hash of a file's hash tree, and prove with it which blocks of a corrupt part are
// good.

#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadMessages.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "data/MemFile.h"
#include "data/PartSize.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

void DownloadSide::ProcessAICHFileHash(const CMD4Hash& file, const CAICHHash& hash)
{
	// He may have been swapped to another file since we asked; a hash for any but the present one
	// is ignored.
	if (m_reqfile == nullptr || m_reqfile->GetFileHash() != file) {
		LOG_DEBUG(LogCategory::AichTransfer,
		    "ProcessAICHFileHash(): PartFile not found or Partfile differs from requested file, " +
		        m_client.GetClientInfoText());
		return;
	}
	m_aboutFile.aichHash = hash;
	m_reqfile->GetAICHHashSet().UntrustedHashReceived(
	    hash, m_client.GetUserDest(), CPreferences::AICHTrust, m_reqfile->GetFileName().GetPrintable());
}

void DownloadSide::SendAICHRequest(CPartFile& file, uint16_t part)
{
	// Noted before the packet goes out, because OnAICHAnswer() throws on an answer without a noted
	// request. The note holds the ECID of the file, not a pointer, so a download that is gone by
	// then is simply not found.
	m_client.GetTransfers().downloadqueue->aichRequests.Add(
	    m_client.GetECID(), {.file = file.GetECID(), .part = part});
	CMemFile out;
	// TakeRecoveryData() expects the answer to begin with the same three values in this order:
	// file hash, part as 64 bits, master hash.
	out.WriteHash(file.GetFileHash());
	out.WriteUInt64(part);
	file.GetAICHHashSet().GetMasterHash().Write(out);
	m_client.SafeSendPacket({out, OP_PELDAPROT, OP_AICHREQUEST}, Overhead::Other);
}

// Gives up on this source and has the file look for another one for the same part. Without a noted
// request it does nothing.
void DownloadSide::OnAICHRequestFailed()
{
	CDownloadQueue& downloads = *m_client.GetTransfers().downloadqueue;
	const std::optional<CAICHPendingRequest> request =
	    downloads.aichRequests.GetAICHReqDetails(m_client.GetECID());
	if (!request) {
		return;
	}
	// The request was copied out above, so its file and part stay usable after the note is gone.
	downloads.aichRequests.RemoveClientAICHRequest(m_client.GetECID());
	m_aboutFile.aichHash.reset(); // nobody asks him again
	if (CPartFile* file = downloads.GetFileByECID(request->file)) {
		LOG_DEBUG(LogCategory::SHAHashSet,
		    CFormat("AICH Request failed, Trying to ask another client (File: '%s', Part: %u, Client '%s'") %
		        file->GetFileName().GetPrintable() % request->part % m_client.GetClientInfoText());
		file->RequestAICHRecovery(request->part);
	}
}

namespace {

/// False when the message doesn't prove what we have asked for.
bool TakeRecoveryData(CPartFile& file, uint16_t part, CMemFile& in)
{
	// The reads move through the message, so these checks also bring it to the master hash. A
	// wrong file hash ends the check before the part is read.
	if (in.ReadHash() != file.GetFileHash() || in.ReadUInt64() != part) {
		LOG_DEBUG(
		    LogCategory::AichTransfer, "AICH Packet Answer: requested values differ from values in packet");
		return false;
	}
	CAICHHashSet& hashes = file.GetAICHHashSet();
	// The hash is read first, whatever the trust, and the recovery data follows it. Our master
	// hash is looked up now, not taken from the request, so an answer to an older one fails.
	if (CAICHHash(in) != hashes.GetMasterHash() || !hashes.IsTrusted()) {
		LOG_DEBUG(LogCategory::AichTransfer,
		    "AICH Packet Answer: Masterhash differs from packethash or hashset has no trusted Masterhash");
		return false;
	}
	// The hash set wants the offset of the part in the file: part 3 begins at 3 * PARTSIZE.
	return hashes.ReadRecoveryData(part * PARTSIZE, in, file.GetFileName().GetPrintable());
}

} // namespace

void OnAICHAnswer(CUpDownClient& client, CMemFile& in)
{
	CDownloadQueue& downloads = *client.GetTransfers().downloadqueue;
	const std::optional<CAICHPendingRequest> request =
	    downloads.aichRequests.GetAICHReqDetails(client.GetECID());
	if (!request) {
		throw CInvalidPacket("Received unrequested AICH Packet");
	}
	CPartFile* file = downloads.GetFileByECID(request->file);
	// A message that holds a file hash at most has no room for a part number or proof. It isn't
	// parsed, and takes the same way as a vanished file or a failed proof: the request is
	// forgotten and, if the file is still there, another source is sought.
	const bool isRefusal = in.GetLength() <= MD4HASH_LENGTH;
	if (isRefusal || file == nullptr || !TakeRecoveryData(*file, request->part, in)) {
		client.Download().OnAICHRequestFailed();
		return;
	}
	LOG_DEBUG(LogCategory::AichTransfer,
	    "AICH Packet Answer: Succeeded to read and validate received recoverydata");
	downloads.aichRequests.RemoveClientAICHRequest(client.GetECID());
	file->AICHRecoveryDataAvailable(request->part);
}

void OnAICHFileHashAns(CUpDownClient& client, CMemFile& in)
{
	// Two statements, since the order in which function arguments are evaluated isn't fixed, and
	// the file hash comes first in the message.
	const CMD4Hash file = in.ReadHash();
	const CAICHHash hash(in);
	client.Download().ProcessAICHFileHash(file, hash);
}
