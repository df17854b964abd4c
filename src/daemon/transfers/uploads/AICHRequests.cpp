// A peer has a corrupt part of a file that we have, and asks which of its blocks are good.

#include <algorithm>
#include <memory>

#include "daemon/files/KnownFile.h"
#include "daemon/files/RecoveryDataTask.h"
#include "daemon/net/Network.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/peers/ClientTCPSocket.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadMessages.h"
#include "data/MemFile.h"
#include "data/PartSize.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/Clock.h"

namespace {

struct RecoveryRequest {
	CMD4Hash file;
	uint64_t part = 0;
	CAICHHash masterHash;
};

/// Whoever has gone meanwhile asks somebody else: nobody calls him for this.
void Answer(CUpDownClient& client, const CMemFile& answer)
{
	if (client.IsConnected()) {
		client.SendPacket({answer, OP_PELDAPROT, OP_AICHANSWER}, Overhead::Other);
	}
}

// A refusal is the hash of the file alone. A full answer goes on with part, master hash and data,
// so the length tells them apart.
void Refuse(CUpDownClient& client, const CMD4Hash& file)
{
	CMemFile out;
	out.WriteHash(file);
	Answer(client, out);
}

// The part number comes from the peer and is checked first: with a file of 2.5 parts, part 3 would
// make the unsigned subtraction wrap to a huge remainder that passes the size test. The master
// hash must be the one he named, and a last part of at most ZQBLOCKSIZE bytes is refused.
bool CanProve(const CKnownFile& file, const RecoveryRequest& request)
{
	const CAICHHashSet& hashes = file.GetAICHHashSet();
	return request.part < file.GetPartCount() && hashes.GetMasterHash() == request.masterHash &&
	       file.GetFileSize() - request.part * PARTSIZE > ZQBLOCKSIZE &&
	       hashes.HasRecoveryData(request.part * PARTSIZE);
}

void SendRecoveryData(CUpDownClient& client, const RecoveryRequest& request, const RecoveryData& data)
{
	// Looked up again, as the file may have left the shared list while the task ran. Loaded data
	// is sent even then; just the name for the log is lost.
	CKnownFile* file = client.GetTransfers().sharedfiles->GetFileByID(request.file);
	const wxString name = file == nullptr ? wxString("?") : file->GetFileName().GetPrintable();
	if (data.result != CAICHStore::LoadResult::Loaded) {
		LOG_DEBUG(LogCategory::AichTransfer,
		    CFormat("AICH Packet Request: Failed to create recoverydata for '%s' to %s") % name %
		        client.GetClientInfoText());
		// Of the failures, just Missing changes the status of the hash set; the others leave it as
		// it was.
		if (file != nullptr && data.result == CAICHStore::LoadResult::Missing) {
			file->GetAICHHashSet().SetStatus(AICHSET_ERROR);
		}
		Refuse(client, request.file);
		return;
	}
	LOG_DEBUG(LogCategory::AichTransfer,
	    CFormat("AICH Packet Request: Sucessfully created and send recoverydata for '%s' to %s") % name %
	        client.GetClientInfoText());
	CMemFile out;
	out.WriteHash(request.file);
	out.WriteUInt64(request.part);
	request.masterHash.Write(out);
	out.WriteBytes(data.bytes);
	Answer(client, out);
}

/// All blocks of the file are hashed into one tree.
std::chrono::microseconds EstimateWork(const CKnownFile& file)
{
	// Reckons one microsecond for a block, so 20'000 blocks count as 20 ms. Deliver adds what the
	// real work took beyond that.
	return std::chrono::microseconds(CountBlocks(file.GetFileSize()));
}

/// It was done in the background, and costs him as much as if he had waited for it.
/// @param paid what it has cost him before
void Deliver(CUpDownClient& client, const RecoveryRequest& request, const RecoveryData& data,
    std::chrono::microseconds paid)
{
	// He may have gone while the task ran, and then there is no socket to ask.
	const CAccounts::Kind kind =
	    client.IsConnected() ? client.GetSocket()->GetKind() : CAccounts::Kind::Stream;
	const std::chrono::milliseconds now = platform::MonotonicNow();
	CAccounts& accounts = *client.GetTransfers().network.accounts;
	// Charges only what the estimate didn't cover: 5 ms of work with 2 ms paid adds 3 ms, while 1
	// ms of work adds nothing and gives nothing back.
	accounts.AddWork(
	    kind, client.GetUserDest(), std::max(data.work - paid, std::chrono::microseconds::zero()), now);
	// Has a name so that it lasts until the answer is sent.
	const CAccounts::Visit visit(accounts, client.GetUserDest(), kind, now);
	SendRecoveryData(client, request, data);
}

} // namespace

void OnAICHRequest(CUpDownClient& client, CMemFile& in)
{
	// With the exact length checked, the three reads below can't run past the end.
	constexpr uint64_t SIZE = MD4HASH_LENGTH + sizeof(uint64_t) + CAICHHash::HASHSIZE;
	if (in.GetLength() != SIZE) {
		throw CInvalidPacket("Received AICH Request Packet with wrong size");
	}
	// Braced initialisers are evaluated from left to right, so the fields are read in their order
	// in the packet.
	const RecoveryRequest request{
	    .file = in.ReadHash(), .part = in.ReadUInt64(), .masterHash = CAICHHash(in)};
	const CTransfers& transfers = client.GetTransfers();
	const CKnownFile* file = transfers.sharedfiles->GetFileByID(request.file);
	if (file == nullptr) {
		LOG_DEBUG(LogCategory::AichTransfer,
		    "AICH Packet Request: Failed to find requested shared file - " + client.GetClientInfoText());
		Refuse(client, request.file);
		return;
	}
	if (!CanProve(*file, request)) {
		LOG_DEBUG(LogCategory::AichTransfer,
		    CFormat("AICH Packet Request: Failed to create recoverydata - Hashset not ready or requested "
		            "Hash differs from Masterhash for '%s' to %s") %
		        file->GetFileName().GetPrintable() % client.GetClientInfoText());
		Refuse(client, request.file);
		return;
	}
	const std::chrono::microseconds work = EstimateWork(*file);
	// Holds him weakly, so a waiting task doesn't keep him alive. The object can outlive
	// SafeDelete for a while, hence IsDeleted is asked as well.
	const auto answer = [asker = client.weak_from_this(), request, work](const RecoveryData& data) {
		if (const std::shared_ptr<CUpDownClient> still = asker.lock(); still && !still->IsDeleted()) {
			Deliver(*still, request, data, work);
		}
	};
	// The estimate is charged only after the task was accepted: a refused request adds no work to
	// his account.
	if (!CThreadScheduler::AddTask(std::make_unique<CRecoveryDataTask>(client.GetECID(),
	        file->GetAICHHashSet(), request.part * PARTSIZE, *transfers.aichstore, answer))) {
		Refuse(client, request.file); // his last request isn't answered yet
		return;
	}
	// Now: else thousands could ask before anybody knows what it costs, and all others would wait for that.
	transfers.network.accounts->AddWork(
	    client.GetSocket()->GetKind(), client.GetUserDest(), work, platform::MonotonicNow());
}
